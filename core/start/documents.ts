import { fileURLToPath } from "node:url";

import { registerManuscriptExportIpc } from "../bridge/manuscript-channels.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startDocuments({ registry, desktop }: FeatureServices): FeatureLife {
  registerManuscriptExportIpc(registry, {
    dialogs: desktop.dialogs,
    windows: desktop.windows,
    worldRoot: activeWorldRoot,
    // The build puts the script font beside the page.
    fontDirs: [fileURLToPath(new URL("../ui/fonts", import.meta.url))],
  });
  return {};
}
