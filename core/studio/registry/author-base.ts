import { isFilledText } from "../../../common/unknown-values.ts";
import type { AuthorFolder } from "../files/author-files.ts";
import { readPackAuthorMarker } from "./author-marker.ts";
import { packFolder, packOwnsAuthorState, worldFolder } from "./pack-folder.ts";
import { ensurePackRegistryMigrated } from "./registry-migration.ts";

export interface AuthorScope extends AuthorFolder {
  /** Null when none was named and the world's root names none. */
  packId: string | null;
}

/**
 * The folder of a pack's author files. Without an id it is the pack that the world's root names, which keeps its files
 * there until they have been copied into its own folder.
 */
export async function authorBase(root: string, packId?: unknown): Promise<AuthorScope> {
  const named = isFilledText(packId) ? { ...packFolder(root, packId), packId } : null;
  const rootPack = (await readPackAuthorMarker(worldFolder(root)))?.pack_id ?? null;
  if (named && named.packId !== rootPack) return named;
  if (rootPack === null) return { ...worldFolder(root), packId: null };

  await ensurePackRegistryMigrated(root);
  const hasMoved = await packOwnsAuthorState(root, rootPack);
  return { ...(hasMoved ? packFolder(root, rootPack) : worldFolder(root)), packId: rootPack };
}
