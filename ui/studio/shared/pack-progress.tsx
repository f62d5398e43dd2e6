/*
 * Works out how far the writing of a pack has come and draws it as a bar with an optional legend.
 * Entries with text but no record are first raised to written, then the statuses are tallied, and
 * the bar draws the tally. The steps are separate, so facts that skip the first one count such
 * entries as empty.
 */
import {
  type EntryFacts,
  factFor,
  WRITING_STATUSES,
  type WritingStatus,
} from "../../../common/studio/entry-facts.ts";
import { entryFactsKey, type PackEntryRef } from "../../../common/studio/registry.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isWritten } from "./pack-saves.ts";
import { memberKeyOf } from "./studio-entries.ts";

/** What was written outside the studio has no record in it, and is no less written. */
export function withWrittenEntries(facts: EntryFacts, members: readonly LoadedEntry[]): EntryFacts {
  // A copy, so the facts passed in are not changed.
  const entries = { ...facts.entries };
  for (const row of members) {
    const key = memberKeyOf(row);
    const fact = factFor(facts, key);
    // Only "empty" is raised. A draft has text as well, but must stay a draft until it is
    // reviewed.
    if (fact.writing === "empty" && isWritten(row)) entries[key] = { ...fact, writing: "written" };
  }
  return { ...facts, entries };
}

export type WritingCounts = Record<WritingStatus | "total", number>;

export function writingCounts(members: readonly PackEntryRef[], facts: EntryFacts): WritingCounts {
  const counts = { total: 0, reviewed: 0, written: 0, draft: 0, empty: 0 };
  // Assets are left out of the total too, so the four statuses add up to it.
  for (const member of members.filter(({ type }) => type !== "asset")) {
    counts.total += 1;
    counts[factFor(facts, entryFactsKey(member)).writing] += 1;
  }
  return counts;
}

/**
 * Empty entries get no segment and show as the bare rest of the bar: with 2 reviewed, 3 written
 * and 1 draft of 10, the widths are 20, 30 and 10 percent. A pack without entries divides by 1,
 * which gives zero widths instead of NaN.
 */
export function PackProgressBar({ counts, legend }: { counts: WritingCounts; legend?: boolean }) {
  const { total, reviewed, written, draft, empty } = counts;
  const drafts = draft === 1 ? "draft" : "drafts";
  const words = `${reviewed} reviewed · ${written} written · ${draft} AI ${drafts} · ${empty} empty`;
  return (
    <div className="studio-progress">
      <div className="studio-progress__bar" role="img" aria-label={words} title={words}>
        {(["reviewed", "written", "draft"] as const).map((status) => (
          <span
            key={status}
            data-status={status}
            style={{ width: `${(100 * counts[status]) / (total || 1)}%` }}
          />
        ))}
      </div>
      {legend && (
        <p className="hvk-actions hvk-note">
          {WRITING_STATUSES.toReversed().map((status) => (
            <span key={status} className="studio-progress__key">
              <i data-status={status} /> {counts[status]} {status === "draft" ? drafts : status}
            </span>
          ))}
        </p>
      )}
    </div>
  );
}
