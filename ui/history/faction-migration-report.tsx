/*
 * Draws what a faction migration would do and what it did. The screen uses the tiles, blockers and
 * notes for its preview, and FactionMigrationReport sets the same pieces around the answer of a
 * run. Files, blockers and notes are tested against the names that the reader's spoiler threshold
 * hides, and a hit replaces the whole line. Files go through the general finder, while blockers
 * and notes go through a stricter one that also counts hidden memberships.
 */
import { useMemo } from "react";

import type { ConflictingRow } from "../../common/history/faction-migration.ts";
import { entryRoute } from "../store/entry-route.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { hiddenEntryFinder } from "../store/rules/names-hidden-entry.ts";
import { fieldVisible, type SpoilerThreshold } from "../store/rules/spoilers.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../store/rules/visible-entries.ts";
import { useHiddenEntryFinder, useReader } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { CollapsibleSection } from "../widgets/section.tsx";
import { useLinkTargets } from "../widgets/link-targets.ts";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import type {
  FactionMigrationAnswer,
  ShownBlocker,
  ShownCounts,
  ShownNote,
} from "./faction-migration-answer.ts";
import { Findings, SnapshotLine } from "./findings.tsx";
import { PathRow } from "./path-row.tsx";

/**
 * An entry that is itself visible still counts as hidden here if the field with its memberships is
 * not: a character's factions or a faction's members.
 */
const hidesMembership = (row: AnyEntry, threshold: SpoilerThreshold): boolean =>
  isEntryHidden(row, threshold) ||
  (row.type === "character" && !fieldVisible(row.entry, "factions", threshold)) ||
  (row.type === "faction" && !fieldVisible(row.entry, "members", threshold));

/** Tells whether a sentence about memberships names somebody who hides theirs. */
export function useHiddenMemberFinder(): (sentence: string) => boolean {
  const { entries, threshold } = useReader();
  // Built anew only when the entries or the threshold change; hidesMembership is a constant of the
  // module and needs no place among the dependencies.
  return useMemo(() => hiddenEntryFinder(entries, threshold, hidesMembership), [entries, threshold]);
}

export function FactionMigrationReport({ result }: { result: FactionMigrationAnswer }) {
  const { ok, outcome, message, plan, blockers, staleFiles, rollback, backupPath, reportPath, git } = result;
  const namesHidden = useHiddenEntryFinder();
  // Stale files and files that the rollback failed to restore share one list. The latter carry
  // their reason in brackets, and path and reason are tested together, so a hidden name in either
  // withholds the line.
  const files = [
    ...staleFiles,
    ...(rollback?.failed.map((one) => `${one.relativePath} (${one.message})`) ?? []),
  ].map((file) => (namesHidden(file) ? HIDDEN_ENTRY : file));
  // The plan's counts and notes appear only for the outcome "ok", because the tiles are worded
  // here as things already done. A failure is a warning, and becomes a danger only when the
  // rollback is incomplete too.
  return (
    <div className="history-stack" data-testid="faction-migration-report">
      <SeverityNotice
        severity={ok ? "ok" : outcome === "write-failed-rollback-incomplete" ? "danger" : "warn"}
        live
      >
        {message}
        {files.length > 0 && <Findings items={files} />}
      </SeverityNotice>
      {outcome === "ok" && <CountTiles counts={plan.counts} isDone />}
      <Blockers blockers={blockers} />
      {backupPath && <PathRow label="Backup" path={backupPath} />}
      {reportPath && <PathRow label="Report" path={reportPath} />}
      {outcome === "ok" && <ReviewNotes notes={plan.notes} />}
      {git && <SnapshotLine git={git} />}
    </div>
  );
}

