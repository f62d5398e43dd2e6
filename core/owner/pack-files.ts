/** The two files of a studio pack that go to the store. The page names a pack, never a path. */
import { readFile } from "node:fs/promises";

import { readEntryFileBytes } from "../disk/world-file-access.ts";
import { PICTURES_PREFIX } from "../packs/format/archive.ts";
import { preparedArchivePath } from "../studio/prepared-archive.ts";
import { authorBase } from "../studio/registry/author-base.ts";
import { readManifestIn } from "../studio/registry/pack-folder.ts";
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
  const path = (await readManifestIn(await authorBase(root, packId)))?.cover_image;
  if (!path?.startsWith(PICTURES_PREFIX) || path.includes("\\") || path.split("/").includes(".."))
    return null;
  return readEntryFileBytes(root, path);
}
