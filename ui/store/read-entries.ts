import type { ParsedEntry } from "../../common/entries.ts";
import { bridge } from "../bridge/devadidov.ts";
import { entryIndexOf } from "./entry-index.ts";
import { fileIdOf, type LoadedEntry, rowKey, toLoadedEntry } from "./loaded-entry.ts";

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
  const written = await readRows(paths);
  const { byKey } = entryIndexOf(shown);
  const namesakes = new Set(written.flatMap((row) => byKey.get(rowKey(row))?.relativePath ?? []));
  for (const { relativePath } of written) namesakes.delete(relativePath);
  const rows = [...(await readRows([...namesakes])), ...written];
  const isCalledAsItsFile = (row: LoadedEntry) => row.entry.id === fileIdOf(row);
  const taken = new Set(rows.filter(isCalledAsItsFile).map(rowKey));
  return rows.map((row) => {
    const key = rowKey(row);
    if (isCalledAsItsFile(row) || !taken.has(key)) {
      taken.add(key);
      return row;
    }
    // Copies that another program made may all state the id of one that is gone. The first of them has it.
    const id = fileIdOf(row);
    return { ...row, entry: { ...row.entry, id }, rawFrontmatter: { ...row.rawFrontmatter, id } };
  });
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
