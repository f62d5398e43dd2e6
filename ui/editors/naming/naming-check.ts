/** Runs the naming check over the open world, a few milliseconds at a time, and keeps its findings true afterwards. */
import { dequal } from "dequal";
import { create } from "zustand";

import { issueSourceText, sourceRow } from "../../editing/warnings/entry-warnings.ts";
import { useNamingIgnoresStore } from "../../editing/warnings/finding-stores.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import { entryTextFields } from "../../store/rules/entry-texts.ts";
import type { NamingIssue } from "../../store/rules/naming/naming-issues.ts";
import { scanNames, type IgnoredName } from "../../store/rules/naming/naming-scan.ts";
import {
  fieldVisible,
  spoilerBlockAt,
  spoilerVisible,
  type SpoilerThreshold,
} from "../../store/rules/spoilers.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";

interface NamingCheckState {
  /** From 0 to 1 while a check runs, else null. */
  progress: number | null;
  /** Whether a check of this world has come to its end. */
  hasRun: boolean;
}

/**
 * Kept outside any component, so a check goes on and its progress is right whether or not a list
 * is on screen.
 */
export const useNamingCheckStore = create<NamingCheckState>()(() => ({ progress: null, hasRun: false }));

/**
 * The longest the scan goes on before it lets the page work, save for a single step that takes
 * longer.
 */
const SLICE_MS = 8;
/**
 * Each call makes all earlier calls outdated and returns a test of whether its own is still the
 * newest.
 */
const ask = newestQuestion();
/**
 * Set while the subscriptions of follow are alive, which keeps them from being made twice.
 */
let stopFollowing: (() => void) | null = null;

export function stopNamingCheck(): void {
  // The answer is not needed: asking is enough to make a running check find itself outdated and
  // end without writing its findings.
  ask();
  useNamingCheckStore.setState({ progress: null });
}

resetWithWorld(() => {
  stopNamingCheck();
  stopFollowing?.();
  stopFollowing = null;
  useNamingCheckStore.setState({ hasRun: false });
});

/** A check that is begun takes the place of one that runs. */
export async function runNamingCheck(): Promise<void> {
  if (useWorldStore.getState().status !== "ready") return;
  const isNewest = ask();
  // Set before the first await, so that runNamingCheckIfIdle already sees a check in progress.
  useNamingCheckStore.setState({ progress: 0 });
  await useNamingIgnoresStore.getState().load();
  // After a wait, a newer check or a stop may have come. An outdated check leaves progress alone,
  // since that now belongs to whoever came after it.
  if (!isNewest()) return;

  // Taken after the wait, and kept to the end as the state that the findings are about.
  const all = useWorldStore.getState().entries;
  const threshold = useSettingsStore.getState().view.spoilerThreshold;
  // Entries with parse errors are not scanned.
  const entries = all.filter(({ parseErrors }) => parseErrors.length === 0);
  const scan = scanNames(entries, useNamingIgnoresStore.getState().ignores as readonly IgnoredName[]);
  let step = scan.next();
  for (let steps = 0, pause = performance.now() + SLICE_MS; !step.done; steps += 1, step = scan.next()) {
    if (performance.now() < pause) continue;
    // Rounded down to twentieths, so that the store changes only at each 5%. With 98 entries, step
    // 37 gives floor(740 / 100) / 20, which is 0.35.
    const progress = Math.floor((20 * steps) / (entries.length + 2)) / 20;
    if (progress !== useNamingCheckStore.getState().progress) useNamingCheckStore.setState({ progress });
    // A timer gives the browser a turn to draw and take input; an already resolved promise would
    // not.
    await new Promise((resume) => setTimeout(resume));
    if (!isNewest()) return;
    pause = performance.now() + SLICE_MS;
  }
  // The findings are filtered by the threshold, so a change of it during the scan calls for a new
  // check.
  if (threshold !== useSettingsStore.getState().view.spoilerThreshold) return runNamingCheck();

  const shown = step.value.flatMap((issue) => shownIssue(issue, all, threshold) ?? []);
  // Entries may have been edited during the pauses. Issues whose words changed since the snapshot
  // are dropped before anyone sees them.
  useNamingIssuesStore.getState().setIssues(stillTrue(shown, all, useWorldStore.getState().entries));
  useNamingCheckStore.setState({ progress: null, hasRun: true });
  stopFollowing ??= follow();
}

