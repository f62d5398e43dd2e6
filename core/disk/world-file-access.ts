// The core's door to a file that a caller names by a world-relative path. The path is confined before the disk is
// touched, and "no file there" is never confused with "the file could not be read".

import { isFilledText, messageOf } from "../../common/unknown-values.ts";
import { randomUUID } from "node:crypto";
import { closeSync, openSync, readFileSync, readSync, statSync } from "node:fs";
import {
  access,
  chmod,
  constants,
  lstat,
  mkdir,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import path from "node:path";
import { withSystemWriteSlot } from "./system-write-quiesce.ts";
import { systemWriteAllowed } from "./system-writers.ts";
import { canReach, isNotFound, isNothingThere } from "../base/file-presence.ts";
import { bytesWhileHeld, noteRead, noteWritten } from "../base/held-files.ts";
import { LARGEST_SMALL_FILE } from "../base/quick-work.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";
import { isSameOrInside } from "../base/folder-relations.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { hasGitSegment, isInBin, linkLeadingOut } from "./real-place.ts";
import {
  type FileFacts,
  readPlainFile,
  requireReadable,
  requireReadableAt,
  TextTooLargeError,
} from "../base/plain-files.ts";

export class PathEscapeError extends Error {
  constructor(relativePath: string) {
    super(`path "${relativePath}" escapes the doverodiz root`);
    this.name = "PathEscapeError";
  }
}

/** The path stays inside by its text, but a link on its way does not. */
export class LinkEscapeError extends PathEscapeError {
  readonly link: string;

  constructor(relativePath: string, link: string) {
    super(relativePath);
    this.link = link;
    const home = isInBin(link) ? "this world's Bin" : "this world";
    this.message = `${link} is a link that leads out of ${home}; nothing is read or written through it`;
  }
}

/**
 * Where a file of the world should be, stands a folder, a pipe, a link that leads out of it, or more than Tavro reads. No
 * save will ever get past that.
 */
export function isNoFileOfWorld(error: unknown): boolean {
  const isUnfit = error instanceof LinkEscapeError || error instanceof TextTooLargeError;
  return isUnfit || (error as NodeJS.ErrnoException).code === "EISDIR";
}

/** `unprovable` means the path could not be examined: never take it for free. */
export type SlotOccupancy = "free" | "occupied" | "unprovable";

export interface Confinement {
  /** For a caller that only looks at what stands at the path, or removes it: a link there may then lead anywhere. */
  lastName?: "not-followed";
}

/**
 * The absolute path, proven to lie inside the world by its text and by its real place. Throws `PathEscapeError`. Links
 * that stay inside the world are followed by whoever uses the path.
 */
export function resolveInsideRoot(worldRoot: string, relativePath: string, how: Confinement = {}): string {
  const target = resolveByText(worldRoot, relativePath);
  const link = linkLeadingOutOf(worldRoot, target, how);
  if (link !== null) throw new LinkEscapeError(relativePath, link);
  return target;
}

function resolveByText(worldRoot: string, relativePath: string): string {
  const root = path.resolve(worldRoot);
  const target = path.resolve(root, relativePath);
  const inside = root.endsWith(path.sep) ? root : root + path.sep;
  if (target !== root && !target.startsWith(inside)) throw new PathEscapeError(relativePath);
  if (namesStream(target.slice(root.length))) throw new PathEscapeError(relativePath);
  return target;
}

/** To Windows `a:b.md` is no file but a part of the file `a`, which no program would show. */
function namesStream(way: string): boolean {
  return process.platform === "win32" && way.includes(":");
}

function linkLeadingOutOf(worldRoot: string, target: string, { lastName }: Confinement): string | null {
  if (target === path.resolve(worldRoot)) return null;
  return linkLeadingOut(worldRoot, lastName === "not-followed" ? path.dirname(target) : target);
}

/**
 * The absolute path of a file that an intent, a record or the page names; null for whatever is no file below the world's
 * root, by its text or by its real place, and for git's own files. Nothing is presumed of its type.
 */
export function confinedFullPath(
  worldRoot: string,
  relativePath: unknown,
  how: Confinement = {},
): string | null {
  const target = fileBelowRoot(worldRoot, relativePath);
  return target !== null && linkLeadingOutOf(worldRoot, target, how) === null ? target : null;
}

/** The sentence for a path that `confinedFullPath` refused because of a link; null when there is another reason. */
export function linkProblem(worldRoot: string, relativePath: unknown): string | null {
  const target = fileBelowRoot(worldRoot, relativePath);
  const link = target === null ? null : linkLeadingOut(worldRoot, target);
  return link === null ? null : new LinkEscapeError(String(relativePath), link).message;
}

function fileBelowRoot(worldRoot: string, relativePath: unknown): string | null {
  if (!isFilledText(relativePath) || relativePath.includes("\0")) return null;
  if (path.isAbsolute(relativePath) || /^[a-z]:/i.test(relativePath)) return null;
  const root = path.resolve(worldRoot);
  const target = path.resolve(root, relativePath);
  const way = path.relative(root, target);
  if (hasGitSegment(way.split(path.sep)[0]!)) return null;
  // A name such as "..notes.png" is refused with the ways out: nothing of ours begins like that.
  return way === "" || way.startsWith("..") || path.isAbsolute(way) || namesStream(way) ? null : target;
}

/** The world folders that held something when this process looked. */
const inhabited = new Set<string>();

/** For whoever has just seen a file of this world. */
export function noteInhabitedWorld(worldRoot: string): void {
  inhabited.add(path.resolve(worldRoot));
}

/**
 * Where a drive was connected, its folder can stay behind, empty. What was written there would be out of sight once the
 * drive is back. Throws when the disk cannot tell.
 */
export async function isWorldFolderThere(worldRoot: string): Promise<boolean> {
  try {
    return !isEmptied(worldRoot, await readdir(worldRoot));
  } catch (error) {
    if (isNothingThere(error)) return false;
    throw error;
  }
}

/** For whoever reads a world: one on a drive that was pulled out is not an empty one. */
export async function requireWorldThere(worldRoot: string): Promise<void> {
  const isThere = await isWorldFolderThere(worldRoot).catch((error: unknown) => {
    // In the disk's own words it would pass for an unfinished save, which a person could do without.
    const problem = `Tavro cannot read the folder of this world: ${worldRoot}. Allow it, or connect its drive anew, then try again.`;
    throw new Error(problem, { cause: error });
  });
  if (isThere) return;
  throw new Error(
    `The folder of this world is not there: ${worldRoot}. Bring it back, or open the world where it is now.`,
  );
}

/** A world that was renamed or deleted while it was open must not come back as a folder with one file. */
export async function requireWorldFolder(worldRoot: string): Promise<void> {
  let names: string[];
  try {
    names = await readdir(worldRoot);
  } catch (error) {
    throw new Error(`the world's folder cannot be reached (${messageOf(error)})`, { cause: error });
  }
  if (isEmptied(worldRoot, names)) {
    throw new Error("the world's folder is empty, as when the drive that holds it is not connected");
  }
}

function isEmptied(worldRoot: string, names: readonly string[]): boolean {
  return names.length === 0 && inhabited.has(path.resolve(worldRoot));
}

/**
 * For a writer that does not use the landing: the absolute path of a file that may be written, with its folders made.
 * Throws when the path leads out of the world or the world's own folder is gone.
 */
export async function prepareFileInWorld(worldRoot: string, relativePath: string): Promise<string> {
  const target = resolveInsideRoot(worldRoot, relativePath);
  await requireWorldFolder(worldRoot);
  await mkdir(path.dirname(target), { recursive: true });
  return target;
}

/** For showing a file. Bytes that are not UTF-8 become U+FFFD, so no save may be built on this text. */
export async function readEntryFile(worldRoot: string, relativePath: string): Promise<string | null> {
  return (await readEntryFileBytes(worldRoot, relativePath))?.toString("utf8") ?? null;
}

/** A read that takes longer waits for a disk, or once in a while for the engine to clear up its memory. */
const SLOW_READ_MS = 4;

/**
 * What `readEntryFile` answers for each of a few dozen files. Node's threads cost several times what it takes to read a
 * small file from the system's cache, so those are read on the spot. After the second slow one the others are read side
 * by side: the core has more to do than to wait for a disk.
 *
 * `hasRoom` is told the size of each file before it is read, in bytes. A text that it refuses is too large.
 */
export async function readEntryFiles(
  worldRoot: string,
  relativePaths: readonly string[],
  hasRoom: (size: number) => boolean = () => true,
): Promise<(string | null)[]> {
  const judge: Judge = (facts, relativePath) => {
    requireReadable(facts, relativePath);
    if (!hasRoom(Number(facts.size))) throw new TextTooLargeError(relativePath);
  };
  const texts: (string | null)[] = [];
  const provenFolders = new Set<string>();
  let slowReads = 0;
  for (const relativePath of relativePaths) {
    const started = performance.now();
    texts.push(readAtOnce(worldRoot, relativePath, provenFolders, judge));
    if (performance.now() - started > SLOW_READ_MS && ++slowReads === 2) break;
  }
  const others = relativePaths.slice(texts.length).map(async (file) => {
    const target = resolveInsideRoot(worldRoot, file);
    try {
      judge(await stat(target), file);
      return await readFile(target, "utf8");
    } catch (error) {
      return textUnlessGone(target, error);
    }
  });
  return [...texts, ...(await Promise.all(others))];
}

/** Where the system can be told to follow no link, that spares a look at each file before it is read. */
const AT_ONCE = constants.O_NOFOLLOW && constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

type Judge = (facts: FileFacts, relativePath: string) => void;

function readAtOnce(
  worldRoot: string,
  relativePath: string,
  provenFolders: Set<string>,
  judge: Judge,
): string | null {
  const target = resolveByText(worldRoot, relativePath);
  const folder = path.dirname(target);
  try {
    if (AT_ONCE && provenFolders.has(folder)) {
      try {
        return readNow(target, relativePath, AT_ONCE, judge);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "ELOOP") throw error;
      }
    }
    resolveInsideRoot(worldRoot, relativePath);
    provenFolders.add(folder);
    return readNow(target, relativePath, constants.O_RDONLY, judge);
  } catch (error) {
    return textUnlessGone(target, error);
  }
}

