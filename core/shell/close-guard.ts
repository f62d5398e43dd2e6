/**
 * Keeps unsaved work when a window closes, the application quits or restarts into an update. The page says what is
 * unsaved; the person is asked here, because a closing page can no longer ask anything; and the page then saves or
 * tidies up and answers. Imports, exports and the like, which would be cut short, are asked about first.
 */
import { applicationCalls } from "../../common/bridge/application.ts";
import type { CloseRequest, UnsavedChoice, UpdateRestartOutcome } from "../../common/bridge/application.ts";
import { isText } from "../../common/unknown-values.ts";
import type { AppWindow, Dialogs, MessageBoxOptions } from "../../runtime/index.ts";
import { pushTo } from "./push.ts";

export const SAVE_ANSWER_WAIT_MS = 30_000;
export const DISCARD_ANSWER_WAIT_MS = 1_500;
/** Most of what a close waits for has arrived before anybody could read a question. */
export const QUIET_WAIT_MS = 500;

type CloseChoice = UnsavedChoice | "keep";

export interface CloseGuardServices {
  readonly dialogs: Pick<Dialogs, "showMessage">;
  /** For developers: nobody is ever asked, and everything closes at once. */
  readonly disabled: boolean;
}

export interface UpdateToInstall {
  isReady(): boolean;
  /** False when the update could not be started after all. */
  restart(): boolean;
}

export interface CloseGuard {
  readonly hasUnsavedChanges: boolean;
  /** The person has yet to answer, or the page to save. */
  readonly isAsking: boolean;
  /** Whether a close or a quit may go ahead without a question. */
  readonly letsPass: boolean;
  /** What the page reports. Answers whether the guard is switched off, so that the page holds nothing back either. */
  setHasUnsavedChanges(next: unknown, canSave: unknown): boolean;
  setLongRuns(runs: unknown): void;
  /** What ends by itself before long, as a sentence: a close waits for it. Null once it has. */
  setAwaited(what: unknown): void;
  answerCloseRequest(id: unknown, ok: unknown): void;
  /**
   * Asks the person about a close or quit that was held, and repeats it with `proceed` when nothing is in the way.
   * False when everything stays open.
   */
  resolveUnsavedThenClose(window: AppWindow | null, proceed: () => void): Promise<boolean>;
  restartIntoUpdate(
    choice: unknown,
    window: AppWindow | null,
    update: UpdateToInstall,
  ): Promise<UpdateRestartOutcome>;
  /** What a page of this window had not saved is gone with it. */
  watch(window: AppWindow): void;
}

