/*
 * The long steps of a migration, in portions: between two of them the page hears how far it is, and the person may stop
 * it. Nothing of the world changes before `publishStagedWrites`, and from there on it goes through to its end.
 */
import type { MigrationProgress } from "../../common/identity.ts";
import { inPortions } from "../base/in-portions.ts";
import { discardStaged, publishStagedWrites, stagePreparedWrites } from "../disk/landing.ts";
import type { LandingOutcome, PreparedWrite, StagedWrite } from "../disk/persistence-types.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";

export interface MigrationWatcher {
  stop: AbortSignal;
  onProgress(progress: MigrationProgress): void;
}

export const UNWATCHED: MigrationWatcher = {
  stop: new AbortController().signal,
  onProgress: () => undefined,
};

export const STOPPED = "You stopped this, and no file of your world was changed.";

const PORTION = 64;

/** Ends early once the person stops the work; the caller asks `stop` afterwards. */
export function* watchedPortions<Item>(
  { stop, onProgress }: MigrationWatcher,
  step: "copying" | "writing",
  items: readonly Item[],
): Generator<readonly Item[]> {
  for (let done = 0; done < items.length && !stop.aborted; done += PORTION) {
    onProgress({ step, done, total: items.length });
    yield items.slice(done, done + PORTION);
  }
}

/** Byte for byte, and only while the file still holds these very bytes. */
export function replacing(relativePath: string, before: Buffer, after: Buffer): PreparedWrite {
  return {
    relativePath,
    currentByteHash: sha256OfBytes(before),
    proposedBytes: "",
    proposedByteHash: sha256OfBytes(after),
    opaqueSource: after,
  };
}

export type WatchedLanding =
  | LandingOutcome
  | { outcome: "stage-failed"; relativePath: string; message: string }
  | { outcome: "stopped" };

/** All files together, or none. */
export async function landWatched(
  root: string,
  writes: PreparedWrite[],
  watcher: MigrationWatcher,
): Promise<WatchedLanding> {
  const staged: StagedWrite[] = [];
  for (const portion of watchedPortions(watcher, "writing", writes)) {
    const results = await inPortions(portion, (write) => stagePreparedWrites(root, [write]));
    let failure: WatchedLanding | null = null;
    for (const [index, result] of results.entries()) {
      if (result.ok) staged.push(...result.staged);
      else failure ??= { ...result.outcome, relativePath: portion[index]!.relativePath };
    }
    if (!failure) continue;
    await discardStaged(staged);
    return failure;
  }
  if (watcher.stop.aborted) {
    await discardStaged(staged);
    return { outcome: "stopped" };
  }
  watcher.onProgress({ step: "finishing" });
  return publishStagedWrites(root, writes, staged, { executor: "ordinary" });
}
