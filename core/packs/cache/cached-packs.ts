/**
 * The pack versions on this computer: `marketplace/packs/<uid>/<version>/` in the data folder, and a registry of those
 * that were verified. A row of the registry alone is never trusted. A listing also wants the file with its size, and
 * bytes that are about to enter a world are hashed again, whole.
 */
import { mkdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";

import type { CachedPackRecord } from "../../../common/packs/downloads.ts";
import { isValidPackUid, isValidPackVersion, PACK_EXTENSION } from "../../../common/packs/vocabulary.ts";
import { isMapping, isText, trimmedText } from "../../../common/unknown-values.ts";
import { withStateFile } from "../../base/state-files.ts";
import { isContentToken } from "../../disk/byte-token.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { openArchive } from "../format/archive.ts";

const REGISTRY_FILE = "cache-registry.json";
const LONGEST_TITLE = 200;

export function packCacheRoot(dataFolder: string): string {
  return join(dataFolder, "marketplace", "packs");
}

export function cachedPackFileName(packUid: string, version: string): string {
  return `${packUid}-${version}.${PACK_EXTENSION}`;
}

export function cachedPackDir(dataFolder: string, packUid: string, version: string): string {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) {
    throw new Error("this pack’s identity cannot be read");
  }
  return join(packCacheRoot(dataFolder), packUid, version);
}

export function cachedPackPath(dataFolder: string, packUid: string, version: string): string {
  return join(cachedPackDir(dataFolder, packUid, version), cachedPackFileName(packUid, version));
}

/** The verified archive, a download that has not ended, and the note that says of which archive that is the beginning. */
export function cachedPackFiles(dataFolder: string, packUid: string, version: string) {
  const archive = cachedPackPath(dataFolder, packUid, version);
  return { archive, partial: `${archive}.part`, sidecar: `${archive}.part.json` };
}

export async function listCachedPacks(dataFolder: string): Promise<CachedPackRecord[]> {
  const rows = await readRegistry(dataFolder);
  const isThere = await Promise.all(rows.map((row) => hasItsSize(row, dataFolder)));
  return rows.filter((_row, index) => isThere[index]);
}

export async function readCachedPack(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<CachedPackRecord | null> {
  const row = (await readRegistry(dataFolder)).find(isVersion(packUid, version));
  return row && (await hasItsSize(row, dataFolder)) ? row : null;
}

/** The very bytes that were hashed, so that nothing can change between the proof and the use. */
export async function verifyCachedPack(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<{ record: CachedPackRecord; bytes: Buffer } | null> {
  const record = await readCachedPack(packUid, version, dataFolder);
  const bytes = record && (await readFile(cachedPackPath(dataFolder, packUid, version)).catch(() => null));
  return bytes && sha256OfBytes(bytes) === record.sha256 ? { record, bytes } : null;
}

/** For an archive that was verified and lies in its place. */
export async function registerCachedPack(
  dataFolder: string,
  { packUid, version, sha256, byteSize }: Omit<CachedPackRecord, "verifiedAt" | "fileName" | "title">,
): Promise<CachedPackRecord> {
  const fileName = cachedPackFileName(packUid, version);
  const title = await titleOf(cachedPackPath(dataFolder, packUid, version));
  const verifiedAt = new Date().toISOString();
  const record = { packUid, version, sha256, byteSize, verifiedAt, fileName, ...(title && { title }) };
  await changeRegistry(dataFolder, (rows) => [
    ...rows.filter((row) => !isVersion(packUid, version)(row)),
    record,
  ]);
  return record;
}

/** Empty for an archive that does not say. Whether it is a sound pack is asked when it is to enter a world. */
async function titleOf(archive: string): Promise<string> {
  const opened = await readFile(archive)
    .then(openArchive)
    .catch(() => null);
  return opened?.ok ? trimmedText(opened.manifest["pack_title"]).slice(0, LONGEST_TITLE) : "";
}

/** Touches no world: what was installed from this copy stays installed. */
export async function removeCachedPack(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<"removed" | "not-cached"> {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) return "not-cached";
  for (const file of Object.values(cachedPackFiles(dataFolder, packUid, version))) {
    await rm(file, { force: true }).catch(() => undefined);
  }
  const isRemoved = isVersion(packUid, version);
  const hadRow = await changeRegistry(dataFolder, (rows) =>
    rows.some(isRemoved) ? rows.filter((row) => !isRemoved(row)) : null,
  );
  return hadRow ? "removed" : "not-cached";
}

function isVersion(packUid: string, version: string): (row: CachedPackRecord) => boolean {
  return (row) => row.packUid === packUid && row.version === version;
}

async function hasItsSize({ packUid, version, byteSize }: CachedPackRecord, dataFolder: string) {
  const file = await stat(cachedPackPath(dataFolder, packUid, version)).catch(() => null);
  return file?.size === byteSize;
}

async function readRegistry(dataFolder: string): Promise<CachedPackRecord[]> {
  try {
    const registry: unknown = JSON.parse(
      await readFile(join(packCacheRoot(dataFolder), REGISTRY_FILE), "utf8"),
    );
    const rows = isMapping(registry) ? registry["packs"] : null;
    return Array.isArray(rows) ? rows.filter(isRecord) : [];
  } catch {
    // Nobody's work is in it: whatever it listed can be downloaded again.
    return [];
  }
}

function isRecord(row: unknown): row is CachedPackRecord {
  if (!isMapping(row)) return false;
  const { packUid, version, sha256, byteSize, verifiedAt, fileName } = row;
  const isProvable = isContentToken(sha256) && typeof byteSize === "number" && byteSize > 0;
  return (
    isValidPackUid(packUid) &&
    isValidPackVersion(version) &&
    isProvable &&
    [verifiedAt, fileName].every(isText)
  );
}

/** One change at a time, so that none loses another's row. Answers whether `change` had anything to write. */
function changeRegistry(
  dataFolder: string,
  change: (rows: CachedPackRecord[]) => CachedPackRecord[] | null,
): Promise<boolean> {
  const path = join(packCacheRoot(dataFolder), REGISTRY_FILE);
  return withStateFile(path, async (file) => {
    const packs = change(await readRegistry(dataFolder));
    if (packs === null) return false;
    await mkdir(packCacheRoot(dataFolder), { recursive: true });
    await file.write(JSON.stringify({ packs }, null, 2), { temporary: `${path}.tmp` });
    return true;
  });
}
