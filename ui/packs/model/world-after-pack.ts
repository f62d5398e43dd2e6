import { markWorld } from "../../services/newest-question.ts";
import { commitWorldPaths } from "../../store/world-commits.ts";
import { refreshWorldData } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Any change that a pack makes to the world. */
export const PACK_CHANGE = {
  name: "The change of a content pack",
  remedy: "It lands whole or not at all: look at the pack, and repeat the step if need be.",
};

/**
 * Gives what a pack changed its version, for the person's first edit to go back to, and reads again all that a pack can
 * bring or take away. The entries come first, and with them their types.
 */
export async function reloadWorldAfterPack(staged: readonly string[], change: string): Promise<void> {
  void commitWorldPaths(staged, change, { isStillOpen: markWorld() });
  await useWorldStore.getState().reload();
  await refreshWorldData();
}
