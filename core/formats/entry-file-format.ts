// What an entry file is: `<type folder>/<id>.md`, front matter and a body. Reading and writing entry text, and which
// folder holds which type, are defined here for the whole application.

import { basename, dirname, join, resolve, sep } from "node:path";
import type { Dirent } from "node:fs";
import { access, readdir } from "node:fs/promises";
import { BUILT_IN_TYPE_FOLDERS, type FrontMatter, type ParsedEntry } from "../../common/entries.ts";
import { joinFrontMatter } from "../../common/front-matter.ts";
import { UNREAD } from "../../common/persistence.ts";
import {
  CLOSED_FILE,
  type MarkdownParse,
  parseMarkdownUncached,
  TOO_LONG,
} from "../../common/markdown-text.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { isNotFound } from "../base/file-presence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { IGNORED_DIRECTORY_NAMES } from "../disk/markdown-files.ts";
import { readEntryFile, requireWorldThere, resolveInsideRoot } from "../disk/world-file-access.ts";
import { TextTooLargeError } from "../base/plain-files.ts";
import { giveWay } from "../base/quick-work.ts";
import { inPortions } from "../base/in-portions.ts";
import { codeOrMessage, ownValue } from "../../common/unknown-values.ts";
import { isPlainObject } from "./canonical-hash.ts";
import { factsOf, type FileReading, type KnownReadings, readFiles } from "./file-readings.ts";

export type FolderMap = Readonly<Record<string, string>>;

/** For callers that have no world at hand. A world's own schemas replace this pair entirely. */
export const FOLDER_TO_TYPE: FolderMap = BUILT_IN_TYPE_FOLDERS;

export const TYPE_TO_FOLDER: FolderMap = Object.fromEntries(
  Object.entries(FOLDER_TO_TYPE).map(([folder, type]) => [type, folder]),
);

/** The type folder and the file's name, or null for a path that is not an entry's. */
export function splitRelativePath(relativePath: string): { folder: string; id: string } | null {
  const [folder, fileName, ...deeper] = relativePath.split(/[/\\]/);
  if (folder === undefined || fileName === undefined || deeper.length > 0) return null;
  if (!fileName.toLowerCase().endsWith(".md")) return null;
  return { folder, id: fileName.slice(0, -".md".length) };
}

/** An entry's own id may differ from its file's name, by which registers and reviews know it. */
export function fileIdOf({ id, relativePath }: Pick<ParsedEntry, "id" | "relativePath">): string {
  return splitRelativePath(relativePath)?.id ?? id;
}

export function buildRelativePath(
  type: string,
  id: string,
  typeToFolder: FolderMap = TYPE_TO_FOLDER,
): string {
  // The names are the user's, and may be such as every object has: `constructor`.
  const folder = ownValue(typeToFolder, type);
  if (folder === undefined) throw new Error(`[devadidov] no folder registered for entry type "${type}"`);
  if (id === "" || id === "." || id === ".." || /[/\\\0]/.test(id)) {
    throw new Error(`'${id}' is not a usable object id: it would not name one file inside its folder`);
  }
  return `${folder}/${id}.md`;
}

const earlierParses = new Map<string, MarkdownParse>();

/** For lists that are only shown and re-read many unchanged files. Never for anything that may come back as a save. */
export function parseMarkdown(text: string): MarkdownParse {
  let parse = earlierParses.get(text);
  if (!parse) {
    parse = parseMarkdownUncached(text);
    earlierParses.set(text, parse);
  }
  // A caller may change what it is given.
  return structuredClone(parse);
}

/**
 * The text of an entry file. Parsing it gives back the same mapping and body, less absent values and the top-level
 * `entry_type`, which the interface derives from the folder and which never belongs on disk.
 */
