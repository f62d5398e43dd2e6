import type { FeatureLife } from "./feature.ts";

export function startAccount(): FeatureLife {
  return {};
}
