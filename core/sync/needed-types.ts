import type { FolderMap } from "../formats/entry-file-format.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import type { SyncRun } from "./sync-steps.ts";

/**
 * An entry without its type is in no library. So a type that was removed elsewhere does not leave while an entry of it stays
 * here, as one that was edited meanwhile does: it goes back to the other devices.
 */
export function keepNeededTypes({ plan, local, arrived }: SyncRun, typeToFolder: FolderMap): void {
  const leaving = new Set(plan.actions.flatMap(({ kind, path }) => (kind === "pull-delete" ? path : [])));
  const foldersOfTypes = new Map<string, string>();
  for (const path of leaving) {
    const address = oneFileAddressOfPath(path);
    const folder = address?.kind === "schema" && typeToFolder[address.id];
    if (folder) foldersOfTypes.set(folder, path);
  }
  if (foldersOfTypes.size === 0) return;
  const needed = new Set<string>();
  for (const path of [...local.keys(), ...arrived.keys()]) {
    const [, folder = ""] = /^([^/]+)\/[^/.][^/]*\.md$/i.exec(path) ?? [];
    const type = leaving.has(path) ? undefined : foldersOfTypes.get(folder);
    if (type !== undefined) needed.add(type);
  }
  plan.actions = plan.actions.map((action) =>
    needed.has(action.path) ? { kind: "push", path: action.path } : action,
  );
}
