/** The two files of a studio pack that go to the store. The page names a pack, never a path. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import type { PackManifest } from "../../common/packs/manifest.ts";
import { readEntryFileBytes } from "../disk/world-file-access.ts";
import { PICTURES_PREFIX } from "../packs/format/archive.ts";
import { readPackManifest } from "../packs/format/manifest-file.ts";
import { preparedArchivePath } from "../studio/prepared-archive.ts";
import { requireActiveWorldRoot } from "../world/world-lease.ts";

/** Each answers null when the file cannot be read, for whatever reason. */
export interface PackFiles {
  preparedArchive(packId: string): Promise<Buffer | null>;
  cover(packId: string): Promise<Buffer | null>;
}

export function packFilesOf(dataFolder: string): PackFiles {
  return {
    preparedArchive: (packId) => readFile(preparedArchivePath(dataFolder, packId)).catch(() => null),
    cover: (packId) => readCover(packId).catch(() => null),
  };
}

async function readCover(packId: string): Promise<Buffer | null> {
  const root = requireActiveWorldRoot();
  const path = (await manifestOf(root, packId))?.cover_image;
  if (!path?.startsWith(PICTURES_PREFIX) || path.includes("\\") || path.split("/").includes(".."))
    return null;
  return readEntryFileBytes(root, path);
}

/** A pack has a folder of its own, except the first of an older world, which is kept at the root. */
async function manifestOf(root: string, packId: string): Promise<PackManifest | null> {
  const own = await readPackManifest(join(root, "_packs", packId));
  if (own) return own;
  const atRoot = await readPackManifest(root);
  return atRoot?.pack_id === packId ? atRoot : null;
}