/** Nearly every text fits in here. To ask for the size of each beforehand would take a third of the time again. */
const room = Buffer.alloc(LARGEST_SMALL_FILE);

function readNow(target: string, relativePath: string, flags: number, judge: Judge): string {
  if (target.endsWith(".md")) {
    const size = fillRoom(target, flags);
    // Nothing comes out of a pipe or a device either, and a larger file is judged before it is read.
    if (size > 0 && size < room.length) {
      judge({ isFile: () => true, size }, relativePath);
      return room.toString("utf8", 0, size);
    }
  }
  const facts = statSync(target, { bigint: true });
  judge(facts, relativePath);
  // Node takes the flags as a number too.
  const how = { encoding: "utf8", flag: flags as unknown as string } as const;
  const text = readFileSync(target, how);
  noteRead(target, facts, text);
  return text;
}

function fillRoom(target: string, flags: number): number {
  const file = openSync(target, flags | (constants.O_NONBLOCK ?? 0));
  try {
    let size = 0;
    for (let count = 1; count > 0 && size < room.length; size += count) {
      count = readSync(file, room, size, room.length - size, null);
    }
    return size;
  } finally {
    closeSync(file);
  }
}

/** What stands in a file whose reading ended in this error. */
function textUnlessGone(target: string, error: unknown): string | null {
  return isNotFound(error) ? null : String(bytesWhileHeld(target, error));
}

