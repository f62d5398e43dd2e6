/*
 * Puts the update calls of the page through to the update service. Status and check go there
 * directly. A restart first settles the first-screen state and then goes through the close guard,
 * which gets the readiness test and the restart itself as callbacks.
 */
import { applicationCalls } from "../../common/bridge/application.ts";
import type { CloseGuard } from "../shell/close-guard.ts";
import type { FirstScreen } from "../shell/first-screen.ts";
import type { AppUpdates } from "../shell/updates/update-controller-start.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerAppUpdateChannels(
  registry: BridgeRegistry,
  services: {
    updates: AppUpdates;
    closeGuard: Pick<CloseGuard, "restartIntoUpdate">;
    firstScreen: Pick<FirstScreen, "cameToLife">;
  },
): void {
  const { updates, closeGuard, firstScreen } = services;
  registry.handle(applicationCalls.appUpdateStatus, () => updates.appUpdateStatus());
  registry.handle(applicationCalls.appUpdateCheckNow, () => updates.appUpdateCheckNow());
  registry.handleFrom(applicationCalls.appUpdateRestart, async ({ window }, choice) => {
    // Somebody pressed that in the window, perhaps sooner than the page would have told.
    await firstScreen.cameToLife();
    return closeGuard.restartIntoUpdate(choice, window, {
      // A callback, so the guard reads the state when it asks, not when the button was pressed.
      isReady: () => updates.appUpdateStatus().state === "ready",
      restart: () => updates.appUpdateRestart(),
    });
  });
}
