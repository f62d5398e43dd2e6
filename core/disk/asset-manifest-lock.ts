import { resolve } from "node:path";
import { createKeyedQueue } from "../../common/keyed-queue.ts";

const manifestWork = createKeyedQueue();

/**
 * Runs `work` once all earlier work on the same world's asset manifest has settled. Taken only inside the world's
 * transaction, never the other way round.
 */
export function withAssetManifestLock<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  return manifestWork.run(resolve(root), work);
}