/** For the timer: it leaves a check alone that somebody waits for. */
export function runNamingCheckIfIdle(): Promise<void> {
  return useNamingCheckStore.getState().progress === null ? runNamingCheck() : Promise.resolve();
}

function follow(): () => void {
  const { setIssues } = useNamingIssuesStore.getState();
  const stopEntries = useWorldStore.subscribe(({ entries }, before) => {
    // The store calls this for each change of its state; the array is replaced when an entry
    // changes.
    if (entries === before.entries) return;
    const { issues } = useNamingIssuesStore.getState();
    const left = stillTrue(issues, before.entries, entries);
    // stillTrue only takes issues away, so a shorter list is the one sign of a change. New issues
    // come only from a new check.
    if (left.length < issues.length) setIssues(left);
  });
  const stopSettings = useSettingsStore.subscribe(({ view }, before) => {
    if (view.spoilerThreshold === before.view.spoilerThreshold) return;
    // Cleared at once, so that nothing the new threshold hides stays on screen while the check
    // runs again.
    setIssues([]);
    void runNamingCheck();
  });
  return () => {
    stopEntries();
    stopSettings();
  };
}

/** Without the issues whose words were changed or moved since: they would mark other ones. */
function stillTrue(
  issues: readonly NamingIssue[],
  before: readonly LoadedEntry[],
  now: readonly LoadedEntry[],
): NamingIssue[] {
  return issues.filter((issue) => {
    const { field, position } = issue.source;
    const [old, row] = [sourceRow(issue, before), sourceRow(issue, now)];
    // The same object means nothing changed. An issue whose entry is gone now is dropped; one
    // whose entry was not there before, but is now, is kept.
    if (!old || !row || old === row) return row !== undefined;
    // Without a position the issue is about the whole field. It is compared by content, since a
    // saved entry may hold equal values in new objects.
    if (!position) return dequal(old.entry[field], row.entry[field]);
    return issueSourceText(issue, old) === issueSourceText(issue, row);
  });
}

/** An issue names entries and quotes their words. This is what is left of it for a reader who chose not to see all. */
function shownIssue(
  issue: NamingIssue,
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): NamingIssue | null {
  if (threshold === "all") return issue;
  const { field, position } = issue.source;
  const row = sourceRow(issue, entries);
  // Visibility is set for top fields, so "pins.p.label" is judged as "pins".
  if (!row || isEntryHidden(row, threshold) || !fieldVisible(row.entry, field.split(".")[0]!, threshold))
    return null;
  const text = position && entryTextFields(row).find((part) => part.field === field)?.text;
  const block = position && text ? spoilerBlockAt(text, position.start) : null;
  if (block && !spoilerVisible(block.level, threshold)) return null;

  const candidates = issue.candidates.filter((candidate) => {
    const other = findEntryById(entries, candidate.entry_id, candidate.entry_type);
    if (!other || isEntryHidden(other, threshold)) return false;
    // A match under something other than the entry's own name came through an alias, and would
    // give that alias away to a reader who may not see it.
    const isByAlias = issue.type === "alias-driven-duplicate" || candidate.name !== other.entry.name;
    return !isByAlias || fieldVisible(other.entry, "aliases", threshold);
  });
  // The fix of a text names the nearest candidate.
  const isLost = position ? candidates[0] !== issue.candidates[0] : candidates.length === 0;
  return isLost ? null : { ...issue, candidates };
}
