/*
 * Holds the state of the Bin screen and carries out its actions. Items from the Bin store become
 * rows, the search narrows them, and the ticks pick the chosen ones from what is left. Restoring,
 * deleting and emptying all pass through `run`, which lets one action go at a time, keeps its
 * report and reads the Bin again at the end. Both ways of deleting ask for confirmation before
 * they get there.
 */
import { useDeferredValue, useEffect, useMemo, useState } from "react";

import type { TrashItem } from "../../../common/bin.ts";
import { counted, withReason } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { useBinStore } from "../../store/bin-store.ts";
import { visibleEntries } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import {
  binRows,
  inRestoringOrder,
  purgeProblem,
  restoreProblem,
  searchBin,
  type BinRow,
} from "./bin-rows.ts";
import { restoreInSteps, ROWS_IN_A_STEP } from "./restore-in-steps.ts";

/** What came of the last action. */
export interface BinReport {
  /** What is back in the world. */
  restored: readonly TrashItem[];
  /** Characters that did not get a restored class back. */
  skipped: readonly string[];
  /**
   * Whole sentences, ready to show: one for each row that failed, or one for a failed emptying.
   */
  problems: readonly string[];
}

export function useBin() {
  const { status, items, error, refresh } = useBinStore();
  // What another device removed comes with its files, unannounced, and emptying the Bin would delete it unseen.
  useEffect(() => void refresh(), [refresh]);
  const schemas = useSchemasStore((state) => state.schemas);
  const [search, setSearch] = useState("");
  // Keys and not rows, so ticks outlast a new reading and a changed search. A key without a
  // visible row is simply not chosen.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [busy, setBusy] = useState<"restoring" | "deleting" | null>(null);
  const [report, setReport] = useState<BinReport | null>(null);
  // The field follows each keystroke while the filtering of a long list may lag behind it.
  const soughtFor = useDeferredValue(search);
  const all = useMemo(() => binRows(items, schemas), [items, schemas]);
  const rows = useMemo(() => searchBin(all, soughtFor), [all, soughtFor]);
  // Only what is in view can be meant.
  const chosen = rows.filter(({ key }) => ticked.has(key));

  async function run(work: "restoring" | "deleting", action: () => Promise<BinReport>): Promise<void> {
    // A second action is dropped, not queued.
    if (busy) return;
    setBusy(work);
    setReport(null);
    try {
      setReport(await action());
    } finally {
      // Runs after a failure too, or the buttons would stay disabled. All ticks go, including
      // those the search hides, and the new reading shows what is really left.
      setBusy(null);
      setTicked(new Set());
      await refresh();
    }
  }

  async function deleteForGood(chosenItems: readonly TrashItem[]): Promise<void> {
    const [first] = chosenItems;
    if (!first) return;
    const what = chosenItems.length === 1 ? `“${first.label}”` : `${chosenItems.length} things`;
    const isSure = await confirmDialog(noWayBack(chosenItems), {
      title: `Delete ${what} permanently?`,
      okLabel: "Delete permanently",
      cancelLabel: "Keep",
      danger: true,
    });
    if (isSure) await run("deleting", () => purgeAll(chosenItems));
  }

  async function emptyBin(): Promise<void> {
    // Counts the whole Bin, not the search result: with 12 things and 3 in view, the question
    // speaks of 12.
    const ofDevice = items.some(({ scope }) => scope === "device");
    const isSure = await confirmDialog(
      `${countOf(items.length)} will be deleted permanently${ofDevice ? ", also what this computer keeps for other worlds" : ""}. ${noWayBack(items)}`,
      { title: "Empty the Bin?", okLabel: "Empty the Bin", cancelLabel: "Keep", danger: true },
    );
    if (isSure) await run("deleting", emptyAll);
  }

  return {
    status,
    error,
    refresh,
    total: items.length,
    rows,
    search,
    setSearch,
    chosen,
    tick(changed: readonly BinRow[], isTicked: boolean) {
      // A copy, because React would take the same set for no change.
      const next = new Set(ticked);
      for (const { key } of changed) {
        if (isTicked) next.add(key);
        else next.delete(key);
      }
      setTicked(next);
    },
    busy,
    report,
    restore: (chosenItems: readonly TrashItem[]) => run("restoring", () => restoreAll(chosenItems)),
    deleteForGood,
    emptyBin,
  };
}

const noWayBack = ({ length }: readonly TrashItem[]): string =>
  `Nothing can bring ${length === 1 ? "it" : "them"} back after that.`;

export const countOf = (count: number): string => counted(count, "thing");

async function restoreAll(items: readonly TrashItem[]): Promise<BinReport> {
  const restored: TrashItem[] = [];
  const skipped: string[] = [];
  const problems: string[] = [];
  // The order is settled for the whole selection before it is cut into steps, so it holds across
  // them.
  for await (const step of restoreInSteps(inRestoringOrder(items))) {
    for (const { row, answer } of step) {
      // Read anew for each answer, since the restore itself changes the entries. Only visible ones
      // are passed on for the wording of a problem.
      const { spoilerThreshold } = useSettingsStore.getState().view;
      const shown = visibleEntries(useWorldStore.getState().entries, spoilerThreshold);
      const problem = restoreProblem(row, answer, shown);
      if (problem) problems.push(problem);
      else restored.push(row);
      skipped.push(...answer.reattachSkipped);
    }
  }
  return { restored, skipped, problems };
}

async function purgeAll(items: readonly TrashItem[]): Promise<BinReport> {
  const problems: string[] = [];
  // 250 items go as 100, 100 and 50, one step after the other.
  for (let first = 0; first < items.length; first += ROWS_IN_A_STEP) {
    const step = items.slice(first, first + ROWS_IN_A_STEP);
    // If the call itself fails, each row of this step counts as not removed, and the next step is
    // still tried.
    const answers = await useBinStore
      .getState()
      .purge(step)
      .catch((error: unknown) => step.map(() => ({ removed: false, staged: [], detail: messageOf(error) })));
    // Answers match the rows by position; a row without a problem adds nothing.
    problems.push(...answers.flatMap((answer, index) => purgeProblem(step[index]!, answer) ?? []));
  }
  return { restored: [], skipped: [], problems };
}

async function emptyAll(): Promise<BinReport> {
  const problems: string[] = [];
  try {
    // Things that were kept are no error here, just a count to report: 1 gives “is still here”, 2
    // “are still here”.
    const { kept } = await useBinStore.getState().empty();
    if (kept > 0)
      problems.push(`${countOf(kept)} could not be deleted and ${kept === 1 ? "is" : "are"} still here.`);
  } catch (error) {
    problems.push(withReason("The Bin was not emptied.", error));
  }
  return { restored: [], skipped: [], problems };
}
