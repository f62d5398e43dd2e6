/** The three sides of an update: the pack's record, what the world holds now, and the other version. Read without a lock. */
import {
  type InstalledPackEntry,
  type InstalledPackRecord,
  knownEntriesOf,
  type NamedPackEntry,
  trackedEntriesOf,
} from "../../../common/packs/installed.ts";
import type { PackUpdatePlanRefusal } from "../../../common/packs/update.ts";
import { isValidPackUid, isValidPackVersion, semverCompare } from "../../../common/packs/vocabulary.ts";
import { ABSENT } from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping, isText, shown } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { hashFileContent, sha256OfBytes } from "../../disk/file-content-hash.ts";
import { loadAssetManifest } from "../../formats/asset-manifest.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { canonicalPackContentHash } from "../../formats/pack-content-hash.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { loadCachedArchive, readCachedSupport } from "../cache/cached-archives.ts";
import {
  type ArchiveEntry,
  type LoadedArchive,
  PICTURES_PREFIX,
  refusalOfUntrusted,
} from "../format/archive.ts";
import { UntrustedPackError } from "../format/pack-zip.ts";
import { pictureName } from "../format/picture-paths.ts";
import type { PackSupport } from "../format/support-files.ts";
import { type LocalEntry, readLocalEntry, withFoldersFor } from "../install/tracked-entries.ts";
import { movedPictures, pictureFile, recordsOfPack } from "../landing/incoming-pictures.ts";
import { readerOfNames, zipUnderNames } from "../landing/names-in-world.ts";
import { NO_PACK_IDENTITY, packKeyOf, packOriginOf } from "../landing/pack-members.ts";

/**
 * One archive entry with two hashes of the same text, read under two sets of names. They can
 * differ only where a name in the record changed after installation, which tells a mere renaming
 * from a real change in the pack.
 */
export interface IncomingEntry extends ArchiveEntry {
  /** With the names that the world's record of the pack gives to its entries and pictures. */
  contentHash: string;
  /** With those that they had when the installed version landed. */
  earlierHash: string;
}

/** The version that the pack is to move to. */
export interface UpdateTarget {
  packUid: string;
  version: string;
  /**
   * Goes into the fingerprint, and into the new record as `artifact_sha256`.
   */
  sha256: string;
  /**
   * Its zip is already wrapped to read under the world's names, so it is not the archive as it was
   * loaded.
   */
  archive: LoadedArchive;
  /** What the installed version brought for its entries; null when that is no longer known. */
  broughtSupport: PackSupport | null;
  /** The manifest's, under which the asset manifest knows the pack's pictures. */
  packId: string;
  typeToFolder: FolderMap;
  /** By the author's key. */
  entries: Map<string, IncomingEntry>;
  /** Their hashes, by their names after `images/`. */
  pictures: Map<string, string>;
}

export interface TrackedEntry {
  row: InstalledPackEntry;
  /**
   * An unreadable copy never gets this far: `readLocalFacts` gives up the whole reading at the
   * first one.
   */
  local: Exclude<LocalEntry, { state: "unreadable" }>;
}

export interface LocalFacts {
  kind: "read";
  record: InstalledPackRecord;
  entries: TrackedEntry[];
  /** By name: where each lies now, and its hash when it could be read. */
  pictures: Map<string, { path: string; hash: string | null }>;
  /** Changes with the record, with any entry or picture above, and with the target. */
  fingerprint: string;
}

export interface UpdateRequest {
  packUid: string;
  version: string;
  dataFolder: string;
  /** Only a rollback goes down. */
  direction?: "rollback" | undefined;
}

/**
 * Refusals are returned as values; unexpected errors are thrown. The checks that need only the
 * request and the record come before the archive is loaded. The target found here is used again
 * for the save, while the local facts are read a second time under the lock and compared by
 * fingerprint.
 */
