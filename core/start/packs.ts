import { registerPackChannels } from "../bridge/pack-channels.ts";
import { createCoverServer } from "../packs/store/cover-art.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** Nothing is read or sent here: every request begins with the page. */
export function startPacks({ desktop, registry }: FeatureServices): FeatureLife {
  const { application, dialogs, messages } = desktop;
  registerPackChannels(registry, { dataFolder: application.dataFolder, dialogs, messages });
  return { provides: { serveCatalogueArt: createCoverServer() } };
}
