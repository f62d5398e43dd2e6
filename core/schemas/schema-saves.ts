/** Saving an entry type, and giving it its built-in shape back. */
import type { ByteToken } from "../../common/persistence.ts";
import type { Schema } from "../../common/schemas.ts";
import { activeTemplateBundle } from "../formats/entry-types/schema-store.ts";
import { saveOneFileObject } from "../saving/one-file-intent.ts";

/** Throws on any refusal. Without `expected` the save does not notice that the file changed since it was read. */
export async function saveSchemaToDisk(root: string, schema: Schema, expected?: ByteToken): Promise<void> {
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
