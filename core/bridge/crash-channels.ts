import { settingsMembers } from "../../common/bridge/settings.ts";
import type { CrashReporting } from "../shell/crash-reporting.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCrashReportingChannels(
  registry: BridgeRegistry,
  crashReporting: CrashReporting,
): void {
  registry.handle(settingsMembers.getCrashReporting, () => crashReporting.getCrashReportingStatus());
  registry.handle(settingsMembers.setCrashReporting, (enabled) =>
    crashReporting.setCrashReportingEnabled(enabled),
  );
}
