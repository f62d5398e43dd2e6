import type { AnyEntry } from "./loaded-entry.ts";
import { foldForSearch } from "./rules/folded-text.ts";

interface SearchableEntry {
  name: string;
  /** All that an entry is called: its name, other names, file name and tags. */
  names: string;
}

/** Rows are never changed in place, so each is folded once in its life and not at every key press. */
const searchable = new WeakMap<AnyEntry, SearchableEntry>();

function searchableOf(row: AnyEntry): SearchableEntry {
  const known = searchable.get(row);
  if (known) return known;
  const { name, id } = row.entry;
  const others = [row.entry["aliases"], row.entry["tags"]].flat().filter((one) => typeof one === "string");
  const folded = { name: foldForSearch(name), names: foldForSearch([name, id, ...others].join("\n")) };
  searchable.set(row, folded);
  return folded;
}

/**
 * The entries whose names hold every word of the query, those first whose own name begins with it. Their order is kept
 * otherwise, and an empty query finds them all.
 */
export function searchEntries<Row extends AnyEntry>(
  entries: readonly Row[],
  query: string,
  seen: (row: Row) => AnyEntry = (row) => row,
): readonly Row[] {
  const wanted = foldForSearch(query.trim());
  if (wanted === "") return entries;
  const words = wanted.split(/\s+/);
  const starting: Row[] = [];
  const others: Row[] = [];
  for (const row of entries) {
    // Other names and tags may be hidden one by one, and then find nothing.
    const { name, names } = searchableOf(seen(row));
    if (!words.every((word) => names.includes(word))) continue;
    (name.startsWith(wanted) ? starting : others).push(row);
  }
  return [...starting, ...others];
}
