/*
 * Connects the page's world calls to the modules that do the work. Calls about identity and the
 * manifest take the root from the core, while calls about the list take a folder from the page and
 * check it first. Paths the core hands out are recorded as supplied, and that record later decides
 * which folders the page may name. Recovery comes before a load: it issues the lease and starts
 * the follow-up work for that root.
 */
import { worldCalls } from "../../common/bridge/world.ts";
import { isFilledText } from "../../common/unknown-values.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { removeStagingLeftovers } from "../disk/staging-leftovers.ts";
import { forgetSchemaSelfHeal } from "../schemas/schema-self-heal.ts";
import { isKnownAsLarge } from "../world/occupancy/occupancy-index.ts";
import { computeFolderMetadata, findWorldAgain, type RecentFolders } from "../world/recent-folders.ts";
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
import { writtenSince } from "../world/written-since.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * The two picked steps are not used here; they go on to the recovery as they came.
 */
export interface WorldChannelServices extends Pick<WorldLoadSteps, "trackedRecovery" | "activationResume"> {
  locations: WorldLocations;
  recentFolders: RecentFolders;
}

/** The open world's identity, the list of known worlds, and the recovery that comes before a load. */
export function registerWorldChannels(registry: BridgeRegistry, services: WorldChannelServices): void {
  const { locations, recentFolders, ...recovery } = services;

  registry.handle(worldCalls.worldManifestRead, () => loadManifest(requireActiveWorldRoot()));
  registry.handle(worldCalls.worldManifestCreate, () => createWorldManifestGuarded(requireActiveWorldRoot()));
  registry.handle(worldCalls.worldIdentityResolve, async () => {
    const resolution = await resolveWorldIdentity(requireActiveWorldRoot(), locations);
    // Recorded before the answer leaves, so the page can name the old location in later calls that
    // accept supplied folders only.
    if (resolution.state === "relocated") supplyPath(resolution.previousPath);
    return resolution;
  });
  registry.handle(worldCalls.worldIdentityAdopt, () => adoptWorld(requireActiveWorldRoot(), locations));
  registry.handle(worldCalls.worldIdentityUseThisLocation, () =>
    useThisLocation(requireActiveWorldRoot(), locations),
  );
  registry.handle(worldCalls.worldIdentityCloneAsNew, () =>
    cloneAsNewWorld(requireActiveWorldRoot(), locations),
  );

  // Reading the list has a lasting effect: each folder in it counts as supplied from then on, so
  // the page can ask for its metadata or whereabouts.
  const listKnownWorlds = async () => {
    const folders = await recentFolders.listRecentFolders();
    for (const { path } of folders) supplyPath(path);
    return folders;
  };
  registry.handle(worldCalls.recentFoldersList, listKnownWorlds);
  registry.handle(worldCalls.recentFoldersAdd, (folder) =>
    recentFolders.addRecentFolder(suppliedPath(folder)),
  );
  // Removing needs only a filled path, whereas adding needs a supplied one.
  registry.handle(worldCalls.recentFoldersRemove, (folder) =>
    recentFolders.removeRecentFolder(folderPath(folder)),
  );
  registry.handle(worldCalls.recentFoldersMetadata, (folder) => computeFolderMetadata(suppliedPath(folder)));
  registry.handle(worldCalls.recentFoldersWhereabouts, async (folder) => {
    // The page may ask before it has read the list.
    await listKnownWorlds();
    // A folder that is neither in the list nor supplied earlier gets an answer instead of an
    // error, and no search is made for it.
    return wasSupplied(folder) ? findWorldAgain(folder) : "unknown";
  });

  registry.handle(worldCalls.recoverInterruptedSaves, async (expectedPath) => {
    // The page's path is only what it expects to be open. The root comes from the core through a
    // function, so the recovery can compare the two, and a mismatch comes back as the state
    // "wrong-world".
    const outcome = await recoverWorldForLoad(folderPath(expectedPath), {
      ...recovery,
      currentRoot: requireActiveWorldRoot,
      issueLease: issueWorldLease,
    });
    // Without a lease no load follows, so the outcome goes back as it is and nothing is tidied.
    if ("lease" in outcome && outcome.lease) {
      const { root } = outcome.lease;
      // Another program may have taken entry types away, as git does for a branch that is older than they are.
      forgetSchemaSelfHeal(root);
      tidySoon(root);
      // The flag is added only when the index already knows the world as large; its absence means
      // no more than "not known".
      if (isKnownAsLarge(root)) return { ...outcome, isLarge: true };
    }
    return outcome;
  });
  registry.handle(worldCalls.worldWrittenSince, (sinceMs) =>
    writtenSince(requireActiveWorldRoot(), Number(sinceMs)),
  );
  registry.handle(worldCalls.setInterruptedSavesAside, (expectedPath) =>
    setInterruptedSavesAside(folderPath(expectedPath), requireActiveWorldRoot),
  );
}

/** Once the world is on screen. */
function tidySoon(root: string): void {
  // A failure ends in a warning, since nobody waits for this promise and a rejection would go
  // unhandled.
  const tidy = () =>
    removeStagingLeftovers(root).catch((error: unknown) =>
      console.warn("[devadidov] what an interrupted save left could not be removed:", error),
    );
  // Ten seconds after the lease was issued. The root is the one from that moment, even if another
  // world is open by then, and unref lets the process end without waiting for the timer.
  setTimeout(() => void tidy(), 10_000).unref();
}

/**
 * Narrows a value from the page to a path that the core itself has handed out earlier. Anything
 * else, text or not, throws, and the caller's work never starts.
 */
function suppliedPath(value: unknown): string {
  if (!wasSupplied(value)) throw new Error("this folder was not chosen in Tavro");
  return value;
}

function folderPath(value: unknown): string {
  // An empty path would mean the folder that the application was started in.
  if (!isFilledText(value)) throw new Error("the path of a folder is missing");
  return value;
}
