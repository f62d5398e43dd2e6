import type { FeatureLife } from "./feature.ts";

export function startDocuments(): FeatureLife {
  return {};
}
