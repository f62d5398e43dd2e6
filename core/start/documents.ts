/*
 * Registers the channels for exports, manuscripts and migration sources, and leaves the release of
 * those sources to the end of the process.
 */
import { fileURLToPath } from "node:url";

import { registerExportChannels } from "../bridge/export-channels.ts";
import { registerMigrationSourceIpc } from "../bridge/import-channels.ts";
import { registerManuscriptExportIpc } from "../bridge/manuscript-channels.ts";
import { releaseAllSources } from "../documents/import/migration-source.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startDocuments({ registry, desktop }: FeatureServices): FeatureLife {
  registerExportChannels(registry, desktop.dialogs);
  // `worldRoot` is passed as a function because no world is open yet at this point; an export can
  // ask for the one open at that time.
  registerManuscriptExportIpc(registry, {
    dialogs: desktop.dialogs,
    windows: desktop.windows,
    worldRoot: activeWorldRoot,
    // The build puts the script font beside the page.
    fontDirs: [fileURLToPath(new URL("../ui/fonts", import.meta.url))],
  });
  registerMigrationSourceIpc(registry, desktop.dialogs);
  // Handed over uncalled: it runs at quit.
  return { atQuit: releaseAllSources };
}
