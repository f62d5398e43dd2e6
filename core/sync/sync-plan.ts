/**
 * The three-way comparison of this computer, the account's copy and what both held after the last sync (the base). Every
 * device that shares a copy must plan by these same rules.
 */
import { isSafetyCopy } from "../../common/safety-copies.ts";
import { TRASH_DIR } from "../disk/real-place.ts";

/** The SHA-256 of each file's bytes, by its world-relative path. */
export type FileHashes = ReadonlyMap<string, string>;

export type SyncAction =
  | { kind: "push" | "push-delete" | "pull" | "pull-delete"; path: string }
  | { kind: "conflict"; path: string; hasLocal: boolean; hasRemote: boolean };

export interface SyncPlan {
  /** In the order of their paths. */
  actions: SyncAction[];
  /** How many files both sides hold alike. */
  same: number;
}

const NEVER_SYNCED = /(?:^|\/)(?:\.\.|\.git|\.DS_Store|__MACOSX|Thumbs\.db|node_modules)(?:\/|$)/;

export function isBinPath(path: string): boolean {
  return path === TRASH_DIR || path.startsWith(`${TRASH_DIR}/`);
}

export function isSyncablePath(path: string): boolean {
  if (path === "" || path.startsWith("/") || path.includes("\\") || NEVER_SYNCED.test(path)) return false;
  if (isSafetyCopy(path)) return false;
  // The dot folders at a world's top are this device's own; the Bin is the world's.
  return !path.startsWith(".") || isBinPath(path);
}

export function planSync(local: FileHashes, remote: FileHashes, base: FileHashes): SyncPlan {
  const actions: SyncAction[] = [];
  let same = 0;
  // What only the base holds is gone on both sides.
  const onlyRemote = [...remote.keys()].filter((path) => !local.has(path));
  for (const path of [...local.keys(), ...onlyRemote]) {
    if (!isSyncablePath(path)) continue;
    const [here, there] = [local.get(path), remote.get(path)];
    const [hasLocal, hasRemote] = [here !== undefined, there !== undefined];
    if (here === there) same++;
    else if (there === base.get(path)) actions.push({ kind: hasLocal ? "push" : "push-delete", path });
    else if (here === base.get(path)) actions.push({ kind: hasRemote ? "pull" : "pull-delete", path });
    else actions.push({ kind: "conflict", path, hasLocal, hasRemote });
  }
  return { actions: actions.sort((one, other) => (one.path < other.path ? -1 : 1)), same };
}

/** The account wins a conflict wherever it has the file. */
export function takesAccountFile(action: SyncAction): boolean {
  return action.kind === "pull" || (action.kind === "conflict" && action.hasRemote);
}

/** What to remember once every action of the plan is carried out. */
export function baseAfterSync(local: FileHashes, remote: FileHashes, plan: SyncPlan): Map<string, string> {
  const base = new Map<string, string>();
  for (const [path, hash] of local)
    if (remote.get(path) === hash && isSyncablePath(path)) base.set(path, hash);
  for (const action of plan.actions) {
    const winner = action.kind === "push" ? local : takesAccountFile(action) ? remote : undefined;
    const hash = winner?.get(action.path);
    if (hash !== undefined) base.set(action.path, hash);
  }
  return base;
}

/** An empty copy was deleted as a whole. Against the old base it would read as the removal of every file. */
export function baseForPlanning(remote: FileHashes, base: FileHashes): FileHashes {
  return remote.size === 0 ? new Map() : base;
}
