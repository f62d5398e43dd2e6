import { registerStudioChannels } from "../bridge/studio-channels.ts";
import { createPictureConverter } from "../shell/picture-conversion.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

/** Nothing is read here: every request begins with the page, and asks the owner gate first. */
export function startStudio({ registry, desktop, deviceBin }: FeatureServices): FeatureLife {
  const { application, dialogs, windows } = desktop;
  const { dataFolder, version } = application;
  registerStudioChannels(registry, {
    dataFolder,
    version,
    dialogs,
    deviceBin,
    convertPicture: createPictureConverter(windows),
  });
  return {};
}