export async function gather(
  root: string,
  request: UpdateRequest,
  worldSchemas: (root: string) => Promise<Schema[]>,
): Promise<{ kind: "gathered"; target: UpdateTarget; local: LocalFacts } | PackUpdatePlanRefusal> {
  const { packUid, version, direction } = request;
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) return { kind: "invalid-request" };
  const record = (await readInstalledPacks(root)).find((row) => row.pack_uid === packUid);
  if (!record) return { kind: "not-installed" };
  if (!canBeFollowed(record)) return { kind: "lineage-unsupported" };
  const installedVersion = shown(record.installed_version);
  // With 1.2.0 installed, a request for 1.1.0 gives a negative order and is refused unless the
  // direction is a rollback; 1.2.0 itself ends as already current in either direction.
  const order = semverCompare(version, installedVersion);
  if (order === 0) return { kind: "already-current" };
  if (order < 0 && direction !== "rollback") return { kind: "downgrade-refused", installedVersion };

  const loaded = await loadCachedArchive(root, request, () => worldSchemas(root));
  if (loaded.kind !== "loaded") return loaded;
  const { archive: carried } = loaded;
  const packId = packOriginOf(carried.manifest)?.pack_id;
  if (packId === undefined) return invalid(NO_PACK_IDENTITY);
  const known = knownEntriesOf(record);
  // A manifest that is not valid counts as one without assets, so no picture is then known to have
  // moved.
  const manifest = await loadAssetManifest(root);
  const brought = recordsOfPack(manifest.state === "valid" ? manifest.assets : [], packId);
  // Matches by the pack's key and not by id, so an entry that was renamed in the world is still
  // found. If the archive says `goblin` and the row says `goblin-2`, the result has `entry_id`
  // `goblin` and `id` `goblin-2`. An entry that the record does not know keeps the archive's id.
  const namesFrom = (idOf: (row: NamedPackEntry) => string) =>
    carried.entries.map((entry) => {
      const { entry_type, entry_id } = entry;
      const row = known.get(packKeyOf(entry) ?? "");
      return { entry_type, entry_id, id: row ? idOf(row) : entry_id };
    });
  const names = namesFrom((row) => row.entry_id);
  // Must come before the pictures are hashed below, because their bytes are read through this zip.
  const archive = { ...carried, zip: zipUnderNames(carried.zip, names) };
  const moved = movedPictures(archive, (path) => brought.get(path)?.path);
  const asCalledHere = readerOfNames(archive, names, moved);
  // The same reading with the ids of the time of installation. A row without `installed_as` falls
  // back to its present id, and then both hashes agree.
  const asInstalled = readerOfNames(
    archive,
    namesFrom((row) => row.installed_as ?? row.entry_id),
    moved,
  );
  const entries = new Map<string, IncomingEntry>();
  for (const entry of archive.entries) {
    const key = packKeyOf(entry);
    // One entry without a key refuses the whole update, since nothing could tie it to a row of the
    // record.
    if (key === null) return { kind: "lineage-unsupported" };
    entries.set(key, {
      ...entry,
      contentHash: contentHashOf(asCalledHere(entry)),
      earlierHash: contentHashOf(asInstalled(entry)),
    });
  }
  let pictures: Map<string, string>;
  try {
    const hashed = async (path: string) =>
      [pictureName(path), sha256OfBytes(await archive.zip.bytes(path))] as const;
    pictures = new Map(await inPortions(archive.image_paths, hashed));
  } catch (error) {
    // Bytes that the zip refuses to give make the archive invalid; any other failure is not about
    // the pack and goes up to the caller.
    if (error instanceof UntrustedPackError) return invalid(error.message);
    throw error;
  }

  // The record's entries count too: `readLocalFacts` must find the files of entries whose type the
  // new version may no longer have.
  const typeToFolder = withFoldersFor(record.entries, archive.folders.typeToFolder);
  const target = {
    packUid,
    version,
    sha256: loaded.record.sha256,
    archive,
    broughtSupport:
      archive.support && (await readCachedSupport(packUid, installedVersion, request.dataFolder)),
    packId,
    typeToFolder,
    entries,
    pictures,
  };
  const local = await readLocalFacts(root, record, target);
  return local.kind === "read" ? { kind: "gathered", target, local } : local;
}

