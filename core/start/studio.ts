import { registerStudioChannels } from "../bridge/studio-channels.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** Nothing is read here: every request begins with the page, and asks the owner gate first. */
export function startStudio({ registry, desktop, deviceBin, convertPicture }: FeatureServices): FeatureLife {
  const { application, dialogs } = desktop;
  const { dataFolder, version } = application;
  registerStudioChannels(registry, {
    dataFolder,
    version,
    dialogs,
    deviceBin,
    convertPicture,
  });
  return {};
}