export function serializeMarkdown(frontmatter: FrontMatter, body: string): string {
  const { entry_type: _derived, ...stored } = frontmatter;
  const pruned = pruneUndefined(stored) as FrontMatter;
  const yaml = Object.keys(pruned).length === 0 ? "" : yamlCompat.dump(pruned, { noRefs: true });
  return joinFrontMatter(yaml, body);
}

/** The value without absent members, at any depth. Null is a value and stays. */
export function pruneUndefined(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((item) => item !== undefined).map(pruneUndefined);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .map(([key, member]) => [key, pruneUndefined(member)]),
  );
}

export function buildParsedEntry(
  type: string,
  relativePath: string,
  fileNameId: string,
  text: string,
): ParsedEntry {
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  // A Mac keeps the accents of a file's name apart from their letters. No link that somebody types would find such an id.
  const id = textOr(data["id"], fileNameId).normalize();
  const name = textOr(asWritten(data["name"]), id);
  return {
    type,
    id,
    relativePath,
    frontmatter: { ...data, id, name },
    // Enough to tell what file it is.
    body: parseErrors.includes(TOO_LONG) ? text.slice(0, 10_000) : content,
    parseErrors,
    byteHash: entryByteHash(text),
  };
}

/** What stands for a file that the disk does not give out. */
interface ClosedFile {
  problem: string;
}

function closedEntry(type: string, relativePath: string, id: string, { problem }: ClosedFile): ParsedEntry {
  return {
    type,
    id,
    relativePath,
    frontmatter: { id, name: id },
    body: "",
    parseErrors: [problem],
    byteHash: UNREAD,
  };
}

/** Null when the path is not an entry's, its folder has no type, or no file is there. */
export async function loadEntry(
  worldRoot: string,
  relativePath: string,
  folderToType: FolderMap = FOLDER_TO_TYPE,
): Promise<ParsedEntry | null> {
  const place = entryPlace(relativePath, folderToType);
  if (!place) return null;
  const text = await readEntryFile(worldRoot, relativePath);
  if (text === null) return null;
  const entry = buildParsedEntry(place.type, relativePath, place.id, text);
  const namesake = pathOfNamesake(entry, place.id);
  if (namesake === null) return entry;
  const isTaken =
    idsTaken.get(resolve(worldRoot, relativePath)) === entry.id || (await isListed(worldRoot, namesake));
  return isTaken ? underItsFileName(entry, place.id) : entry;
}

/**
 * An entry is saved to the file of its id. A file that was copied outside Tavro still states the id of its original: under
 * that id the two would be one entry on the screen, and whatever is written in the copy could never be saved.
 */
function underItsFileName(entry: ParsedEntry, fileNameId: string): ParsedEntry {
  return { ...entry, id: fileNameId, frontmatter: { ...entry.frontmatter, id: fileNameId } };
}

/** The ids that the last reading of a world left to other files, by the places of the files that state them too. */
const idsTaken = new Map<string, string>();

/** Where the entry's id says it lies, when that is not the file it was read from. */
function pathOfNamesake({ relativePath, id }: ParsedEntry, fileNameId: string): string | null {
  if (id === fileNameId) return null;
  return `${relativePath.slice(0, -`${fileNameId}.md`.length)}${id}.md`;
}

/** Many disks reach one file by several names: in other letter case, or with its accents stored in another way. */
async function isListed(worldRoot: string, relativePath: string): Promise<boolean> {
  if (!(await canReach(worldRoot, relativePath))) return false;
  const path = resolveInsideRoot(worldRoot, relativePath);
  return (await readdir(dirname(path))).includes(basename(path));
}

async function canReach(worldRoot: string, relativePath: string): Promise<boolean> {
  try {
    await access(resolveInsideRoot(worldRoot, relativePath));
    return true;
  } catch {
    // An id may be any text, one that leads out of the world too.
    return false;
  }
}

// Read and parsed in a few milliseconds.
const FILES_IN_A_PORTION = 64;
/**
 * Texts of more than 128 KB have a place of their own in the engine's memory, where it takes thirty times as long to make
 * one. This leaves room for letters of two bytes, and for what a message holds beside the text.
 */
