import { ensureSchemasMigrated } from "../schemas/schema-migration.ts";
import { listSchemasFromDisk } from "../schemas/schema-store.ts";

export interface SchemaFolderMaps {
  folderToType: Record<string, string>;
  typeToFolder: Record<string, string>;
}

/**
 * Which sub-folder of this world holds which type of entry. Built anew for every request, so types that a person made
 * or changed a moment ago count like the built-in ones.
 */
export async function buildSchemaFolderMaps(worldRoot: string): Promise<SchemaFolderMaps> {
  // A fresh world gets its default types first; otherwise all its entries would seem to have none.
  await ensureSchemasMigrated(worldRoot);
  const schemas = await listSchemasFromDisk(worldRoot);
  return {
    folderToType: Object.fromEntries(schemas.map(({ folder, id }) => [folder, id])),
    typeToFolder: Object.fromEntries(schemas.map(({ folder, id }) => [id, folder])),
  };
}
