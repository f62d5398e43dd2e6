import type { FeatureLife } from "./feature.ts";

export function startAi(): FeatureLife {
  return {};
}
