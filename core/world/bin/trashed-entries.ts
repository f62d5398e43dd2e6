/**
 * The entries in a world's Bin, one by one, whatever action removed them: for whoever looks for an entry that is gone. The
 * Bin's own screen shows actions (`world-bin-listing.ts`), and hides names that a person filters out; here are all.
 */
import type { ByteToken } from "../../../common/persistence.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";
import { legacyRows, newestFirst } from "./world-bin-listing.ts";

export interface TrashedEntry {
  type: string;
  id: string;
  name: string;
  /** Where it lay in the world. */
  relativePath: string;
  trashedAt: string;
  /** Null for what an older version removed without a record. */
  tombstoneUid: string | null;
  token: ByteToken;
}

/** Newest first. A damaged record is not listed. */
export async function listTrash(root: string, folderToType: FolderMap): Promise<TrashedEntry[]> {
  const { records } = await readAllTombstones(root);
  const recorded = records.flatMap(({ record, token }): TrashedEntry | [] => {
    if (record.family !== "entry" || record.state !== "trashed") return [];
    return {
      type: record.entry_type,
      id: record.entry_id,
      name: record.display_name,
      relativePath: record.original_path,
      trashedAt: record.history.at(-1)!.at,
      tombstoneUid: record.tombstone_uid,
      token,
    };
  });
  return [...recorded, ...(await listLegacyTrash(root, folderToType))].sort(newestFirst);
}

/** What older versions removed. A file in the folder of no entry type is no entry. */
export async function listLegacyTrash(root: string, folderToType: FolderMap): Promise<TrashedEntry[]> {
  return (await legacyRows(root, folderToType)).flatMap(({ item }) => {
    const { files, label: name, trashedAt, typeMissing, token } = item;
    const [file] = files;
    if (file?.role !== "entry" || typeMissing || trashedAt === "") return [];
    const { type, id, path: relativePath } = file;
    return { type, id, name, relativePath, trashedAt, tombstoneUid: null, token };
  });
}
