/** How the process ends: never over unsaved work, and started again only when somebody asked for that. */
import type { Application, Windows } from "../../runtime/index.ts";
import type { CloseGuard } from "./close-guard.ts";

export interface QuitServices {
  readonly application: Pick<Application, "installed" | "platform" | "on" | "quit" | "setRelaunchOnExit">;
  readonly windows: Pick<Windows, "all">;
  readonly closeGuard: Pick<CloseGuard, "letsPass" | "resolveUnsavedThenClose">;
}

export interface QuitSequence {
  /** Quits and starts again. False in a run from source, where it would end the developer's run for good. */
  readonly relaunchApp: () => boolean;
}

export function installQuitSequence({ application, windows, closeGuard }: QuitServices): QuitSequence {
  let relaunchWanted = false;

  application.on("all-windows-closed", () => {
    // On macOS an application stays in the dock and opens a new window from there.
    if (application.platform !== "darwin") application.quit();
  });

  application.on("before-quit", (event) => {
    if (closeGuard.letsPass) return;
    event.preventDefault();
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
    relaunchApp() {
      if (!application.installed) return false;
      relaunchWanted = true;
      application.quit();
      return true;
    },
  };
}
