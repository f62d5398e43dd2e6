/** Makes pack archives for tests and for the store's stand-in, without an author's world. */
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";

import type { FrontMatter } from "../../common/entries.ts";
import type { CachedPackRecord } from "../../common/packs/downloads.ts";
import { packWorldId } from "../../common/packs/vocabulary.ts";
import { isMapping, isText } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { serializeMarkdown } from "../../core/formats/entry-file-format.ts";
import { cachedPackDir, cachedPackPath, registerCachedPack } from "../../core/packs/cache/cached-packs.ts";
import { ARCHIVE_MANIFEST_NAME } from "../../core/packs/format/archive.ts";
import { serialisePackManifest } from "../../core/packs/format/manifest-file.ts";
import { writePackZip } from "../../core/packs/format/pack-zip.ts";
import { WORLD_BUILDER_QUESTIONS_PATH } from "../../core/packs/format/question-file.ts";
import {
  CALENDAR_FILES,
  EVENT_TYPES_FILE,
  PICK_LIST_FILES,
  RELATIONSHIP_TYPES_FILE,
  SCHEMA_FILES,
  type SupportFormat,
} from "../../core/packs/format/support-files.ts";
import { writePackSupport } from "../../core/packs/format/support-writing.ts";

/** By their names in the archive. */
export type PackFiles = Record<string, string | Uint8Array>;

export const TEST_PACK = "river-folk";

/**
 * The files of a sound archive. The manifest is filled up to a valid one of the pack `river-folk` at 1.0.0; support files
 * among `files` are listed with their fingerprints, and the pack format follows from them. What `manifest` says holds.
 */
export function packFiles(files: PackFiles, manifest: Record<string, unknown> = {}): PackFiles {
  const under = <Value>(prefix: string, { read }: SupportFormat<Value>): Value[] =>
    Object.entries(files)
      .filter(([name]) => name.startsWith(prefix))
      .map(([name, content]) => {
        const found = read(Buffer.from(content).toString());
        if (!found) throw new Error(`${name} is not a support file of its kind`);
        return found.value;
      });
  const questions = files[WORLD_BUILDER_QUESTIONS_PATH];
  const support = writePackSupport({
    schemas: under("_schemas/", SCHEMA_FILES),
    calendar: under("calendars/", CALENDAR_FILES)[0] ?? null,
    eventTypes: under(EVENT_TYPES_FILE.path, EVENT_TYPES_FILE).flat(),
    relationshipTypes: under(RELATIONSHIP_TYPES_FILE.path, RELATIONSHIP_TYPES_FILE).flat(),
    pickLists: under("_enums/", PICK_LIST_FILES),
    questions: questions === undefined ? null : Buffer.from(questions).toString(),
  });
  const packId = isText(manifest["pack_id"]) ? manifest["pack_id"] : TEST_PACK;
  const whole = {
    pack_id: packId,
    pack_archetype: "culture",
    world_id: packWorldId(packId),
    pack_version: "1.0.0",
    pack_title: "River Folk",
    pack_description: "People of the slow rivers.",
    pack_license: "CC-BY",
    pack_author: { name: "Fernhollow Games" },
    sources_summary: [],
    halvek_schema_version: support.format,
    entry_type_allowlist: ["character"],
    entry_count: Object.keys(files).filter((name) => /^[^/]+\/[^/]+\.md$/.test(name)).length,
    supporting: support.manifest,
    ...manifest,
  };
  const stated = Object.fromEntries(Object.entries(whole).filter(([, value]) => value !== undefined));
  return {
    [ARCHIVE_MANIFEST_NAME]: serialisePackManifest(stated),
    ...files,
    ...Object.fromEntries(support.files.map(({ path, text }) => [path, text])),
  };
}

/** The same files always give the same bytes. */
export function zipOf(files: PackFiles): Promise<Buffer> {
  return writePackZip(Object.entries(files), new Date(2026, 0, 1));
}

export function buildPack(files: PackFiles, manifest: Record<string, unknown> = {}): Promise<Buffer> {
  return zipOf(packFiles(files, manifest));
}

/** The files below a folder, by their names in an archive. */
export async function readPackFolder(folder: string): Promise<PackFiles> {
  const items = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = items.filter((item) => item.isFile()).map((item) => join(item.parentPath, item.name));
  const files: PackFiles = {};
  for (const path of paths.toSorted())
    files[relative(folder, path).replaceAll(sep, "/")] = await readFile(path);
  return files;
}

/** From files laid out as an archive is. Their `manifest.yaml` need not list the support files or state the format. */
export function buildPackOfFiles({
  [ARCHIVE_MANIFEST_NAME]: text = "",
  ...files
}: PackFiles): Promise<Buffer> {
  const manifest = yamlCompat.load(Buffer.from(text).toString());
  return buildPack(files, isMapping(manifest) ? manifest : {});
}

/** The author's identity of an entry, the same in every version of a pack. */
export function packKey(id: string): string {
  const hex = createHash("sha256").update(id).digest("hex");
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}

/** An entry's file as an export writes it, named after its id. */
export function packEntry(id: string, body = "", fields: FrontMatter = {}): string {
  const name = id.charAt(0).toUpperCase() + id.slice(1);
  return serializeMarkdown({ id, name, object_uid: packKey(id), ...fields }, body);
}

export function packEdge(id: string, from: string, to: string, type = "friend"): string {
  const time = "2026-01-01T00:00:00.000Z";
  const ends = { from_entry_id: from, to_entry_id: to };
  return yamlCompat.dump({ id, ...ends, type, score: 50, created_at: time, updated_at: time });
}

/** As though the archive had been downloaded. */
export async function putInCache(
  dataFolder: string,
  packUid: string,
  version: string,
  archive: Buffer,
): Promise<CachedPackRecord> {
  await mkdir(cachedPackDir(dataFolder, packUid, version), { recursive: true });
  await writeFile(cachedPackPath(dataFolder, packUid, version), archive);
  const proof = { sha256: sha256OfBytes(archive), byteSize: archive.length };
  return registerCachedPack(dataFolder, { packUid, version, ...proof });
}
