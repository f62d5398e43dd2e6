import type { EntryMove } from "../../common/renames/entry-move.ts";
import { entryExists, type FolderMap } from "../formats/entry-file-format.ts";
import { isBinPath, type SyncAction, takesAccountFile } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { identityOf, readSyncable, resolveInside } from "./world-listing.ts";

/**
 * Entries that arrive in another file than they are in here so far. Either file may be another entry's here or there. To be
 * asked before anything is brought in.
 */
export async function arrivingMoves(run: SyncRun): Promise<EntryMove[]> {
  const { root, local, plan, arrived } = run;
  const leaving = plan.actions.filter(
    ({ kind, path }) => kind !== "push" && local.has(path) && !isBinPath(path),
  );
  const places = new Map<string, string>();
  for (const [path, { content }] of leaving.length > 0 ? arrived : []) {
    const uid = isBinPath(path) ? null : identityOf(path, content);
    if (uid !== null) places.set(uid, path);
  }
  const moves: EntryMove[] = [];
  for (const action of places.size > 0 ? leaving : []) {
    const fromPath = action.path;
    const objectUid = identityOf(fromPath, await readSyncable(resolveInside(root, fromPath))) ?? "";
    const toPath = places.get(objectUid);
    if (toPath !== undefined && hasLeft(run, action, objectUid)) moves.push({ objectUid, fromPath, toPath });
  }
  return moves;
}

/**
 * What was renamed elsewhere and written in here has changed on both sides, as if it still had its old name. Else it would be
 * there twice afterwards, with one identity.
 */
export function takeMovedConflicts({ plan }: SyncRun, moves: readonly EntryMove[]): void {
  const left = new Set(moves.map(({ fromPath }) => fromPath));
  for (const action of plan.actions)
    if (action.kind === "conflict" && left.has(action.path)) action.hasRemote = true;
}

/** The campaigns must know before the world is read again, whatever fails from here on. */
export function tellOfMoves({ onProgress }: SyncRun, moved: readonly EntryMove[]): void {
  if (moved.length > 0) onProgress({ step: "saving", moved });
}

/** The types of the entries that have this id. */
export async function typesWithEntry(root: string, id: string, typeToFolder: FolderMap): Promise<string[]> {
  const types: string[] = [];
  for (const type of Object.keys(typeToFolder)) {
    if (await entryExists(root, type, id, typeToFolder)) types.push(type);
  }
  return types;
}

/** Whether the account no longer has the entry of this identity in this file. */
function hasLeft({ arrived }: SyncRun, action: SyncAction, uid: string): boolean {
  if (!takesAccountFile(action)) return true;
  const file = arrived.get(action.path);
  return file !== undefined && identityOf(action.path, file.content) !== uid;
}
