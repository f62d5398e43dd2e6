// The core's door to a file that a caller names by a world-relative path. The path is confined before the disk is
// touched, and "no file there" is never confused with "the file could not be read".

import { isFilledText } from "../../common/unknown-values.ts";
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import {
  access,
  chmod,
  constants,
  lstat,
  mkdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import path from "node:path";
import { withSystemWriteSlot } from "./system-write-quiesce.ts";
import { systemWriteAllowed } from "./system-writers.ts";
import { canReach } from "../base/file-presence.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";

export class PathEscapeError extends Error {
  constructor(relativePath: string) {
    super(`path "${relativePath}" escapes the doverodiz root`);
    this.name = "PathEscapeError";
  }
}

/** `unprovable` means the path could not be examined: never take it for free. */
export type SlotOccupancy = "free" | "occupied" | "unprovable";

/** The absolute path, proven by text to lie inside the world. Links inside the world are followed by whoever uses it. */
export function resolveInsideRoot(worldRoot: string, relativePath: string): string {
  const root = path.resolve(worldRoot);
  const target = path.resolve(root, relativePath);
  const inside = root.endsWith(path.sep) ? root : root + path.sep;
  if (target !== root && !target.startsWith(inside)) throw new PathEscapeError(relativePath);
  return target;
}

/**
 * The absolute path of a file that an intent, a record or the page names; null for whatever is no file below the world's
 * root. Nothing is presumed of its type.
 */
export function confinedFullPath(worldRoot: string, relativePath: unknown): string | null {
  if (!isFilledText(relativePath) || relativePath.includes("\0")) return null;
  if (path.isAbsolute(relativePath) || /^[a-z]:/i.test(relativePath)) return null;
  const root = path.resolve(worldRoot);
  const target = path.resolve(root, relativePath);
  const way = path.relative(root, target);
  // A name such as "..notes.png" is refused with the ways out: nothing of ours begins like that.
  return way === "" || way.startsWith("..") || path.isAbsolute(way) ? null : target;
}

/** For showing a file. Bytes that are not UTF-8 become U+FFFD, so no save may be built on this text. */
export async function readEntryFile(worldRoot: string, relativePath: string): Promise<string | null> {
  return (await readEntryFileBytes(worldRoot, relativePath))?.toString("utf8") ?? null;
}

/** A read that takes longer waits for a disk; any other comes out of the system's cache. */
const SLOW_READ_MS = 4;

/**
 * What `readEntryFile` answers for each of a few dozen files. Node's threads cost several times what it takes to read a
 * small file from the system's cache, so those are read on the spot. After the first slow one the others are read side
 * by side: the core has more to do than to wait for a disk.
 */
export async function readEntryFiles(
  worldRoot: string,
  relativePaths: readonly string[],
): Promise<(string | null)[]> {
  const texts: (string | null)[] = [];
  for (const relativePath of relativePaths) {
    const started = performance.now();
    texts.push(readEntryFileAtOnce(worldRoot, relativePath));
    if (performance.now() - started > SLOW_READ_MS) break;
  }
  const others = relativePaths.slice(texts.length);
  return [...texts, ...(await Promise.all(others.map((file) => readEntryFile(worldRoot, file))))];
}

function readEntryFileAtOnce(worldRoot: string, relativePath: string): string | null {
  try {
    return readFileSync(resolveInsideRoot(worldRoot, relativePath), "utf8");
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** For a save that will replace the text: a file that is not UTF-8 raises `UndecodableTextError`. */
export async function readEntryFileStrictly(worldRoot: string, relativePath: string): Promise<string | null> {
  const bytes = await readEntryFileBytes(worldRoot, relativePath);
  return bytes === null ? null : decodeUtf8Strictly(bytes, relativePath);
}

export async function readEntryFileBytes(worldRoot: string, relativePath: string): Promise<Buffer | null> {
  const target = resolveInsideRoot(worldRoot, relativePath);
  try {
    return await readFile(target);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

export async function writeEntryFile(worldRoot: string, relativePath: string, text: string): Promise<void> {
  await replaceFile(resolveInsideRoot(worldRoot, relativePath), text);
}

export async function writeEntryFileBytes(
  worldRoot: string,
  relativePath: string,
  bytes: Uint8Array,
): Promise<void> {
  await replaceFile(resolveInsideRoot(worldRoot, relativePath), bytes);
}

/** Whether a new file may take this path. Anything that stands there counts, a link to nothing included. */
export async function entrySlotOccupancy(worldRoot: string, relativePath: string): Promise<SlotOccupancy> {
  const target = resolveInsideRoot(worldRoot, relativePath);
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
async function replaceFile(destination: string, content: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(destination), { recursive: true });
  const { target, mode } = await writtenThroughLinks(destination);
  const temporary = `${target}.${process.pid}-${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, content, { flag: "wx", flush: true });
    if (mode !== undefined) await chmod(temporary, mode);
    await rename(temporary, target);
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
    if (isNotFound(error)) return { target: destination };
    throw error;
  }
}

function isNotFound(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === "ENOENT";
}
