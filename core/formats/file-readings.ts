/**
 * Text files of a world as they were read, for whoever reads the same ones again soon: a file is only opened when its times,
 * its size or its place on the disk are not what they were.
 */
import { lstatSync, type Stats } from "node:fs";
import { resolve, sep } from "node:path";

import type { ParsedEntry } from "../../common/entries.ts";
import { readEntryFiles } from "../disk/world-file-access.ts";

/** A text, and what has been made of it. Nobody may change any of it. */
export interface FileReading {
  readonly text: string;
  entry?: ParsedEntry;
  /** The entry under its file's name, where another file has its id. */
  copy?: ParsedEntry;
}

/** By which a change of a file shows. */
export type FileFacts = Pick<Stats, "ctimeMs" | "mtimeMs" | "size" | "ino">;

/**
 * By the paths of the files, as they are asked for. To keep a large world takes as long as to read it once more, so this is
 * for what is read often.
 */
export type KnownReadings = Map<string, { reading: FileReading; facts: FileFacts }>;

/** What `readEntryFiles` answers, as readings. What is `known` is kept up to date. */
export async function readFiles(
  worldRoot: string,
  relativePaths: readonly string[],
  known?: KnownReadings,
  hasRoom?: (size: number) => boolean,
): Promise<(FileReading | null)[]> {
  const readings: (FileReading | null)[] = [];
  const changed: { path: string; index: number; facts: FileFacts | undefined }[] = [];
  for (const [index, path] of relativePaths.entries()) {
    // Taken before the file is read: should it change in between, it is read again the next time.
    const facts = known && factsOf(worldRoot, path);
    const last = known?.get(path);
    const isAsItWas = last !== undefined && facts !== undefined && isSameFile(last.facts, facts);
    readings.push(isAsItWas ? last.reading : null);
    if (!isAsItWas) changed.push({ path, index, facts });
  }
  if (changed.length === 0) return readings;
  const texts = await readEntryFiles(
    worldRoot,
    changed.map(({ path }) => path),
    hasRoom,
  );
  for (const [place, { path, index, facts }] of changed.entries()) {
    const text = texts[place] ?? null;
    if (text === null) continue;
    const reading: FileReading = { text };
    readings[index] = reading;
    if (!known || !facts || !isSettled(facts)) continue;
    const { ctimeMs, mtimeMs, size, ino } = facts;
    known.set(path, { reading, facts: { ctimeMs, mtimeMs, size, ino } });
  }
  return readings;
}

/** None for a link: what it leads to can change without it. */
export function factsOf(worldRoot: string, relativePath: string): FileFacts | undefined {
  try {
    const facts = lstatSync(worldRoot + sep + relativePath, { throwIfNoEntry: false });
    return facts?.isFile() ? facts : undefined;
  } catch {
    // Whoever reads the file meets the same.
    return undefined;
  }
}

function isSameFile(one: FileFacts, other: FileFacts): boolean {
  return (
    one.ctimeMs === other.ctimeMs &&
    one.mtimeMs === other.mtimeMs &&
    one.size === other.size &&
    one.ino === other.ino
  );
}

/** In milliseconds. No disk's clock has coarser steps. */
const LONGEST_CLOCK_STEP = 2000;

/** A file that is written twice within one step of the disk's clock can look the same after the second time. */
export function isSettled({ ctimeMs }: FileFacts): boolean {
  return Date.now() - ctimeMs > LONGEST_CLOCK_STEP;
}

/** Keeps the readings of one world until nobody has asked for them for a while. They take twice the world's own size. */
export function createReadingsKeeper(keptForMs: number, forgotten?: () => void) {
  let kept: { root: string; known: KnownReadings } | null = null;
  let end: NodeJS.Timeout | undefined;
  const forget = () => {
    clearTimeout(end);
    kept = null;
    forgotten?.();
  };
  return {
    forget,
    /** From now on the world's readings are kept. */
    keep(worldRoot: string): KnownReadings {
      const root = resolve(worldRoot);
      if (kept?.root !== root) {
        forget();
        kept = { root, known: new Map() };
      }
      clearTimeout(end);
      end = setTimeout(forget, keptForMs).unref();
      return kept.known;
    },
  };
}
