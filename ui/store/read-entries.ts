import type { ParsedEntry } from "../../common/entries.ts";
import { bridge } from "../bridge/devadidov.ts";
import { entryIndexOf } from "./entry-index.ts";
import { type LoadedEntry, rowKey, toLoadedEntry } from "./loaded-entry.ts";

/** So many files are asked for at once. */
const READS_AT_ONCE = 50;

/**
 * Entries that the core has written, as they are now. A file that states another's id is shown under that id only while the
 * other is not there, so it is read again as well: the two would be one entry on the screen.
 */
export async function readEntryRows(
  paths: readonly string[],
  shown: readonly LoadedEntry[],
): Promise<LoadedEntry[]> {
  const rows = await readRows(paths);
  const { byKey } = entryIndexOf(shown);
  const displaced = rows.flatMap((row) => {
    const namesake = byKey.get(rowKey(row))?.relativePath ?? row.relativePath;
    return namesake === row.relativePath ? [] : namesake;
  });
  return displaced.length > 0 ? [...rows, ...(await readRows(displaced))] : rows;
}

async function readRows(paths: readonly string[]): Promise<LoadedEntry[]> {
  const rows: LoadedEntry[] = [];
  for (let start = 0; start < paths.length; start += READS_AT_ONCE) {
    const portion = paths.slice(start, start + READS_AT_ONCE);
    const read = (await Promise.all(
      portion.map((path) => bridge().loadEntry(path)),
    )) as (ParsedEntry | null)[];
    rows.push(...read.flatMap((parsed) => (parsed ? toLoadedEntry(parsed) : [])));
  }
  return rows;
}