function nullIfNotFound(error: unknown): null {
  if (isNotFound(error)) return null;
  throw error;
}

/** For a save that will replace the text: a file that is not UTF-8 raises `UndecodableTextError`. */
export async function readEntryFileStrictly(worldRoot: string, relativePath: string): Promise<string | null> {
  const bytes = await readEntryFileBytes(worldRoot, relativePath);
  return bytes === null ? null : decodeUtf8Strictly(bytes, relativePath);
}

export async function readEntryFileBytes(worldRoot: string, relativePath: string): Promise<Buffer | null> {
  const target = resolveInsideRoot(worldRoot, relativePath);
  return readPlainFile(target, relativePath).catch(nullIfNotFound);
}

export async function writeEntryFile(worldRoot: string, relativePath: string, text: string): Promise<void> {
  await writeEntryFileBytes(worldRoot, relativePath, text);
}

export async function writeEntryFileBytes(
  worldRoot: string,
  relativePath: string,
  bytes: string | Uint8Array,
): Promise<void> {
  requireReadableAt(relativePath, bytes);
  const destination = await prepareFileInWorld(worldRoot, relativePath);
  await replaceFile(destination, bytes, async (temporary) => {
    // Another program may have put a link in the place of a folder since the path was proven.
    const [place, root] = await Promise.all([realpath(temporary), realpath(worldRoot)]);
    if (place !== temporary || !isSameOrInside(place, root))
      throw new LinkEscapeError(relativePath, relativePath);
  });
}

