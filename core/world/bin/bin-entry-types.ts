/** An entry type in the Bin still says which folder its entries lie in, so that they can come back together with it. */
import { join } from "node:path";

import { readPlainText } from "../../base/plain-files.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import type { TombstoneRecord } from "../../formats/tombstone-record.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";

/** The folder that an entry type's file names, when one folder below the world can have that name. */
export function schemaFolderIn(text: string): string | null {
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch {
    return null;
  }
  const folder = isMapping(document) ? document["folder"] : null;
  // Older worlds have folders such as `storyArcs`, and a type must not lose its entries over a capital letter.
  return typeof folder === "string" && /^[^./\\\0][^/\\\0]*$/.test(folder) ? folder : null;
}

/** Null for every other record, and for a kept copy that cannot be read: its own restore judges that. */
export async function folderBroughtBack(root: string, record: TombstoneRecord): Promise<string | null> {
  if (record.family !== "one-file" || record.object_kind !== "schema" || record.payload_path === null) {
    return null;
  }
  const text = await readPlainText(join(root, record.payload_path)).catch(() => null);
  return text === null ? null : schemaFolderIn(text);
}

/** Every entry type that can still come back. */
export async function entryTypesInBin(root: string): Promise<Pick<Schema, "id" | "folder">[]> {
  const { records } = await readAllTombstones(root);
  const types = records.map(async ({ record }) => {
    const folder = record.state === "trashed" ? await folderBroughtBack(root, record) : null;
    return folder !== null && record.family === "one-file" ? [{ id: record.address.id, folder }] : [];
  });
  return (await Promise.all(types)).flat();
}
