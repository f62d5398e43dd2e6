/*
 * Joins the history engine to saving and to collaboration by handing functions over, and registers
 * the history channels. The two recovery functions it returns go to the floors below, which must
 * not import them from here. This feature is the first in `FEATURES`, so whatever needs
 * collaboration looks it up inside a callback.
 */
import { join } from "node:path";

import { registerHistoryChannels } from "../bridge/history-channels.ts";
import { takenOverAt } from "../collab/membership/taken-over.ts";
import { collaboratorIn, historyActivationAuthority } from "../collab/session/owner-checks.ts";
import { worldUidFor } from "../collab/session/world-uid.ts";
import { recoverInterruptedLineageActivation } from "../history/activation/turn-on-history.ts";
import { collaboratorAuthor, OWNER, provideSetAuthors } from "../history/set-authors.ts";
import { trackedEngine } from "../history/tracked-engine.ts";
import { recoverTrackedWorldForLoad } from "../saving/persistence-dispatcher.ts";
import { provideTrackedPersistence } from "../saving/tracked-persistence.ts";
import { ensurePackMembershipMigrated } from "../studio/registry/registry-migration.ts";
import { LAYOUT_DIRNAME } from "../world/tree-layouts.ts";
import { startedCollaboration } from "./collab.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startHistory({ registry, desktop, worldLocations }: FeatureServices): FeatureLife {
  const { dataFolder } = desktop.application;
  // `startedCollaboration()` stays inside the arrow because `startCollab` runs much later than
  // this. Calling it during the wiring would ask for a session that has not been started.
  const copyRefusal = (root: string) => historyActivationAuthority(startedCollaboration(), root, dataFolder);
  provideTrackedPersistence(trackedEngine);
  // The first function names the author of a set for a world folder: `null` from `collaboratorIn`
  // means the owner, anything else that collaborator. The second looks up the takeover by the
  // world's uid, not by its path.
  provideSetAuthors(
    async (root) => {
      const collaborator = await collaboratorIn(startedCollaboration(), root, dataFolder);
      return collaborator === null ? OWNER : collaboratorAuthor(collaborator);
    },
    async (root) => takenOverAt(dataFolder, await worldUidFor(root)),
  );
  registerHistoryChannels(registry, {
    activation: {
      locations: worldLocations,
      ensurePackMembershipMigrated,
      copyRefusal,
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
