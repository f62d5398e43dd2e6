/** Saving an entry type, and giving it its built-in shape back. */
import { freeEntryFolder } from "../../common/new-ids.ts";
import { ABSENT, type ByteToken } from "../../common/persistence.ts";
import type { Schema } from "../../common/schemas.ts";
import { saveOneFileObject } from "../entries/one-file-saves.ts";
import { activeTemplateBundle, listSchemaFolders } from "../formats/entry-types/schema-store.ts";

/** Throws on any refusal. Without `expected` the save does not notice that the file changed since it was read. */
export async function saveSchemaToDisk(root: string, schema: Schema, expected?: ByteToken): Promise<void> {
  if (expected === ABSENT) {
    const folders = (await listSchemaFolders(root)).flatMap(({ id, folder }) =>
      id === schema.id ? [] : folder,
    );
    if (freeEntryFolder(schema.folder, folders) !== schema.folder) {
      throw new Error(
        `Another entry type keeps its entries in the folder ${schema.folder}, and two types cannot share one. Nothing was written.`,
      );
    }
  }
  await saveOneFileObject(root, {
    intent: `Save schema ${schema.id}`,
    subsystem: "schemas:save",
    writer: "schema",
    address: { kind: "schema", id: schema.id },
    data: schema,
    expected,
  });
}

/** False when the type has no built-in version; nothing is written then. */
export async function resetSchemaToBundled(root: string, id: string, expected?: ByteToken): Promise<boolean> {
  if (!(await activeTemplateBundle(root, id))) return false;
  await saveOneFileObject(root, {
    intent: `Reset schema ${id} to its bundled definition`,
    subsystem: "schemas:resetToBundled",
    writer: "schema-reset-to-bundled",
    address: { kind: "schema", id },
    data: null,
    expected,
  });
  return true;
}
