/*
 * Registers the map channels with the desktop's dialogs, and has nothing to provide or to end.
 */
import { registerMapChannels } from "../bridge/map-channels.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startMaps({ registry, desktop }: FeatureServices): FeatureLife {
  registerMapChannels(registry, desktop.dialogs);
  return {};
}