const MOST_LETTERS_AT_ONCE = 48_000;

/**
 * In letters, of all texts of a world together; a file's bytes stand for them until it has been read. The window holds them
 * all, and several times where it searches them. Large ones may take half of it, or a few copies of a log would leave no room
 * for what a person wrote.
 */
const MOST_TEXT = 512 * 1024 * 1024;
const LARGE_TEXT = 1024 * 1024;

/** Sorted by path. Throws when a file or a type's folder cannot be read: neither may pass for one that is not there. */
export async function loadAllEntries(
  worldRoot: string,
  folderToType: FolderMap = FOLDER_TO_TYPE,
  how: EntryReading = {},
): Promise<ParsedEntry[]> {
  const entries: ParsedEntry[] = [];
  for await (const portion of entriesInPortions(worldRoot, folderToType, how)) entries.push(...portion);
  return entries;
}

export interface EntryReading {
  /** A file that the disk does not give out is an entry without a text then, which no save can replace. */
  showsClosedFiles?: boolean;
  /** A file that is as it was gives the very same entry again. Nobody may change it. */
  known?: KnownReadings | undefined;
}

/** The same entries as they are read, for a caller that need not hold the whole world at once. */
export async function* entriesInPortions(
  worldRoot: string,
  folderToType: FolderMap,
  { showsClosedFiles = false, known }: EntryReading = {},
): AsyncGenerator<ParsedEntry[]> {
  const paths = new Set(await listEntryFiles(worldRoot, folderToType));
  const { compare } = new Intl.Collator();
  // Without their endings, or "hero (1).md" would stand before "hero.md", the original, and take its id.
  const files = [...paths].sort((one, other) => compare(one.slice(0, -3), other.slice(0, -3)));
  let isAnyGone = false;
  let taken = 0;
  const roomBesideOthers = () => {
    let all = taken;
    return (size: number): boolean => {
      if (all + size > (size > LARGE_TEXT ? MOST_TEXT / 2 : MOST_TEXT)) return false;
      all += size;
      return true;
    };
  };
  for (let first = 0; first < files.length; first += FILES_IN_A_PORTION) {
    const portion = files.slice(first, first + FILES_IN_A_PORTION);
    const readings: (FileReading | null | ClosedFile)[] = await readFiles(
      worldRoot,
      portion,
      known,
      roomBesideOthers(),
    ).catch((error: unknown) => {
      if (!showsClosedFiles) throw error;
      const hasRoom = roomBesideOthers();
      return inPortions(portion, async (file) =>
        hasRoom(factsOf(worldRoot, file)?.size ?? 0)
          ? readOneOrClosed(worldRoot, file)
          : { problem: TOO_LONG },
      );
    });
    let entries: ParsedEntry[] = [];
    let letters = 0;
    for (const [index, relativePath] of portion.entries()) {
      const reading = readings[index] ?? null;
      isAnyGone ||= reading === null;
      const place = entryPlace(relativePath, folderToType);
      if (reading === null || !place) continue;
      if ("problem" in reading) {
        entries.push(closedEntry(place.type, relativePath, place.id, reading));
        continue;
      }
      const { text } = reading;
      taken += text.length;
      if (entries.length > 0 && letters + text.length > MOST_LETTERS_AT_ONCE) {
        yield entries;
        entries = [];
        letters = 0;
      }
      if (reading.entry?.type !== place.type) {
        reading.entry = buildParsedEntry(place.type, relativePath, place.id, text);
        delete reading.copy;
      }
      const { entry } = reading;
      const namesake = pathOfNamesake(entry, place.id);
      const isTaken = namesake !== null && paths.has(namesake);
      entries.push(isTaken ? (reading.copy ??= underItsFileName(entry, place.id)) : entry);
      if (isTaken) idsTaken.set(resolve(worldRoot, relativePath), entry.id);
      else if (idsTaken.size > 0) idsTaken.delete(resolve(worldRoot, relativePath));
      // Notes made from one template may all state its id. The first of them has it.
      if (namesake !== null) paths.add(namesake);
      letters += text.length;
    }
    yield entries;
    await giveWay();
  }
  if (isAnyGone) await requireWorldThere(worldRoot);
}

