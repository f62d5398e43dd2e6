/**
 * Brings an earlier version of an entry back as an ordinary save. The version that it replaces is put into the history
 * first, so it can come back the same way.
 */
import type { GitCommitResult } from "../../common/git.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useGitStore } from "../store/git-store.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { readEntryRows } from "../store/read-entries.ts";
import { commitWorldPaths } from "../store/world-commits.ts";
import { applySavedRows, beginSave, type StoreAccess, type WorldMark } from "../store/world-saves.ts";
import { useWorldStore } from "../store/world-store.ts";

/** Of the commit that keeps what was not in the history yet. */
const KEPT_MESSAGE = "Kept before an earlier version came back";

export type BroughtBack =
  | {
      ok: true;
      kind: "restored";
      /** The commit that holds what the entry was until now. */
      replaced: string;
      /** Settles once the history holds what came back, or cannot. */
      committed: Promise<unknown>;
    }
  | { ok: true; kind: "unchanged" }
  | { ok: false; reason: string };

const store: StoreAccess = { get: useWorldStore.getState, set: useWorldStore.setState };

/** `intent` says what the person did, for the history. */
export async function bringBack(entry: LoadedEntry, commit: string, intent: string): Promise<BroughtBack> {
  const world = beginSave(store);
  const { relativePath } = entry;

  const kept = await keepVersion(relativePath, KEPT_MESSAGE, world);
  if (!kept.ok) return { ok: false, reason: `What it is now could not be kept first: ${kept.reason}` };
  const newest = kept.committed ? kept.commitHash : (await bridge().gitLogForFile(relativePath, 1))[0]?.hash;
  if (newest === undefined || !world.isStillOpen()) {
    return { ok: false, reason: "What it is now could not be kept first." };
  }

  const restored = await bridge().gitRestoreFileToCommit(relativePath, commit, entry.byteHash);
  if (!restored.ok) return { ok: false, reason: restored.reason };
  if (restored.kind === "unchanged") return { ok: true, kind: "unchanged" };
  const rows = world.isStillOpen() ? await readEntryRows([relativePath], store.get().entries) : [];
  if (rows.length > 0) applySavedRows(store, world, rows, intent);
  // Also where not every save is committed: what came back belongs to the history it came from.
  const committed = keepVersion(relativePath, intent, world).catch((error: unknown) =>
    console.warn("[devadidov] git commit after a restore failed:", error),
  );
  return { ok: true, kind: "restored", replaced: newest, committed };
}

/** Commits the file as it is on the disk, whether or not every save is committed. */
async function keepVersion(
  relativePath: string,
  message: string,
  world: WorldMark,
): Promise<GitCommitResult> {
  await commitsAreDone();
  if (!world.isStillOpen()) return { ok: false, committed: false, reason: "another world was opened" };
  const result = await bridge().gitCommitPaths([relativePath], message);
  void useGitStore.getState().refresh();
  return result;
}

/** Saves are committed one after the other, in the background. */
export function commitsAreDone(): Promise<void> {
  return commitWorldPaths([], "", { isStillOpen: () => true });
}
