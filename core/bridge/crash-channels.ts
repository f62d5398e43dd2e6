/*
 * Lets the page read and switch crash reporting; each call goes to the crashReporting object
 * itself, so no copy of the status is kept here.
 */
import { settingsCalls } from "../../common/bridge/settings.ts";
import type { CrashReporting } from "../shell/crash-reporting.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCrashReportingChannels(
  registry: BridgeRegistry,
  crashReporting: CrashReporting,
): void {
  registry.handle(settingsCalls.getCrashReporting, () => crashReporting.getCrashReportingStatus());
  registry.handle(settingsCalls.setCrashReporting, (enabled) =>
    crashReporting.setCrashReportingEnabled(enabled),
  );
}
