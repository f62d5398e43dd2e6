import type { FeatureLife } from "./feature.ts";

export function startPacks(): FeatureLife {
  return {};
}