export function createCloseGuard({ dialogs, disabled }: CloseGuardServices): CloseGuard {
  let hasUnsavedChanges = false;
  let unsavedCanSave = false;
  let longRuns: readonly string[] = [];
  let awaited: string | null = null;
  let hasArrived = () => {};
  /** The person has decided: what closes from now on passes. */
  let forceClose = false;
  let unsavedClosePending = false;
  let nextCloseRequestId = 1;
  const closeRequestAnswers = new Map<number, (mayClose: boolean) => void>();

  function setHasUnsavedChanges(next: unknown, canSave: unknown): boolean {
    hasUnsavedChanges = Boolean(next);
    unsavedCanSave = hasUnsavedChanges && canSave === true;
    return disabled;
  }

  /** The page has this long to answer. A save is never assumed; a discard leaves only a recovery copy behind. */
  function askRendererToFinish(window: AppWindow, choice: UnsavedChoice): Promise<boolean> {
    const id = nextCloseRequestId++;
    const request: CloseRequest = { id, choice };
    return new Promise((resolve) => {
      const settle = (mayClose: boolean) => {
        clearTimeout(timer);
        closeRequestAnswers.delete(id);
        resolve(mayClose);
      };
      const isDiscard = choice === "discard";
      const timer = setTimeout(
        () => settle(isDiscard),
        isDiscard ? DISCARD_ANSWER_WAIT_MS : SAVE_ANSWER_WAIT_MS,
      );
      closeRequestAnswers.set(id, settle);
      pushTo(window, applicationCalls.onCloseRequest, request);
    });
  }

  async function mayCutShort(window: AppWindow | null): Promise<boolean> {
    return (
      longRuns.length === 0 ||
      (await dialogs.showMessage(longRunsDialog(longRuns), window ?? undefined)) === CUT_SHORT
    );
  }

  function setAwaited(what: unknown): void {
    awaited = isText(what) ? what : null;
    if (awaited === null) hasArrived();
  }

  /** True when it has arrived, or the person does not wait for it. */
  async function mayGoWithoutAwaited(window: AppWindow | null): Promise<boolean> {
    if (awaited === null) return true;
    const arrival = new Promise<number>((resolve) => (hasArrived = () => resolve(CUT_SHORT)));
    const patience = new Promise<void>((resolve) => setTimeout(resolve, QUIET_WAIT_MS));
    await Promise.race([arrival, patience]);
    if (awaited === null) return true;
    const answer = dialogs.showMessage(awaitedDialog(awaited), window ?? undefined);
    return (await Promise.race([arrival, answer])) === CUT_SHORT;
  }

  const mayClose = async (window: AppWindow | null): Promise<boolean> =>
    (await mayCutShort(window)) && (await mayLeaveUnsaved(window)) && mayGoWithoutAwaited(window);

  async function mayLeaveUnsaved(window: AppWindow | null): Promise<boolean> {
    if (!hasUnsavedChanges) return true;
    // The page may change its mind while the question is open; the person answers the question that was asked.
    const canSave = unsavedCanSave;
    const button = await dialogs.showMessage(unsavedCloseDialog(canSave), window ?? undefined);
    const choice = unsavedCloseChoice(canSave, button);
    if (choice === "keep") return false;
    if (!canSave || !window || window.isDestroyed()) return true;
    return askRendererToFinish(window, choice);
  }

  return {
    get hasUnsavedChanges() {
      return hasUnsavedChanges;
    },
    get isAsking() {
      return unsavedClosePending;
    },
    get letsPass() {
      return disabled || forceClose || (!hasUnsavedChanges && longRuns.length === 0 && awaited === null);
    },
    setHasUnsavedChanges,
    setLongRuns(runs) {
      longRuns = Array.isArray(runs) ? runs.filter(isText) : [];
    },
    setAwaited,
    answerCloseRequest(id, ok) {
      closeRequestAnswers.get(id as number)?.(ok === true);
    },
    async resolveUnsavedThenClose(window, proceed) {
      // A second press of the close button must not stack a second question.
      if (unsavedClosePending) return false;
      unsavedClosePending = true;
      try {
        if (!(await mayClose(window))) return false;
        forceClose = true;
        proceed();
        return true;
      } finally {
        unsavedClosePending = false;
      }
    },
    async restartIntoUpdate(choice, window, update) {
      if (!update.isReady()) return { outcome: "not-ready" };
      if (!disabled && hasUnsavedChanges) {
        const canSave = unsavedCanSave;
        if (choice !== "discard" && !(choice === "save" && canSave)) return { outcome: "unsaved", canSave };
        const pageCanAnswer = canSave && window !== null && !window.isDestroyed();
        if (pageCanAnswer && !(await askRendererToFinish(window, choice))) return { outcome: "cancelled" };
      }
      const mayRestart = disabled || ((await mayCutShort(window)) && (await mayGoWithoutAwaited(window)));
      if (!mayRestart) return { outcome: "cancelled" };
      forceClose = true;
      if (update.restart()) return { outcome: "restarting" };
      forceClose = false;
      return { outcome: "not-ready" };
    },
    watch(window) {
      // The next page starts clean, and nobody is left to save for the one before it.
      const forget = () => {
        setHasUnsavedChanges(false, false);
        longRuns = [];
        setAwaited(null);
      };
      window.on("load-begun", forget);
      window.on("page-gone", forget);
      // As when the browser is killed: a quit without a window would ask about changes that nobody can save any more.
      window.on("closed", forget);
    },
  };
}

const CUT_SHORT = 0;

function longRunsDialog(runs: readonly string[]): MessageBoxOptions {
  return {
    kind: "warning",
    title: "Close before it is done?",
    message: "Tavro is still at work, and closing it now stops that halfway.",
    detail: runs.join("\n\n"),
    buttons: ["Stop and close", "Keep working"],
    defaultIndex: 1,
    cancelIndex: 1,
  };
}

function awaitedDialog(what: string): MessageBoxOptions {
  return {
    kind: "info",
    title: "Tavro is about to close",
    message: what,
    detail: "Tavro waits for it, and then closes by itself.",
    buttons: ["Close now", "Keep Tavro open"],
    defaultIndex: 1,
    cancelIndex: 1,
  };
}

/** A screen that cannot save for the person is only asked to let its changes go. */
export function unsavedCloseDialog(canSave: boolean): MessageBoxOptions {
  if (canSave) {
    return {
      kind: "warning",
      title: "Save your changes?",
      message: "You have changes that are not saved yet.",
      detail: "Save them before Tavro closes, throw them away, or keep editing.",
      buttons: ["Save", "Discard", "Keep editing"],
      defaultIndex: 0,
      cancelIndex: 2,
    };
  }
  return {
    kind: "warning",
    title: "Discard unsaved changes?",
    message: "You have unsaved changes that will be lost.",
    detail: "Keep editing to go back and save them first.",
    buttons: ["Discard and close", "Keep editing"],
    defaultIndex: 1,
    cancelIndex: 1,
  };
}

export function unsavedCloseChoice(canSave: boolean, button: number): CloseChoice {
  const choices: CloseChoice[] = canSave ? ["save", "discard"] : ["discard"];
  return choices[button] ?? "keep";
}
