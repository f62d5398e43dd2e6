/** The two ways into a downloaded pack: to ask it something, and to put it into a world. */
import { readFile } from "node:fs/promises";

import type { CachedPackRecord } from "../../../common/packs/downloads.ts";
import type { CachedPackRefusal } from "../../../common/packs/installed.ts";
import type { Schema } from "../../../common/schemas.ts";
import { loadArchiveBytes, type LoadedArchive, openArchive, type OpenedArchive } from "../format/archive.ts";
import type { PackSupport } from "../format/support-files.ts";
import { readPackSupport } from "../format/support-reading.ts";
import { cachedPackPath, readCachedPack, verifyCachedPack } from "./cached-packs.ts";

/** Its bytes are not hashed again, so nothing of it may enter a world. Never throws. */
export async function openCachedArchive(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<OpenedArchive | "not-here" | "unreadable"> {
  if (!(await readCachedPack(packUid, version, dataFolder))) return "not-here";
  const opened = await readFile(cachedPackPath(dataFolder, packUid, version))
    .then(openArchive)
    .catch(() => null);
  return opened?.ok ? opened : "unreadable";
}

/** Only to compare with. Null when that version is no longer on this computer, or cannot be read. */
export async function readCachedSupport(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<PackSupport | null> {
  const opened = await openCachedArchive(packUid, version, dataFolder);
  return typeof opened === "string" ? null : readPackSupport(opened.zip, opened.manifest).catch(() => null);
}

/** `worldSchemas` is asked only once the bytes are proved, since it may write the world's first entry types. */
export async function loadCachedArchive(
  root: string,
  { packUid, version, dataFolder }: { packUid: string; version: string; dataFolder: string },
  worldSchemas: () => Promise<readonly Schema[]>,
): Promise<{ kind: "loaded"; archive: LoadedArchive; record: CachedPackRecord } | CachedPackRefusal> {
  const verified = await verifyCachedPack(packUid, version, dataFolder);
  if (!verified) return { kind: "cache-invalid" };
  const archive = await loadArchiveBytes(verified.bytes, await worldSchemas(), root);
  return archive.ok
    ? { kind: "loaded", archive, record: verified.record }
    : { kind: "archive-invalid", message: archive.message };
}
