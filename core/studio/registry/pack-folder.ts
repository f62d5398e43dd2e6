/** Where a pack's marker, manifest and drafts lie. */
import { lstat } from "node:fs/promises";
import { join } from "node:path";

import type { PackManifest } from "../../../common/packs/manifest.ts";
import { manifestToWrite } from "../../../common/packs/manifest.ts";
import { shown } from "../../../common/unknown-values.ts";
import { isSomethingAt } from "../../base/file-presence.ts";
import { keepUnreadableAside } from "../../base/state-files.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";
import {
  MANIFEST_CONFIG_DIRNAME,
  MANIFEST_FILE_NAME,
  readPackManifest,
  writePackManifest,
} from "../../packs/format/manifest-file.ts";
import { isPackId } from "../../singletons/pack-registry.ts";
import { PACKS_FOLDER } from "../../world/bin/authoring-removal.ts";
import { type AuthorFolder, pathBelow, prepareAuthorFile } from "../files/author-files.ts";

/** Once it is there, the pack of an older world lives in its own folder, and the files at the root are no longer read. */
export const ROOT_AUTHOR_STATE_ADOPTED_FILE = ".root-author-state-adopted";
const MANIFEST_FILE = `${MANIFEST_CONFIG_DIRNAME}/${MANIFEST_FILE_NAME}`;

export const worldFolder = (root: string): AuthorFolder => ({ root, folder: "" });

export function packFolder(root: string, packId: unknown): AuthorFolder {
  if (!isPackId(packId)) throw new Error(`"${shown(packId)}" is not a pack's file name`);
  return { root, folder: `${PACKS_FOLDER}/${packId}` };
}

export async function isFileIn(base: AuthorFolder, file: string): Promise<boolean> {
  return (await lstat(join(base.root, pathBelow(base, file))).catch(() => null))?.isFile() ?? false;
}

export function packOwnsAuthorState(root: string, packId: string): Promise<boolean> {
  return isFileIn(packFolder(root, packId), ROOT_AUTHOR_STATE_ADOPTED_FILE);
}

/** Null too where a link leads out of the world. */
export async function readManifestIn(base: AuthorFolder): Promise<PackManifest | null> {
  if (confinedFullPath(base.root, pathBelow(base, MANIFEST_FILE)) === null) return null;
  return readPackManifest(join(base.root, base.folder));
}

/** A manifest that is there but cannot be used is kept aside first. */
export async function writeManifestIn(base: AuthorFolder, draft: unknown): Promise<PackManifest> {
  const manifest = manifestToWrite(draft);
  const file = await prepareAuthorFile(base, MANIFEST_FILE);
  if ((await isSomethingAt(file)) && !(await readManifestIn(base))) await keepUnreadableAside(file);
  return writePackManifest(join(base.root, base.folder), manifest);
}
