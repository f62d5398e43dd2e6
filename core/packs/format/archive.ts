/**
 * The one reader of `.halvekpack` files. Import, install, update and rollback all come through here, so they refuse the
 * same archives with the same sentences and see the same entries. It writes nothing.
 *
 *   manifest.yaml                what the pack is
 *   images/…                     pictures, whatever their ending
 *   relationships/<name>.yaml    one relationship each
 *   <type folder>/<id>.md        one entry each
 *   and the support files (`support-files.ts`). Every other name is passed over.
 */
import { readFile, stat } from "node:fs/promises";
import { setImmediate as othersHadTheirTurn } from "node:timers/promises";

import type { FrontMatter } from "../../../common/entries.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import {
  mapEntryToWorld,
  statisticsFieldsByType,
  systemMappingFor,
} from "../../../common/packs/game-systems.ts";
import type { ArchiveRefusal } from "../../../common/packs/import.ts";
import type { UncheckedManifest } from "../../../common/packs/manifest.ts";
import { CURRENT_HALVEK_SCHEMA_VERSION, isWholeNumberFrom } from "../../../common/packs/vocabulary.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping, messageOf, ownValue } from "../../../common/unknown-values.ts";
import { parseRelationshipEdgeYaml } from "../../formats/relationship-edge-format.ts";
import { RELATIONSHIP_TYPES_FILENAME, RELATIONSHIPS_FOLDER_NAME } from "../../formats/relationship-names.ts";
import { folderMapsOf, type SchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import {
  asDisksCompare,
  fitsOnDisks,
  isSafeRelativePath,
  MAX_PACK_BYTES,
  openPackZip,
  PACK_TOO_LARGE,
  type PackZip,
  UntrustedPackError,
} from "./pack-zip.ts";
import type { PackSupport } from "./support-files.ts";
import { readPackSupport } from "./support-reading.ts";
import { systemStatFields, worldTemplate } from "./world-system.ts";
import { loadPackYaml, outgrowsItsText } from "./yaml-growth.ts";

export const ARCHIVE_MANIFEST_NAME = "manifest.yaml";
export const PICTURES_PREFIX = "images/";

export interface ArchiveEntry {
  /** The file's name without `.md`. */
  entry_id: string;
  entry_type: string;
  archive_path: string;
  type_folder: string;
  /** As parsed, with the statistics arranged for the world's game system. No `id` or `name` is filled in. */
  frontmatter: FrontMatter;
  body: string;
}

export interface LoadedArchive {
  ok: true;
  /** Pictures are unpacked from it when they are needed. */
  zip: PackZip;
  /** Nothing in it is proved but the pack format and the list of support files. */
  manifest: UncheckedManifest;
  entries: ArchiveEntry[];
  image_paths: string[];
  relationships: RelationshipEdge[];
  support: PackSupport | null;
  /** The world's folders of entries, and those of the types that the pack adds. */
  folders: SchemaFolderMaps;
  /** The entry types of the world, with those that it gains with the pack. */
  types: Schema[];
  addedTypes: Schema[];
}

/** `worldSchemas` are the entry types of the world at `root`, in their order. */
export async function loadArchive(
  archivePath: string,
  worldSchemas: readonly Schema[],
  root: string,
): Promise<LoadedArchive | ArchiveRefusal> {
  let bytes: Buffer;
  try {
    const file = await stat(archivePath);
    if (!file.isFile()) throw new Error("it is not a file");
    if (file.size > MAX_PACK_BYTES) return refusalOfUntrusted(PACK_TOO_LARGE);
    bytes = await readFile(archivePath);
  } catch (error) {
    return refusal("no-archive", `Cannot read archive: ${messageOf(error)}`);
  }
  return loadArchiveBytes(bytes, worldSchemas, root);
}

export async function loadArchiveBytes(
  bytes: Buffer,
  worldSchemas: readonly Schema[],
  root: string,
): Promise<LoadedArchive | ArchiveRefusal> {
  const opened = await openArchive(bytes);
  if (!opened.ok) return opened;
  const { zip, manifest } = opened;
  const format = manifest["halvek_schema_version"];
  if (!isWholeNumberFrom(1, format)) {
    return refusal(
      "bad-manifest",
      "This pack’s list of contents does not say which version of Tavro made it.",
    );
  }
  if (format > CURRENT_HALVEK_SCHEMA_VERSION) {
    return refusal(
      "newer-version",
      `This pack needs a newer version of Tavro (pack format ${format}; this version reads up to ${CURRENT_HALVEK_SCHEMA_VERSION}). Update Tavro, then try again. Nothing was changed.`,
    );
  }
  try {
    const support = await readPackSupport(zip, manifest);
    const addedTypes = typesAddedBy(support, worldSchemas);
    const types = [...worldSchemas, ...addedTypes];
    const folders = folderMapsOf(types);
    const { entries, ...content } = await readContent(zip, folders);
    const mapped = await mapArchiveEntriesToWorld(entries, manifest, support, root);
    return { ...opened, ...content, entries: mapped, support, folders, types, addedTypes };
  } catch (error) {
    if (error instanceof UntrustedPackError) return refusalOfUntrusted(error.message);
    throw error;
  }
}

export interface OpenedArchive {
  ok: true;
  zip: PackZip;
  manifest: UncheckedManifest;
}

/** No further than its manifest, for whoever only wants to know something about a pack. */
export async function openArchive(bytes: Buffer): Promise<OpenedArchive | ArchiveRefusal> {
  let zip: PackZip;
  let text: string;
  try {
    zip = await openPackZip(bytes);
    if (!zip.has(ARCHIVE_MANIFEST_NAME)) {
      return refusal("no-manifest", "This pack has no list of contents, so it cannot be imported.");
    }
    text = await zip.text(ARCHIVE_MANIFEST_NAME);
  } catch (error) {
    if (error instanceof UntrustedPackError) return refusalOfUntrusted(error.message);
    return refusal("bad-archive", `Not a valid ZIP archive: ${messageOf(error)}`);
  }
  let document: unknown;
  try {
    document = loadPackYaml(text);
  } catch (error) {
    return refusal("bad-manifest", `Tavro cannot read this pack’s list of contents: ${messageOf(error)}`);
  }
  if (isMapping(document)) return { ok: true, zip, manifest: document };
  // A list is a manifest that says nothing, not even its format.
  if (Array.isArray(document)) return { ok: true, zip, manifest: {} };
  return refusal("bad-manifest", "This pack’s list of contents is not laid out the way Tavro reads it.");
}

export function refusalOfUntrusted(problem: string): ArchiveRefusal {
  return refusal("bad-archive", `${problem} Nothing was imported.`);
}

function refusal(reason: ArchiveRefusal["reason"], message: string): ArchiveRefusal {
  return { ok: false, reason, message };
}

/** A type of the pack joins only with an id and a folder that are both free; otherwise the world's own type stands. */
function typesAddedBy(support: PackSupport | null, worldSchemas: readonly Schema[]): Schema[] {
  const types = [...worldSchemas];
  for (const { value: carried } of support?.schemas ?? []) {
    const wanted = asDisksCompare(carried.folder);
    if (!types.some(({ id, folder }) => id === carried.id || asDisksCompare(folder) === wanted))
      types.push(carried);
  }
  return types.slice(worldSchemas.length);
}

/** Whether the archive's name is that of a relationship's file. */
export function isEdgeFile(name: string): boolean {
  const [folder, file = "", ...deeper] = name.split("/");
  const isInPlace = folder === RELATIONSHIPS_FOLDER_NAME && deeper.length === 0;
  return isInPlace && file.endsWith(".yaml") && file !== RELATIONSHIP_TYPES_FILENAME;
}

// Unpacked and parsed in a few milliseconds. The core's other work has its turn after each such portion.
const FILES_IN_A_PORTION = 64;

async function readContent(zip: PackZip, { folderToType }: SchemaFolderMaps) {
  const entries: ArchiveEntry[] = [];
  const image_paths: string[] = [];
  const relationships: RelationshipEdge[] = [];
  for (const [index, name] of zip.names.entries()) {
    if (index % FILES_IN_A_PORTION === 0) await othersHadTheirTurn();
    // No world lists a hidden file, so one would land as an entry that nobody can see or remove.
    const [, folder = "", id] = /^([^/]+)\/([^/.][^/]*)\.md$/.exec(name) ?? [];
    const type = folder === RELATIONSHIPS_FOLDER_NAME ? undefined : ownValue(folderToType, folder);
    if (name.startsWith(PICTURES_PREFIX)) image_paths.push(name);
    else if (isEdgeFile(name)) relationships.push(await readEdge(zip, name));
    else if (id !== undefined && type !== undefined) {
      const content = await readEntry(zip, name);
      entries.push({ entry_id: id, entry_type: type, archive_path: name, type_folder: folder, ...content });
    }
  }
  return { entries, image_paths, relationships };
}

async function readEdge(zip: PackZip, name: string): Promise<RelationshipEdge> {
  const edge = await zip
    .text(name)
    .then(parseRelationshipEdgeYaml)
    .catch(() => null);
  if (edge && isSafeEdgeId(edge.id)) return edge;
  throw new UntrustedPackError(
    `Relationship '${name}' in this archive cannot be read, so its contents cannot be trusted.`,
  );
}

/** It will be the name of a file. */
function isSafeEdgeId(id: string): boolean {
  const file = `${id}.yaml`;
  return !/^\.|\.\.|\//.test(id) && isSafeRelativePath(file) && fitsOnDisks(file);
}

async function readEntry(zip: PackZip, name: string): Promise<Pick<ArchiveEntry, "frontmatter" | "body">> {
  const text = await zip.text(name);
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  if (parseErrors.length === 0 && !outgrowsItsText(data, text)) return { frontmatter: data, body: content };
  throw new UntrustedPackError(
    `Entry '${name}' in this archive has details at the top that Tavro cannot read, so its contents cannot be trusted.`,
  );
}

async function mapArchiveEntriesToWorld(
  entries: ArchiveEntry[],
  manifest: UncheckedManifest,
  support: PackSupport | null,
  root: string,
): Promise<ArchiveEntry[]> {
  const mapping = systemMappingFor(manifest, await worldTemplate(root));
  const { hidden, shown } = mapping;
  if (hidden === shown) return entries;
  // The pack's own entry types know best which of their fields are statistics.
  const carried = support?.schemas.map(({ value }) => value) ?? [];
  const fieldsByType =
    carried.length > 0 || hidden === undefined
      ? statisticsFieldsByType(carried)
      : ownValue(await systemStatFields([hidden]), hidden);
  return entries.map((entry) => ({
    ...entry,
    frontmatter: mapEntryToWorld(entry.frontmatter, mapping, ownValue(fieldsByType, entry.entry_type) ?? []),
  }));
}
