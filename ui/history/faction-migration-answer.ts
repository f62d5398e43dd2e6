/** What came of the faction migration, as the report draws it. */
import {
  FACTION_MIGRATION_OUTCOMES,
  type FactionMigrationRunResult,
  type FactionPlanCounts,
  type PlanBlocker,
} from "../../common/history/faction-migration.ts";
import {
  flag,
  list,
  mapping,
  object,
  optional,
  type Reader,
  text,
  where,
  whole,
  word,
} from "../../common/strict-readers.ts";

/**
 * The four counts that CountTiles draws, and the only ones that the reader below asks for.
 */
export type ShownCounts = Pick<
  FactionPlanCounts,
  "rolesToCreate" | "tenuresToCreate" | "factionFilesChanged" | "charactersChanged"
>;
/**
 * The kind is widened to any text, so a blocker of a kind that this page has no special treatment
 * for is still read and its message shown.
 */
export type ShownBlocker = Omit<PlanBlocker, "kind"> & { kind: string };
export type ShownNote = { kind: string; message: string };

/**
 * The plan and the blockers are narrowed to what the report draws; all other fields keep the types
 * of the run's own result.
 */
export interface FactionMigrationAnswer extends Omit<FactionMigrationRunResult, "plan" | "blockers"> {
  plan: { counts: ShownCounts; notes: ShownNote[] };
  blockers: ShownBlocker[];
}

/**
 * Checks each field by itself and then the two that must agree: ok true with any outcome but "ok"
 * is refused, and so is ok false with the outcome "ok". A rollback, when there is one, must have
 * attempted set to true, so its mere presence means that one was tried.
 */
const readAnswer = where(
  object<FactionMigrationAnswer>({
    ok: flag,
    outcome: word(FACTION_MIGRATION_OUTCOMES),
    message: text,
    plan: object<FactionMigrationAnswer["plan"]>({
      counts: object<ShownCounts>({
        rolesToCreate: whole,
        tenuresToCreate: whole,
        factionFilesChanged: whole,
        charactersChanged: whole,
      }),
      notes: list(object<ShownNote>({ kind: text, message: text })),
    }),
    blockers: list(
      object<ShownBlocker>({
        kind: text,
        message: text,
        factionId: optional(text),
        relativePath: optional(text),
        field: optional(text),
        detail: optional(mapping),
      }),
    ),
    changedFiles: list(text),
    staleFiles: list(text),
    markerWritten: flag,
    backupPath: optional(text),
    failedPath: optional(text),
    reportPath: optional(text),
    rollback: optional(
      object<NonNullable<FactionMigrationRunResult["rollback"]>>({
        attempted: where(flag, Boolean, "is not true") as Reader<true>,
        restored: list(text),
        failed: list(
          object<{ relativePath: string; message: string }>({ relativePath: text, message: text }),
        ),
      }),
    ),
    git: optional(
      object<NonNullable<FactionMigrationRunResult["git"]>>({
        committed: flag,
        commitHash: optional(text),
        reason: optional(text),
      }),
    ),
  }),
  ({ ok, outcome }) => ok === (outcome === "ok"),
  "does not say whether it succeeded",
);

/** Null for an answer of any other shape: half of it would tell of a success or a failure that was none. */
export function readFactionMigrationResult(answer: unknown): FactionMigrationAnswer | null {
  // A reader that throws, however deeply nested, makes the whole answer null. The caller then
  // looks at the factions afresh instead of showing a result.
  try {
    return readAnswer(answer);
  } catch {
    return null;
  }
}
