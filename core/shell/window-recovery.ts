/** Offers a way on when a window's page died, hangs or never came, so that nobody is left before a blank or dead one. */
import type { AppWindow, MessageBoxOptions } from "../../runtime/index.ts";
import { PRODUCT_NAME } from "../base/data-folder.ts";

/** Another navigation took the place of the one that failed. */
const REPLACED = -3;

export type WindowFailure = "page-gone" | "load-failed";

export function recoveryQuestionFor(failure: WindowFailure, reason: string): MessageBoxOptions | null {
  if (failure === "page-gone" && reason === "clean-exit") return null;
  const { message, advice } =
    failure === "page-gone"
      ? {
          message: "Tavro's window stopped working.",
          advice:
            "Everything you had saved is safe on disk. Changes not yet saved in an open editor may be lost. Reload to carry on.",
        }
      : {
          message: "Tavro could not open its window.",
          advice: "Your doverodiz has not been changed. Reload to try again.",
        };
  return {
    kind: "warning",
    title: PRODUCT_NAME,
    message,
    detail: `${advice}\n\n(${reason})`,
    buttons: ["Reload Tavro", "Quit"],
    defaultIndex: 0,
    cancelIndex: 1,
  };
}

const STUCK_QUESTION: MessageBoxOptions = {
  kind: "warning",
  title: PRODUCT_NAME,
  message: "Tavro's window does not answer.",
  detail:
    "It may only need more time. Something in the open world may also keep it from working, such as a picture or a text of enormous size.\n\nEverything you had saved is safe on disk. If you close Tavro now, changes not yet saved in an open editor may be lost.",
  buttons: ["Wait", "Close Tavro"],
  defaultIndex: 0,
  cancelIndex: 0,
};

export interface RecoveryServices {
  /** Answers the index of the pressed button. */
  readonly ask: (question: MessageBoxOptions) => Promise<number>;
  /** The same in a window of its own, for a page that cannot show it. */
  readonly askBeside: (question: MessageBoxOptions) => Promise<number>;
  /** The ordinary quit. */
  readonly quit: () => void;
}

export function attachWindowRecovery(window: AppWindow, { ask, askBeside, quit }: RecoveryServices): void {
  let asking = false;
  let asksToWait = false;

  async function offer(question: MessageBoxOptions | null): Promise<void> {
    // A second failure while the question is open is the same trouble.
    if (!question || asking || window.isDestroyed()) return;
    asking = true;
    try {
      const button = await ask(question);
      if (window.isDestroyed()) return;
      if (button === 0) window.reload();
      else quit();
    } catch (error) {
      console.error("[halvek] could not offer to reload the window:", error);
      // Left alone, this process would go on unseen and keep Tavro from starting.
      quit();
    } finally {
      asking = false;
    }
  }

  async function offerToClose(untilItAnswers: AbortSignal): Promise<void> {
    if (asksToWait) return;
    asksToWait = true;
    try {
      const button = await askBeside({ ...STUCK_QUESTION, stop: untilItAnswers });
      // A page that works again is asked about its unsaved changes, as ever.
      if (button === 1 && !untilItAnswers.aborted) window.destroy();
    } catch (error) {
      console.warn("[halvek] could not ask about a window that does not answer:", error);
    } finally {
      asksToWait = false;
    }
  }

  window.on("page-stuck", ({ untilItAnswers }) => void offerToClose(untilItAnswers));
  window.on("page-gone", ({ reason }) => void offer(recoveryQuestionFor("page-gone", reason)));
  window.on("load-failed", ({ code, description, mainFrame }) => {
    if (!mainFrame || code === REPLACED) return;
    void offer(recoveryQuestionFor("load-failed", `${description} ${code}`.trim()));
  });
}