/** Whether a new file may take this path. Anything that stands there counts, a link to nothing included. */
export async function entrySlotOccupancy(worldRoot: string, relativePath: string): Promise<SlotOccupancy> {
  const target = resolveInsideRoot(worldRoot, relativePath, { lastName: "not-followed" });
  try {
    await lstat(target);
    return "occupied";
  } catch (error) {
    return isNotFound(error) ? "free" : "unprovable";
  }
}

/** Whether a reader can reach the path. A writer that must not replace anything asks `entrySlotOccupancy`. */
export async function entryFileExists(worldRoot: string, relativePath: string): Promise<boolean> {
  return canReach(resolveInsideRoot(worldRoot, relativePath));
}

/** Creates the world's README once. Answers whether this call created it. */
export async function writeReadmeIfMissing(worldRoot: string, text: string): Promise<boolean> {
  // The permit is held from before the first test, so history cannot be switched on between the test and the write.
  return withSystemWriteSlot(worldRoot, async () => {
    const target = path.join(path.resolve(worldRoot), "README.md");
    if (await canReach(target)) return false;
    await requireWorldFolder(worldRoot);
    const permission = await systemWriteAllowed(worldRoot, "readme:ensure");
    if (!permission.allowed) {
      console.warn(`[devadidov] ${permission.reason}`);
      return false;
    }
    try {
      await writeFile(target, text, { encoding: "utf8", flag: "wx" });
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
      throw error;
    }
  });
}

// A crash in the middle leaves the old file whole: the new content becomes visible only by the rename.
async function replaceFile(
  destination: string,
  content: string | Uint8Array,
  proveWritten: (temporary: string) => Promise<void>,
): Promise<void> {
  const { target, mode } = await writtenThroughLinks(destination);
  const temporary = `${target}.${process.pid}-${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, content, { flag: "wx", flush: true });
    noteWritten(temporary, { content });
    // Not every disk has access rights to set.
    if (mode !== undefined) await chmod(temporary, mode).catch(() => {});
    await proveWritten(temporary);
    await renamePatiently(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** The file a write to `destination` reaches: a rename over a link would replace the link instead. */
async function writtenThroughLinks(destination: string): Promise<{ target: string; mode?: number }> {
  try {
    const target = await realpath(destination);
    // The rename needs no permission on the file itself, but a file made read-only is meant to stay as it is.
    await access(target, constants.W_OK);
    return { target, mode: (await stat(target)).mode & 0o777 };
  } catch (error) {
    const { dir, base } = path.parse(destination);
    if (isNotFound(error)) return { target: path.join(await realpath(dir), base) };
    throw error;
  }
}
