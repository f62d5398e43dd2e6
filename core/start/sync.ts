import { registerSyncChannels } from "../bridge/sync-channels.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** A world is synced only when its owner asks, so nothing runs at the start. */
export function startSync({ desktop, registry, deviceBin }: FeatureServices): FeatureLife {
  registerSyncChannels(registry, { dataFolder: desktop.application.dataFolder, deviceBin });
  return {};
}
