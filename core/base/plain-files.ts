/**
 * How files of a world are read. A world may come from a stranger: a named pipe in it would hold up its reader for ever, and
 * a few kilobytes of an archive unpack to a text that fills the memory.
 */
import { constants, type BigIntStats, type Stats } from "node:fs";
import { open, readFile, stat } from "node:fs/promises";
import { extname, sep } from "node:path";

import {
  LONGEST_MARKDOWN,
  LONGEST_YAML,
  parseMarkdownUncached,
  TOO_LONG,
} from "../../common/markdown-text.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { LARGEST_SMALL_FILE, readIfSmall, requirePlainFile } from "./quick-work.ts";

/** In bytes, by the endings of texts. YAML takes by far the longest to read. */
const LARGEST: ReadonlyMap<string, number> = new Map([
  ...[".md", ".txt", ".csv", ".svg"].map((ending) => [ending, LONGEST_MARKDOWN] as const),
  [".json", 2 * LONGEST_MARKDOWN],
  [".yaml", LONGEST_YAML],
  [".yml", LONGEST_YAML],
]);
/** Here lie lists that grow with the world, such as those of its pictures and of its entries from packs. */
const LONG_LIST = /(?:^|[\\/])_(?:world|config|enums)[\\/].*\.yaml$/;

/** In bytes, of a text that is read from this place. */
export function largestAt(path: string): number {
  if (LONG_LIST.test(path)) return 4 * LONGEST_YAML;
  return LARGEST.get(extname(path).toLowerCase()) ?? Infinity;
}

/** Not even read. */
export class TextTooLargeError extends Error {
  constructor(name: string) {
    super(
      `${name} is too large for Tavro. Divide it into smaller files, or move it out of the world's folder.`,
    );
    this.name = "TextTooLargeError";
  }
}

/**
 * As Node's `readFile`, for an ordinary file of a size that its kind may have. A folder, a pipe or a device is an error.
 * `name` is how the person knows the file.
 */
export async function readPlainFile(path: string, name?: string): Promise<Buffer> {
  const small = await readIfSmall(path);
  if (small) return small;
  requireReadable(await stat(path), name ?? shortName(path), path);
  return readFile(path);
}

/** At most `length` bytes. */
export async function readBeginning(path: string, length: number): Promise<Buffer> {
  // Opening a named pipe would otherwise wait for its writer.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    requirePlainFile(await file.stat(), path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

export async function readPlainText(path: string): Promise<string> {
  return (await readPlainFile(path)).toString("utf8");
}

export type FileFacts = Pick<Stats | BigIntStats, "isFile" | "size">;

export function requireReadable(facts: FileFacts, name: string, path = name): void {
  requirePlainFile(facts, name);
  if (facts.size > LARGEST_SMALL_FILE && facts.size > largestAt(path)) throw new TextTooLargeError(name);
}

/**
 * Whatever writes a text asks here before it begins: one that cannot be read again is lost, and the save of it could never be
 * proven. Bytes are copies of what lies elsewhere.
 */
export function requireReadableAt(path: string, content: string | Uint8Array): void {
  if (typeof content !== "string") return;
  const isTooLong = Buffer.byteLength(content) > largestAt(path);
  const problem = isTooLong ? TOO_LONG : problemInValues(path, content);
  const isTooDeep = problem?.includes("nesting exceeded");
  if (!isTooDeep && problem !== TOO_LONG) return;
  const what = isTooDeep ? "hold lists within lists that are deeper" : "be larger";
  throw new Error(`With this change, ${shortName(path)} would ${what} than Tavro can read`);
}

/** Our writer begins each further level of a value up to two columns to the right, and the reader allows some 300. */
const MAY_BE_TOO_DEEP = /^[ -]{250}/m;

/** Reads only what may be too much for the reader. Null for what it understands. */
function problemInValues(path: string, text: string): string | null {
  const isDeep = MAY_BE_TOO_DEEP.test(text);
  if (path.endsWith(".md") && (isDeep || text.length > LONGEST_YAML))
    return parseMarkdownUncached(text).parseErrors[0] ?? null;
  try {
    if (isDeep && path.endsWith(".yaml")) yamlCompat.load(text);
    return null;
  } catch (error) {
    return messageOf(error);
  }
}

/** The text of a list that only grows, of `largest` bytes at most: the oldest items are left out then. */
export function textOfNewest<Item>(
  items: readonly Item[],
  textOf: (items: readonly Item[]) => string,
  largest: number,
): { text: string; kept: readonly Item[] } {
  const text = textOf(items);
  if (items.length === 0 || Buffer.byteLength(text) <= largest) return { text, kept: items };
  // More than one at a time, or every further item would take as long.
  return textOfNewest(items.slice(Math.ceil(items.length / 10)), textOf, largest);
}

function shortName(path: string): string {
  return path.split(sep).slice(-2).join("/");
}