export function CountTiles({ counts, isDone = false }: { counts: ShownCounts; isDone?: boolean }) {
  const [created, updated] = isDone ? ["created", "updated"] : ["to create", "to update"];
  // The third value marks a gain, which only new offices and tenures are, and only after the run.
  // The label doubles as the React key, so no two may read the same.
  const tiles = [
    [counts.rolesToCreate, `offices ${created}`, isDone],
    [counts.tenuresToCreate, `tenures ${created}`, isDone],
    [counts.factionFilesChanged, `faction files ${updated}`, false],
    [counts.charactersChanged, `character files ${updated}`, false],
  ] as const;
  return (
    <ul className="history-counts">
      {tiles.map(([count, label, isGain]) => (
        <li key={label}>
          <b className={isGain ? "history-success" : undefined}>{count.toLocaleString("en-GB")}</b> {label}
        </li>
      ))}
    </ul>
  );
}

const WITHHELD = "This is about something that the spoiler filter hides.";

export function ReviewNotes({ notes }: { notes: readonly ShownNote[] }) {
  // The hook has to stand before the early return, since React needs the same hooks in the same
  // order at each render.
  const namesHidden = useHiddenMemberFinder();
  if (notes.length === 0) return null;
  return (
    <div>
      <CollapsibleSection
        title="Review notes"
        defaultOpen={false}
        aside={<span className="hvk-count">{notes.length}</span>}
      >
        <Findings items={notes.map(({ message }) => (namesHidden(message) ? WITHHELD : message))} />
      </CollapsibleSection>
      <p className="hvk-note">
        These do not stop the update. They record where Tavro chose to preserve rather than guess.
      </p>
    </div>
  );
}

/**
 * Draws nothing for an empty list, so callers pass their blockers without asking first.
 */
export function Blockers({ blockers }: { blockers: readonly ShownBlocker[] }) {
  if (blockers.length === 0) return null;
  return (
    <div data-testid="faction-migration-blockers">
      <Findings
        items={blockers.map((blocker, place) => (
          <Blocker key={place} blocker={blocker} />
        ))}
      />
    </div>
  );
}

function Blocker({ blocker: { kind, message, relativePath, factionId, detail } }: { blocker: ShownBlocker }) {
  // With a path, the row is found by that path; without one, it is the faction with the given id.
  // Backslashes in the row's own path become slashes before the comparison, so "factions\guild.md"
  // matches "factions/guild.md".
  const row = useWorldStore(({ entries }) =>
    entries.find((one) =>
      relativePath === undefined
        ? one.type === "faction" && one.entry.id === factionId
        : one.relativePath.replaceAll("\\", "/") === relativePath,
    ),
  );
  const targets = useLinkTargets();
  const isWithheld = useHiddenMemberFinder()(message);
  // Only a blocker of this kind is taken to carry the rows of both sides in its detail. A withheld
  // one shows none, since those rows would spell out the memberships that its message no longer
  // tells.
  const sides =
    kind === "mirror-conflict" &&
    !isWithheld &&
    (detail as Record<"characterSide" | "factionSide", ConflictingRow[]>);
  return (
    <>
      {isWithheld ? WITHHELD : message}{" "}
      {row && (
        <a href={`#${entryRoute(row.entry.id, row.type)}`}>
          Open {targets.get(row.entry.id, [row.type])?.name}
        </a>
      )}
      {sides && (
        <>
          <p className="hvk-note">
            The character says: {sides.characterSide.map(membershipInWords).join("; ")}
          </p>
          <p className="hvk-note">The faction says: {sides.factionSide.map(membershipInWords).join("; ")}</p>
        </>
      )}
    </>
  );
}

/** Texts stand in quotation marks, since the year 3 and the text "3" count as different. */
function membershipInWords({ role, joined_year, left_year, rank, notes }: ConflictingRow): string {
  // Null values are left out. A role "Captain" with joined 3, left null, rank "2" and notes null
  // becomes: Captain, joined 3, rank “2”.
  const parts = Object.entries({ joined: joined_year, left: left_year, rank, notes }).flatMap(
    ([label, value]) =>
      value === null ? [] : `${label} ${typeof value === "string" ? `“${value}”` : value}`,
  );
  return [role, ...parts].join(", ");
}