async function readOneOrClosed(
  worldRoot: string,
  relativePath: string,
): Promise<FileReading | null | ClosedFile> {
  try {
    const text = await readEntryFile(worldRoot, relativePath);
    return text === null ? null : { text };
  } catch (error) {
    return {
      problem: error instanceof TextTooLargeError ? TOO_LONG : `${CLOSED_FILE} (${codeOrMessage(error)})`,
    };
  }
}

/** Only the folders of types are looked into. Links are neither followed nor listed. */
async function listEntryFiles(worldRoot: string, folderToType: FolderMap): Promise<string[]> {
  const list = async (folder: string) => {
    try {
      const items = await readdir(join(worldRoot, folder), { withFileTypes: true });
      return items.filter(({ name }) => !name.startsWith(".") && !IGNORED_DIRECTORY_NAMES.has(name));
    } catch (error) {
      if (isNotFound(error)) return [];
      const which = folder === "" ? "The world's folder" : `The folder "${folder}"`;
      throw new Error(`${which} could not be read (${codeOrMessage(error)}).`, { cause: error });
    }
  };
  const folders = await typeFoldersAmong(await list(""), worldRoot, folderToType);
  const listings = await inPortions(folders, async (folder) =>
    (await list(folder))
      .filter((item) => item.isFile() && item.name.toLowerCase().endsWith(".md"))
      .map(({ name }) => folder + sep + name),
  );
  return listings.flat();
}

/**
 * A person may write the folder `characters` with a capital letter. Where the disk takes the two for one, its entries are
 * saved there as before, so they must be read there too.
 */
async function typeFoldersAmong(
  items: readonly Dirent[],
  worldRoot: string,
  folderToType: FolderMap,
): Promise<string[]> {
  const names = new Set(items.map(({ name }) => name));
  const folders = items.filter((item) => item.isDirectory()).map(({ name }) => name);
  const found = folders.filter((name) => Object.hasOwn(folderToType, name));
  const folded = (name: string) => name.normalize("NFC").toLowerCase();
  const otherSpellings = new Set(folders.filter((name) => !found.includes(name)).map(folded));
  for (const folder of Object.keys(folderToType)) {
    const isSpeltOtherwise = !names.has(folder) && otherSpellings.has(folded(folder));
    if (isSpeltOtherwise && (await canReach(worldRoot, folder))) found.push(folder);
  }
  return found;
}

function entryPlace(relativePath: string, folderToType: FolderMap): { type: string; id: string } | null {
  const place = splitRelativePath(relativePath);
  if (!place) return null;
  const type = ownValue(folderToType, place.folder);
  return type === undefined ? null : { type, id: place.id };
}

export async function entryExists(
  worldRoot: string,
  type: string,
  id: string,
  typeToFolder: FolderMap = TYPE_TO_FOLDER,
): Promise<boolean> {
  try {
    return await canReach(worldRoot, buildRelativePath(type, id, typeToFolder));
  } catch {
    // A type without a folder has no entries.
    return false;
  }
}

/**
 * A name such as 1984 reads as a number, and [Redacted] as a list. Taken for no name at all, it would be replaced by the id
 * here, and on disk by the next save.
 */
function asWritten(name: unknown): unknown {
  const isText = typeof name === "string" || name === undefined || name === null;
  if (isText || (Array.isArray(name) && name.length === 0)) return name;
  return yamlCompat
    .dump(name, { flowLevel: 0, lineWidth: -1 })
    .trimEnd()
    .replaceAll(/: null(?=[,}])/g, "");
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value.trim() !== "" ? value : fallback;
}
