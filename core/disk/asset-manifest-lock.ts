import { resolve } from "node:path";

/** For each resolved world root, the end of its last piece of work; it never rejects. */
const lastWork = new Map<string, Promise<void>>();

/**
 * Runs `work` once all earlier work on the same world's asset manifest has settled. Taken only inside the world's
 * transaction, never the other way round.
 */
export function withAssetManifestLock<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  const world = resolve(root);
  const result = (lastWork.get(world) ?? Promise.resolve()).then(work);
  lastWork.set(
    world,
    result.then(
      () => {},
      () => {},
    ),
  );
  return result;
}
