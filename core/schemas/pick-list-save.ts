import type { EnumList } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { saveOneFileObject } from "../entries/one-file-saves.ts";
import { assertEnumListWritable, listEnumLists } from "../formats/pick-list-format.ts";

/**
 * Saves one pick list and answers all of the world's, read again. `expected` is the token of the file the editor
 * loaded, `absent` for a new list; without it the save overwrites whatever is there.
 */
export async function upsertEnumList(
  root: string,
  list: EnumList,
  expected?: ByteToken,
): Promise<EnumList[]> {
  assertEnumListWritable(list);
  await saveOneFileObject(root, {
    intent: `Save pick list ${list.id}`,
    subsystem: "enum-lists:save",
    writer: "enum_list",
    address: { kind: "enum_list", id: list.id },
    data: list,
    expected,
  });
  return listEnumLists(root);
}
