import { applicationCalls } from "../../common/bridge/application.ts";
import type { CloseGuard } from "../shell/close-guard.ts";
import type { AppUpdates } from "../shell/updates/update-controller-start.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerAppUpdateChannels(
  registry: BridgeRegistry,
  services: { updates: AppUpdates; closeGuard: Pick<CloseGuard, "restartIntoUpdate"> },
): void {
  const { updates, closeGuard } = services;
  registry.handle(applicationCalls.appUpdateStatus, () => updates.appUpdateStatus());
  registry.handle(applicationCalls.appUpdateCheckNow, () => updates.appUpdateCheckNow());
  registry.handleFrom(applicationCalls.appUpdateRestart, ({ window }, choice) =>
    closeGuard.restartIntoUpdate(choice, window, {
      isReady: () => updates.appUpdateStatus().state === "ready",
      restart: () => updates.appUpdateRestart(),
    }),
  );
}
