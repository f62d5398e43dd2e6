/** The import under way. It outlives the screen: a look at the library loses no choice and stops no landing. */
import { create } from "zustand";

import type { ImportedNotes, MigrationTool } from "../../../common/documents/migration.ts";
import { isFilledText, messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { fetchSingletonWithToken } from "../../store/singleton-reads.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { ImportParse } from "./import-parse.ts";
import { landImport, type ImportResult } from "./land-import.ts";
import { noteSource } from "./review/earlier-import.ts";
import type { ImportPlan } from "./review/plan-import.ts";
import { guessTypes, type ImportSettings, type RowChoices } from "./review/review-rows.ts";
import { convertExport } from "./sources/convert-export.ts";
import { withoutOwnFiles } from "./sources/notes-in-world.ts";
import { worldLanding } from "./world-landing.ts";

export interface Review {
  kind: "review";
  label: string;
  /**
   * Names the source held by the core. The review owns it from the moment it is shown: startOver
   * or land releases it.
   */
  token: string;
  parse: ImportParse;
  /** Those of earlier imports. */
  notes: ImportedNotes;
  guesses: (string | null)[];
  choices: ReadonlyMap<number, RowChoices>;
  settings: ImportSettings;
}

/**
 * A reading that fails or finds no notes goes back to "choosing" with the problem. A landing that
 * is stopped still ends in "done", with what had landed by then.
 */
export type ImportStep =
  | { kind: "choosing"; problem?: string }
  | { kind: "reading"; tool: MigrationTool }
  | Review
  | { kind: "landing"; done: number; total: number; isStopping: boolean }
  | { kind: "done"; parse: ImportParse; result: ImportResult };

export const useImportStore = create<{ step: ImportStep }>(() => ({ step: { kind: "choosing" } }));

const now = () => useImportStore.getState().step;
const show = (step: ImportStep) => useImportStore.setState({ step });
/** Goes up whenever an import is given up, so that its late answers show nothing and save nothing. */
let attempt = 0;

function release(token: string): void {
  // What stays behind is removed at quit.
  bridge()
    .migrationReleaseSource(token)
    .catch(() => undefined);
}

/**
 * A landing is not awaited here. The raised count makes its isStopping answer true, and land then
 * releases the token itself; a reading under way does so in its finally block.
 */
export function startOver(): void {
  const step = now();
  if (step.kind === "review") release(step.token);
  attempt += 1;
  show({ kind: "choosing" });
}
resetWithWorld(startOver);

/**
 * The token stays with this function until the review is shown. If it ends before that, by a
 * problem, an error or a newer attempt, the finally block releases it.
 */
export async function chooseExport(tool: MigrationTool, mode: "folder" | "file"): Promise<void> {
  // Counting up here also makes any earlier choice stale, so of two readings only the later one
  // can show its result.
  const own = (attempt += 1);
  let token: string | undefined;
  try {
    const path = await bridge().migrationChooseSource(tool, mode);
    if (path === null || own !== attempt) return;
    show({ kind: "reading", tool });
    const answer = await bridge().migrationReadSource(tool, path);
    // Kept before the check below, so that a source read for an import given up meanwhile is
    // released too.
    if (answer.ok) token = answer.bundle.token;
    if (own !== attempt) return;
    if (!answer.ok) return show({ kind: "choosing", problem: answer.message });
    const { label, files } = answer.bundle;
    const { path: worldPath, entries } = useWorldStore.getState();
    const world = { path: worldPath ?? "", entries };
    const parse = convertExport({ ...answer.bundle, files: withoutOwnFiles(files, path, world) });
    if (parse.items.length === 0) {
      const problem =
        parse.notices.join(" ") || `Tavro found no notes in "${label}". Is it the export of another tool?`;
      return show({ kind: "choosing", problem });
    }
    const { items: notes } = await fetchSingletonWithToken<ImportedNotes>("imported-notes");
    if (own !== attempt) return;
    const { schemas } = useSchemasStore.getState();
    const settings = {
      onConflict: "skip",
      otherType: schemas.find(({ id }) => id === "document")?.id ?? null,
    } as const;
    show({
      kind: "review",
      label,
      token: answer.bundle.token,
      parse,
      notes,
      guesses: guessTypes(parse, schemas),
      choices: new Map(),
      settings,
    });
    // The review owns the token now. Were it still set, the finally block would release the source
    // under the open review.
    token = undefined;
  } catch (error) {
    if (own === attempt)
      show({ kind: "choosing", problem: `The export could not be read. ${messageOf(error)}` });
  } finally {
    if (token !== undefined) release(token);
  }
}

/**
 * Merges the change into what each row has already, so setting one choice keeps the others. The
 * map is copied, because the one in the store is shared with whoever reads it.
 */
export function changeRows(indexes: readonly number[], change: RowChoices): void {
  const step = now();
  if (step.kind !== "review") return;
  const choices = new Map(step.choices);
  for (const index of indexes) choices.set(index, { ...choices.get(index), ...change });
  show({ ...step, choices });
}

export function changeSettings(change: Partial<ImportSettings>): void {
  const step = now();
  if (step.kind === "review") show({ ...step, settings: { ...step.settings, ...change } });
}

/**
 * Works only from the review, so a second call while a landing shows its progress does nothing.
 * The order matters: land, release the source, remember the notes, and only then show the result.
 */
export async function land(plan: ImportPlan): Promise<void> {
  const review = now();
  if (review.kind !== "review") return;
  const own = attempt;
  // True once a stop is asked for or the import is given up. It reads the store on every call, as
  // the answer can change while pictures and entries are being saved.
  const isStopping = () => {
    const step = now();
    return own !== attempt || (step.kind === "landing" && step.isStopping);
  };
  const run = {
    name: `The import of “${review.label}”`,
    remedy: "Import it again to bring in the rest. What is there already is skipped.",
  };
  const result = await asLongRun(run, (reach) =>
    landImport(plan, review.parse, worldLanding(plan, isStopping), (done, total) => {
      reach(done, total);
      // The first report, with nothing done, is what replaces the review. The wish to stop is
      // carried over, or each report would wipe it out.
      if (own === attempt) show({ kind: "landing", done, total, isStopping: isStopping() });
    }),
  );
  release(review.token);
  if (own !== attempt) return;
  await rememberNotes(review, plan, new Set(result.landedIds));
  if (own !== attempt) return;
  show({ kind: "done", parse: review.parse, result });
  const isWhole = result.failed.length + result.assetFailures.length === 0;
  sayIfElsewhere({
    kind: isWhole ? "product" : "problem",
    message: `${run.name} has ended${isWhole ? "" : ", and not everything came in"}. Its page says more.`,
    to: "/import",
  });
  // The core takes no longer list, and the import stands whether or not it hears of it.
  if (result.landedIds.length > 0)
    await bridge()
      .importReviewApplied(result.landedIds.slice(0, 500))
      .catch(() => undefined);
}

/**
 * Saves, by the uid of each landed entry, where its note lay, so that a later import can find the
 * entry again. An error is only logged, and the import still ends as done.
 */
async function rememberNotes(review: Review, plan: ImportPlan, landed: ReadonlySet<string>): Promise<void> {
  const { entries, persistCrossFamily } = useWorldStore.getState();
  try {
    const { items: known, token } = await fetchSingletonWithToken<ImportedNotes>("imported-notes");
    const notes: Record<string, string> = {};
    for (const { type, id, index } of [...plan.creates, ...plan.overwrites]) {
      const uid = landed.has(id) && findEntryById(entries, id, type)?.entry["object_uid"];
      const source = noteSource(review, review.parse.items[index]!);
      // A place that is known already is left out, so importing the same notes again need not save
      // anything.
      if (isFilledText(uid) && known[uid] !== source) notes[uid] = source;
    }
    if (Object.keys(notes).length === 0) return;
    await persistCrossFamily({
      intent: "Remember which notes were imported",
      subsystem: "ui:import",
      authored: [
        {
          family: "singleton",
          action: { family: "imported-notes", action: { notes } },
          expected: token,
          derivation: "authored",
        },
      ],
      entryEdits: [],
    });
  } catch (error) {
    // The notes are in. The next import tells most of them by their words.
    console.warn("[devadidov] the places of the imported notes were not saved:", error);
  }
}

/**
 * Only sets a mark. The landing looks at it before its next save, so a save under way is finished
 * first.
 */
export function stopLanding(): void {
  const step = now();
  if (step.kind === "landing") show({ ...step, isStopping: true });
}
