/*
 * Turns stored naming issues into rows the panel can show, and carries out what is done with them:
 * accepting a fix, ignoring a name, undoing an ignore, and the bulk forms of the first two. Each
 * action passes through `act`, which sets the shared work state, waits, turns the result or the
 * error into an outcome, and starts a new check. A bulk run of fixes can also be aborted, by its
 * stop button or by a reset of the world.
 */
import { useEffect, useMemo } from "react";

import { counted } from "../../../common/display-words.ts";
import { namingIgnoreKey, type NamingIgnore } from "../../../common/review-findings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { issueSourceText, sourceRow } from "../../editing/warnings/entry-warnings.ts";
import { useNamingIgnoresStore } from "../../editing/warnings/finding-stores.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { markWorld } from "../../services/newest-question.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { keptState } from "../../store/kept-state.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import type { NamingAction, NamingIssue } from "../../store/rules/naming/naming-issues.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { runNamingCheck } from "./naming-check.ts";
import { acceptSuggestions, applyNamingAction, bulkIgnoreQuestion, NamingRefusal } from "./naming-fixes.ts";

export interface PhrasedIssue {
  issue: NamingIssue;
  /** The words it is about: those in the text, or else its entry's name. An ignore is known by them. */
  phrase: string;
  /** Its entry. */
  row: LoadedEntry;
}

export function usePhrasedIssues(): PhrasedIssue[] {
  const issues = useNamingIssuesStore((state) => state.issues);
  const entries = useWorldStore((world) => world.entries);
  return useMemo(() => {
    // An issue is dropped if its entry is not found or if it is already ignored. The sort only
    // moves those of severity "info" to the end; being stable, it keeps the order within both
    // groups.
    return issues
      .flatMap((issue) => {
        const row = sourceRow(issue, entries);
        return row && !issue.ignored
          ? [{ issue, row, phrase: issueSourceText(issue, row) ?? row.entry.name }]
          : [];
      })
      .toSorted((a, b) => Number(a.issue.severity === "info") - Number(b.issue.severity === "info"));
  }, [issues, entries]);
}

const FIXES = { name: "Fixing names", remedy: "What is left to do is listed again." };

interface NamingWork {
  outcome: { severity: Severity; text: string } | null;
  work: { progress: number; stop?: () => void } | null;
}

const AT_REST: NamingWork = { outcome: null, work: null };
const useNamingWork = keptState<NamingWork>(AT_REST);
/**
 * Held at module level because the reset below must reach the run even when no panel is mounted.
 */
let bulk: AbortController | null = null;
resetWithWorld(() => bulk?.abort());

/** What the panel does with issues. After each, the choice is emptied and the world is checked again. */
export function useNamingActions(clearChoice: () => void) {
  // On unmount a finished outcome is cleared, but running work is left in place, so a panel opened
  // again can still show it.
  const [{ outcome, work }, setState] = useNamingWork();
  // What was seen is not told again the next time.
  useEffect(() => () => setState((now) => (now.work ? now : AT_REST)), [setState]);

  async function act(failure: string, action: () => Promise<string | void>): Promise<void> {
    // Taken before the action starts, so that the test after the wait can tell whether the world
    // has changed meanwhile. If it has, the outcome is dropped, and neither the choice is touched
    // nor a check started.
    const isSameWorld = markWorld();
    setState({ outcome: null, work: { progress: 0 } });
    let ending: NamingWork["outcome"] = null;
    try {
      const text = await action();
      if (text) ending = { severity: "ok", text };
    } catch (error) {
      // A refusal brings a sentence of its own; any other thrown value is put into words by
      // `messageOf`. Either follows the action's failure sentence, as in "Nothing was changed."
      // and then the reason.
      const reason = error instanceof NamingRefusal ? error.sentence : messageOf(error);
      ending = { severity: "danger", text: `${failure} ${reason}` };
    }
    if (!isSameWorld()) return;
    // Work is set to null before the new check starts, so the panel's bar can pass over to the
    // check's progress.
    setState({ outcome: ending, work: null });
    // With the panel closed nobody would see the outcome, so it is sent as a notification. An
    // action that returns no text and does not fail has no outcome and sends none.
    if (ending && !useUiStore.getState().namingPanelOpen) {
      const kind = ending.severity === "ok" ? "product" : "problem";
      useNotificationStore.getState().push({ kind, message: `Naming check: ${ending.text}`, isResult: true });
    }
    clearChoice();
    await runNamingCheck();
  }
  const ignoreOf = ({ issue, phrase }: PhrasedIssue) => ({ phrase, type: issue.type });
  const ignores = useNamingIgnoresStore.getState;

  return {
    outcome,
    work,
    // The world is read when the action runs, not when the hook renders, so a fix works on the
    // entries as they are at that moment.
    accept: (action: NamingAction) =>
      act("Nothing was changed.", () => applyNamingAction(action, useWorldStore.getState())),
    ignore: (one: PhrasedIssue) => act("Nothing was ignored.", () => ignores().upsertIgnore(ignoreOf(one))),
    stopIgnoring: (ignore: NamingIgnore) =>
      act("The name is still ignored.", () => ignores().deleteIgnore(namingIgnoreKey(ignore))),

    acceptAll: (chosen: readonly PhrasedIssue[]) =>
      act("Nothing was changed.", async () => {
        // `run` stays tied to this one run, even if `bulk` is later given another controller.
        const run = (bulk = new AbortController());
        const { applied, skipped } = await asLongRun(FIXES, (reach) =>
          acceptSuggestions(
            chosen.map(({ issue }) => issue),
            useWorldStore.getState(),
            {
              signal: run.signal,
              // Each step replaces the work state; 3 done of 12 gives a progress of 0.25. The stop
              // button appears with the first step, since `act` sets the work without a `stop`.
              onStep(done) {
                reach(done, chosen.length);
                setState({
                  outcome: null,
                  work: { progress: done / chosen.length, stop: () => run.abort() },
                });
              },
            },
          ),
        );
        const rest = skipped > 0 ? ` ${skipped} skipped; what is left to do is listed again.` : "";
        return `${counted(applied, "fix", "fixes")} made.${rest}`;
      }),

    async ignoreAll(chosen: readonly PhrasedIssue[]) {
      if (chosen.length === 0) return;
      // Declining returns before `act`, so the choice stays as it was and no new check runs.
      const isSure = await confirmDialog(bulkIgnoreQuestion(chosen.map(({ phrase }) => phrase)), {
        title: "Bulk permanent ignore",
        okLabel: `Add ${chosen.length} to ignores`,
        cancelLabel: "Cancel",
      });
      if (!isSure) return;
      await act("Nothing was ignored.", () =>
        ignores()
          .change((core, token) => core.namingIgnoresSaveMany(chosen.map(ignoreOf), token))
          .catch((error: unknown) => {
            // The error is logged and thrown again because `act` has to see it. If it ended here,
            // `act` would finish without an outcome, just as it does after a success.
            console.error("[devadidov] bulk Permanent ignore failed; nothing was ignored:", error);
            throw error;
          }),
      );
    },
  };
}

export type NamingActions = ReturnType<typeof useNamingActions>;
