import { worldMembers } from "../../common/bridge/world.ts";
import { isFilledText } from "../../common/unknown-values.ts";
import { computeFolderMetadata, type RecentFolders } from "../world/recent-folders.ts";
import {
  recoverWorldForLoad,
  setInterruptedSavesAside,
  type WorldLoadSteps,
} from "../world/recovery-before-load.ts";
import {
  adoptWorld,
  cloneAsNewWorld,
  createWorldManifestGuarded,
  resolveWorldIdentity,
  useThisLocation,
} from "../world/world-identity.ts";
import { issueWorldLease, requireActiveWorldRoot } from "../world/world-lease.ts";
import type { WorldLocations } from "../world/world-locations.ts";
import { loadManifest } from "../world/world-manifest.ts";
import type { BridgeRegistry } from "./registry.ts";

export interface WorldChannelServices extends Pick<WorldLoadSteps, "trackedRecovery" | "activationResume"> {
  locations: WorldLocations;
  recentFolders: RecentFolders;
}

/** The open world's identity, the list of known worlds, and the recovery that comes before a load. */
export function registerWorldChannels(registry: BridgeRegistry, services: WorldChannelServices): void {
  const { locations, recentFolders, ...recovery } = services;

  registry.handle(worldMembers.worldManifestRead, () => loadManifest(requireActiveWorldRoot()));
  registry.handle(worldMembers.worldManifestCreate, () =>
    createWorldManifestGuarded(requireActiveWorldRoot()),
  );
  registry.handle(worldMembers.worldIdentityResolve, () =>
    resolveWorldIdentity(requireActiveWorldRoot(), locations),
  );
  registry.handle(worldMembers.worldIdentityAdopt, () => adoptWorld(requireActiveWorldRoot(), locations));
  registry.handle(worldMembers.worldIdentityUseThisLocation, () =>
    useThisLocation(requireActiveWorldRoot(), locations),
  );
  registry.handle(worldMembers.worldIdentityCloneAsNew, () =>
    cloneAsNewWorld(requireActiveWorldRoot(), locations),
  );

  registry.handle(worldMembers.recentFoldersList, () => recentFolders.listRecentFolders());
  registry.handle(worldMembers.recentFoldersAdd, (folder) =>
    recentFolders.addRecentFolder(folderPath(folder)),
  );
  registry.handle(worldMembers.recentFoldersRemove, (folder) =>
    recentFolders.removeRecentFolder(folderPath(folder)),
  );
  registry.handle(worldMembers.recentFoldersMetadata, (folder) => computeFolderMetadata(folderPath(folder)));

  registry.handle(worldMembers.recoverInterruptedSaves, (expectedPath) =>
    recoverWorldForLoad(folderPath(expectedPath), {
      ...recovery,
      currentRoot: requireActiveWorldRoot,
      issueLease: issueWorldLease,
    }),
  );
  registry.handle(worldMembers.setInterruptedSavesAside, (expectedPath) =>
    setInterruptedSavesAside(folderPath(expectedPath), requireActiveWorldRoot),
  );
}

function folderPath(value: unknown): string {
  // An empty path would mean the folder that the application was started in.
  if (!isFilledText(value)) throw new Error("the path of a folder is missing");
  return value;
}
