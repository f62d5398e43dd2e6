/** Removing worlds from the list, deleting them and showing them. The page names a folder; the core judges it. */
import { worldCalls } from "../../common/bridge/world.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { type WorldDeletionServices, worldDeletionContext } from "./world-helpers.ts";
import { wasSupplied } from "../base/supplied-paths.ts";
import type { RecentFolders } from "../world/recent-folders.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import {
  deleteWorld,
  previewWorldDeletion,
  removeWorldFromList,
  revealInsideWorld,
  revealWorld,
  type WorldRemovalContext,
} from "../world/removal/world-removal.ts";
import { textItems, textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * The plain listing function is left out because it is derived below from the full list, which
 * removal needs as well.
 */
export interface WorldRemovalChannelServices extends Omit<WorldDeletionServices, "listRecentFolders"> {
  recentFolders: RecentFolders;
  showInFolder: (path: string) => unknown;
}

export function registerWorldRemovalChannels(
  registry: BridgeRegistry,
  { recentFolders: worldList, showInFolder: reveal, ...services }: WorldRemovalChannelServices,
): void {
  // Object.assign adds to the context itself and so keeps its currentWorld getter alive. Spreading
  // the context into a new object would read the getter once and fix the answer, and a world
  // opened while a deletion waits could then be closed by mistake.
  const removalContext = (): WorldRemovalContext =>
    Object.assign(
      worldDeletionContext({ ...services, listRecentFolders: () => worldList.listRecentFolders() }),
      { worldList },
    );
  // Here the open world is a plain value, read when the request comes in.
  const shownContext = () => ({ currentWorld: activeWorldRoot(), worldList, reveal });

  // The folder goes on unchecked by this layer, unlike in the two deletion calls.
  registry.handle(worldCalls.worldsRemoveFromList, (folder) => removeWorldFromList(folder, shownContext()));
  registry.handle(worldCalls.worldsDeletionPolicy, (folder) =>
    previewWorldDeletion(suppliedOrNull(folder), removalContext()),
  );
  registry.handle(worldCalls.worldsDelete, async (folder, described) => {
    // Whatever is not a mapping counts as no options: "yes" gives no token and no permanent
    // deletion.
    const options = isMapping(described) ? described : {};
    const token = textOrUndefined(options["token"]);
    // Only the boolean true asks for permanent deletion; the text "true" or the number 1 does not.
    // The token key is left out entirely when the page sent no text for it.
    const result = await deleteWorld(suppliedOrNull(folder), removalContext(), {
      acknowledged: textItems(options["acknowledged"]),
      permanent: options["permanent"] === true,
      ...(token !== undefined && { token }),
    });
    console.log(`[devadidov] delete world ${String(folder)}: ${result.status}`);
    return result;
  });
  registry.handle(worldCalls.worldsRevealInside, (target) => revealInsideWorld(target, shownContext()));
  registry.handle(worldCalls.worldsReveal, (folder) => revealWorld(folder, shownContext()));
}

/**
 * Gives null instead of throwing, so the removal code can answer the page with a status of its
 * own.
 */
const suppliedOrNull = (folder: unknown) => (wasSupplied(folder) ? folder : null);
