import { isFilledText } from "../../../common/unknown-values.ts";
import { registryRowsOf } from "../../singletons/pack-registry.ts";
import type { AuthorFolder } from "../files/author-files.ts";
import { readPackAuthorMarker } from "./author-marker.ts";
import { packFolder, packOwnsAuthorState, worldFolder } from "./pack-folder.ts";
import { readRegistryText } from "./registry-landing.ts";
import { ensurePackRegistryMigrated } from "./registry-migration.ts";

const PACK_IS_GONE = "This pack is no longer in the studio. Nothing was written.";

export interface AuthorScope extends AuthorFolder {
  /** Null when none was named and the world's root names none. */
  packId: string | null;
}

/**
 * The folder of a pack's author files. Without an id it is the pack that the world's root names, which keeps its files
 * there until they have been copied into its own folder.
 */
export async function authorBase(root: string, packId?: unknown): Promise<AuthorScope> {
  const named = isFilledText(packId) ? { ...(await listedPackFolder(root, packId)), packId } : null;
  const rootPack = (await readPackAuthorMarker(worldFolder(root)))?.pack_id ?? null;
  if (named && named.packId !== rootPack) return named;
  if (rootPack === null) return { ...worldFolder(root), packId: null };

  await ensurePackRegistryMigrated(root);
  const hasMoved = await packOwnsAuthorState(root, rootPack);
  return { ...(hasMoved ? packFolder(root, rootPack) : worldFolder(root)), packId: rootPack };
}

/**
 * The folder of a pack that is in the studio. For one that went to the Bin it is closed: a late answer of the AI would
 * make the folder anew, and the pack could not come back to its place.
 */
export async function listedPackFolder(root: string, packId: unknown): Promise<AuthorFolder> {
  const folder = packFolder(root, packId);
  const rows = await readRegistryText(root)
    .then(registryRowsOf)
    .catch(() => null);
  const isGone = rows !== null && !rows.some((row) => row.pack_id === packId);
  return isGone ? { ...folder, closed: PACK_IS_GONE } : folder;
}
