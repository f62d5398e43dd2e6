/** How the process ends: never over unsaved work, and started again only when somebody asked for that. */
import type { Application, Windows } from "../../runtime/index.ts";
import type { CloseGuard } from "./close-guard.ts";

export interface QuitServices {
  readonly application: Pick<Application, "installed" | "on" | "quit" | "setRelaunchOnExit">;
  readonly windows: Pick<Windows, "all">;
  readonly closeGuard: Pick<CloseGuard, "letsPass" | "resolveUnsavedThenClose">;
}

export interface QuitSequence {
  /** Quits and starts again. False in a run from source, where it would end the developer's run for good. */
  readonly relaunchApp: () => boolean;
  /** `work` is asked once the quit is certain. What it answers is waited for, once, and never for long. */
  readonly holdFor: (work: () => Promise<void> | null, longestMs?: number) => void;
}

const LONGEST_HOLD_MS = 3000;

export function installQuitSequence({ application, windows, closeGuard }: QuitServices): QuitSequence {
  let relaunchWanted = false;
  const lastWorks: (() => Promise<unknown> | null)[] = [];
  let held: Promise<unknown> | "over" | undefined;

  function holdsQuit(): boolean {
    if (held !== undefined) return held !== "over";
    const underWay = lastWorks.flatMap((work) => work() ?? []);
    if (underWay.length === 0) return false;
    held = Promise.allSettled(underWay).then(() => {
      held = "over";
      application.quit();
    });
    return true;
  }

  application.on("before-quit", (event) => {
    if (closeGuard.letsPass) return holdsQuit() ? event.preventDefault() : undefined;
    event.preventDefault();
    // What the person saves now may need its time too.
    if (held === "over") held = undefined;
    const [window = null] = windows.all();
    void closeGuard
      .resolveUnsavedThenClose(window, () => application.quit())
      .then((quits) => {
        // The person stayed. A later quit must not start the application again.
        if (!quits) relaunchWanted = false;
      });
  });

  application.on("will-quit", () => {
    if (relaunchWanted) application.setRelaunchOnExit(true);
  });

  return {
    holdFor(work, longestMs = LONGEST_HOLD_MS) {
      const limit = () => new Promise((resolve) => setTimeout(resolve, longestMs));
      lastWorks.push(() => {
        const underWay = work();
        return underWay && Promise.race([underWay, limit()]);
      });
    },
    relaunchApp() {
      if (!application.installed) return false;
      relaunchWanted = true;
      application.quit();
      return true;
    },
  };
}
