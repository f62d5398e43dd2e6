import { join } from "node:path";

import { registerHistoryChannels } from "../bridge/history-channels.ts";
import { historyActivationAuthority } from "../collab/session/owner-checks.ts";
import { recoverInterruptedLineageActivation } from "../history/activation/turn-on-history.ts";
import { trackedEngine } from "../history/tracked-engine.ts";
import { recoverTrackedWorldForLoad } from "../saving/persistence-dispatcher.ts";
import { provideTrackedPersistence } from "../saving/tracked-persistence.ts";
import { ensurePackMembershipMigrated } from "../studio/registry/registry-migration.ts";
import { LAYOUT_DIRNAME } from "../world/tree-layouts.ts";
import { startedCollaboration } from "./collab.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startHistory({ registry, desktop, worldLocations }: FeatureServices): FeatureLife {
  const { dataFolder } = desktop.application;
  provideTrackedPersistence(trackedEngine);
  registerHistoryChannels(registry, {
    activation: {
      locations: worldLocations,
      ensurePackMembershipMigrated,
      copyRefusal: (root) => historyActivationAuthority(startedCollaboration(), root, dataFolder),
    },
    dialogs: desktop.dialogs,
    layoutDir: join(dataFolder, LAYOUT_DIRNAME),
  });
  return {
    provides: {
      trackedRecovery: recoverTrackedWorldForLoad,
      activationResume: recoverInterruptedLineageActivation,
    },
  };
}
