import type { FeatureLife } from "./feature.ts";

export function startHistory(): FeatureLife {
  return {};
}
