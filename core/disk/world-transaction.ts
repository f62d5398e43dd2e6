/*
 * The one write lock of a world. Every writer of world content runs inside it from its first read to its last
 * proof, so two writers of one world never interleave; writers of different worlds do not wait for each other. In a world
 * with a revision history, writers in other processes wait as well.
 *
 * It is the outermost lock and not re-entrant: code that already runs inside a world's transaction and asks for
 * another waits for itself forever. Such code calls the operations whose names end in `Locked`.
 */
import { resolve } from "node:path";

import { canReach } from "../base/file-presence.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { whileOthersWait } from "./shared-world-lock.ts";

const transactions = createKeyedQueue();

const deletedRoots = new Set<string>();

/** A save waited behind the deletion of its world. Writing now would bring back folders of a deleted world. */
export class WorldDeletedError extends Error {
  override name = "WorldDeletedError";

  constructor(root: string) {
    super(`this world was deleted (${root}); nothing was written`);
  }
}

/** Runs `work` once every earlier transaction of the same world has settled, whether or not it succeeded. */
export function withWorldTransaction<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  const world = resolve(root);
  return transactions.run(world, async () => {
    await refuseDeletedWorld(world);
    return whileOthersWait(world, work);
  });
}

/** For a quit, which would cut short whatever is being written. Null when nothing is. */
export function worldWritesUnderWay(): Promise<void> | null {
  return transactions.allSettled();
}

/** To be called inside the world's transaction, once its folder is proven gone. */
export function markWorldRootDeleted(root: string): void {
  deletedRoots.add(resolve(root));
}

export function clearWorldRootDeleted(root: string): void {
  deletedRoots.delete(resolve(root));
}

async function refuseDeletedWorld(world: string): Promise<void> {
  if (!deletedRoots.has(world)) return;
  if (!(await canReach(world))) throw new WorldDeletedError(world);
  // A new world stands there now, or the folder was brought back.
  deletedRoots.delete(world);
}