/**
 * Only front matter and body count, not the id. The decision hashes with this function as well, so
 * its results can be compared with these.
 */
export const contentHashOf = ({ frontmatter, body }: ArchiveEntry): string =>
  canonicalPackContentHash(frontmatter, body);

function invalid(problem: string): PackUpdatePlanRefusal {
  return { kind: "archive-invalid", message: refusalOfUntrusted(problem).message };
}

/** With two rows under one key, an answer about the one entry would be taken for the other too. */
function canBeFollowed(record: InstalledPackRecord): boolean {
  // The fields are taken as unknown because the record comes from stored data, which may not keep
  // to its type. Three entries with the keys a, b and b give two keys against a length of three,
  // so the pack cannot be followed.
  const { update_lineage_supported: isSupported, entries }: Record<string, unknown> = { ...record };
  const keys = new Set(trackedEntriesOf(record).map(({ key }) => key));
  return isSupported === true && Array.isArray(entries) && keys.size === entries.length;
}

/**
 * Rows without a text `file` are dropped, and a missing list gives an empty map. Of two rows for
 * one file the later counts.
 */
export function pictureBaselinesOf({ images }: InstalledPackRecord): Map<string, string> {
  const rows = Array.isArray(images) ? images.filter((row) => isMapping(row) && isText(row.file)) : [];
  return new Map(rows.map(({ file, baseline }) => [file, baseline]));
}

/**
 * Runs once for the preview and again under the lock, so equal content must give an equal
 * fingerprint both times.
 */
export async function readLocalFacts(
  root: string,
  record: InstalledPackRecord,
  target: UpdateTarget,
): Promise<LocalFacts | Extract<PackUpdatePlanRefusal, { kind: "local-content-unreadable" }>> {
  const entries: TrackedEntry[] = [];
  const found = await inPortions(trackedEntriesOf(record), async (row) => ({
    row,
    local: await readLocalEntry(root, target.typeToFolder, row),
  }));
  for (const { row, local } of found) {
    if (local.state === "unreadable") {
      return { kind: "local-content-unreadable", relativePath: local.relativePath, message: local.message };
    }
    entries.push({ row, local });
  }

  const manifest = await loadAssetManifest(root);
  const assets = manifest.state === "valid" ? manifest.assets : [];
  const records = recordsOfPack(assets, target.packId);
  const others = new Set(assets.map(({ path }) => path));
  // Both sides are needed: a picture that the new version dropped is known only from the
  // baselines, a new one only from the target.
  const names = new Set([...target.pictures.keys(), ...pictureBaselinesOf(record).keys()]);
  const pictures = await inPortions([...names], async (name) => {
    const archivePath = PICTURES_PREFIX + name;
    const own = records.get(archivePath);
    // The manifest knows where a picture of this pack lies now; without a record it is looked for
    // under its archive path.
    const path = own?.path ?? archivePath;
    // What lies there may be a picture that this pack never brought.
    const file = own || !others.has(path) ? pictureFile(root, path) : null;
    const content = file === null ? null : await hashFileContent(file);
    return [name, { path, hash: content?.state === "present" ? content.hash : null }] as const;
  });

  // Makes the result independent of the order in which the pairs were gathered.
  const sorted = (pairs: string[][]) => pairs.toSorted((a, b) => (a.join() < b.join() ? -1 : 1));
  // An entry that is not present counts as `ABSENT`, and a picture without a hash is left out, so
  // the appearance of either changes the fingerprint. With the target's hash and version included,
  // answers given for one version cannot be applied to another.
  const sealed = {
    registry: JSON.stringify(record),
    locals: sorted(
      entries.map(({ row, local }) => [row.key, local.state === "present" ? local.contentHash : ABSENT]),
    ),
    images: sorted(pictures.flatMap(([name, { hash }]) => (hash === null ? [] : [[name, hash]]))),
    targetSha: target.sha256,
    toVersion: target.version,
  };
  const fingerprint = entryByteHash(JSON.stringify(sealed));
  return { kind: "read", record, entries, pictures: new Map(pictures), fingerprint };
}
