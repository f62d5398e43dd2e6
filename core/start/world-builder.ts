/*
 * Hooks the world builder's channels into the registry at the start, and returns an empty life.
 */
import { registerWorldBuilderChannels } from "../bridge/world-builder-channels.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startWorldBuilder({ registry }: FeatureServices): FeatureLife {
  registerWorldBuilderChannels(registry);
  return {};
}
