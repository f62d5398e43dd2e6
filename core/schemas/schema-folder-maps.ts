import { ensureSchemasMigrated } from "./schema-migration.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";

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
  return folderMapsOf(await listSchemaFolders(worldRoot));
}

/** Of two types that name one folder, the later has it. */
export function folderMapsOf(schemas: readonly { id: string; folder: string }[]): SchemaFolderMaps {
  return {
    folderToType: Object.fromEntries(schemas.map(({ folder, id }) => [folder, id])),
    typeToFolder: Object.fromEntries(schemas.map(({ folder, id }) => [id, folder])),
  };
}
