import type { FeatureLife } from "./feature.ts";

export function startSync(): FeatureLife {
  return {};
}
