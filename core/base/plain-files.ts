/**
 * How files of a world are read. A world may come from a stranger: a named pipe in it would hold up its reader for ever, and
 * a few kilobytes of an archive unpack to a text that fills the memory.
 */
import { constants, type BigIntStats, type Stats } from "node:fs";
import { open, readFile, stat } from "node:fs/promises";
import { extname, sep } from "node:path";

import { LONGEST_MARKDOWN, LONGEST_YAML } from "../../common/markdown-text.ts";
import { LARGEST_SMALL_FILE, readIfSmall, requirePlainFile } from "./quick-work.ts";

/** In bytes, by the endings of texts. YAML takes by far the longest to read. */
const LARGEST: ReadonlyMap<string, number> = new Map([
  ...[".md", ".txt", ".csv", ".svg"].map((ending) => [ending, LONGEST_MARKDOWN] as const),
  [".json", 2 * LONGEST_MARKDOWN],
  [".yaml", LONGEST_YAML],
  [".yml", LONGEST_YAML],
]);
/** It has a row for each picture of the world. */
const ASSET_MANIFEST = { name: "asset-manifest.yaml", largest: 4 * LONGEST_YAML };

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
  requireReadable(await stat(path), name ?? path.split(sep).slice(-2).join("/"));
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

export function requireReadable(facts: FileFacts, name: string): void {
  requirePlainFile(facts, name);
  if (facts.size <= LARGEST_SMALL_FILE) return;
  const largest = name.endsWith(ASSET_MANIFEST.name)
    ? ASSET_MANIFEST.largest
    : LARGEST.get(extname(name).toLowerCase());
  if (largest !== undefined && facts.size > largest) throw new TextTooLargeError(name);
}
