import { isWorldFolderThere } from "../disk/world-file-access.ts";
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
  const schemas = await listSchemaFolders(worldRoot);
  if (schemas.length === 0) await requireFolder(worldRoot);
  return folderMapsOf(schemas);
}

/** Of two types that name one folder, the later has it. */
export function folderMapsOf(schemas: readonly { id: string; folder: string }[]): SchemaFolderMaps {
  return {
    folderToType: Object.fromEntries(schemas.map(({ folder, id }) => [folder, id])),
    typeToFolder: Object.fromEntries(schemas.map(({ folder, id }) => [id, folder])),
  };
}

/** A world on a drive that was pulled out is not an empty world. */
async function requireFolder(worldRoot: string): Promise<void> {
  if (await isWorldFolderThere(worldRoot)) return;
  throw new Error(`The folder of this world is not there: ${worldRoot}. Bring it back, then try again.`);
}
