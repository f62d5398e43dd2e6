import type { EntryMove } from "../../common/renames/entry-move.ts";
import { entryExists, type FolderMap } from "../formats/entry-file-format.ts";
import { isBinPath, type SyncAction, takesAccountFile } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { identityOf, readSyncable, resolveInside } from "./world-listing.ts";

/**
 * Entries that arrive in a file that is new here, and are in another one here so far. That one may have been changed
 * meanwhile, or be another entry's by now. To be asked before anything is brought in.
 */
export async function arrivingMoves(run: SyncRun): Promise<EntryMove[]> {
  const { root, local, plan, arrived } = run;
  const newcomers = new Map<string, string>();
  for (const [path, { content }] of arrived) {
    const uid = local.has(path) || isBinPath(path) ? null : identityOf(path, content);
    if (uid !== null) newcomers.set(uid, path);
  }
  const moves: EntryMove[] = [];
  for (const action of newcomers.size > 0 ? plan.actions : []) {
    const { kind, path } = action;
    if (!local.has(path) || kind === "push" || isBinPath(path)) continue;
    const objectUid = identityOf(path, await readSyncable(resolveInside(root, path))) ?? "";
    const toPath = newcomers.get(objectUid);
    if (toPath !== undefined && hasLeft(run, action, objectUid))
      moves.push({ objectUid, fromPath: path, toPath });
  }
  return moves;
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
