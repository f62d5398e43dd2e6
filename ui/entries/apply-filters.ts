import type { BrowserFilters } from "../store/browser-filters.ts";
import { entryIndexOf } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { SPOILER_LEVELS } from "../store/rules/spoilers.ts";

/** All that narrows the library beside its search. */
export type Narrowing = Omit<BrowserFilters, "search">;

const nothing: ReadonlySet<string> = new Set();

/** Everything but the world's files, which show only when they are asked for. */
export const NO_FILTERS: Narrowing = {
  types: nothing,
  spoilerLevels: nothing,
  worlds: nothing,
  tags: nothing,
  licenses: nothing,
  fileTypes: nothing,
};

/** The rows that pass, in their order. */
export function applyBrowserFilters<Row extends AnyEntry>(
  rows: readonly Row[],
  filters: Narrowing,
  seen: (row: Row) => AnyEntry = (row) => row,
): readonly Row[] {
  const { types, spoilerLevels, worlds } = filters;
  const tags = [...filters.tags].filter((tag) => tag !== "");
  const isNarrowed = [worlds, filters.tags, filters.licenses, filters.fileTypes].some(({ size }) => size > 0);
  return rows.filter((row) => {
    const { type } = row;
    if (types.size === 0 ? type === "asset" : !types.has(type)) return false;
    if (spoilerLevels.size > 0 && !isOfLevel(spoilerLevels, row.entry["spoiler_level"] ?? "public"))
      return false;
    if (!isNarrowed) return true;
    const { entry } = seen(row);
    if (worlds.size > 0 && !(entry["world"] && has(worlds, entry["world"]))) return false;
    if (filters.tags.size > 0 && !hasTagBelow(entry["tags"], tags)) return false;
    if (type !== "asset") return true;
    if (filters.licenses.size > 0 && !has(filters.licenses, entry["license"])) return false;
    return filters.fileTypes.size === 0 || has(filters.fileTypes, fileTypeOf(entry));
  });
}

/** No filter shows an entry with a misspelt level, so it is among the hidden ones: otherwise nobody would find it again. */
export const isOfLevel = (chosen: ReadonlySet<string>, level: unknown): boolean =>
  has(chosen, level) || (chosen.has("hidden") && !SPOILER_LEVELS.some((known) => known === level));

/** How many entries there are to look through before any other filter: files count only when they are asked for. */
export function countInLibrary(
  entries: readonly AnyEntry[],
  types: ReadonlySet<string> = NO_FILTERS.types,
): number {
  const { byType } = entryIndexOf(entries);
  const countOf = (type: string) => byType.get(type)?.length ?? 0;
  if (types.size === 0) return entries.length - countOf("asset");
  return [...types].reduce((sum, type) => sum + countOf(type), 0);
}

const has = (chosen: ReadonlySet<string>, value: unknown): boolean =>
  typeof value === "string" && chosen.has(value);

/** "places/north" lies below "places"; "placesnorth" does not. */
function hasTagBelow(tags: unknown, chosen: readonly string[]): boolean {
  return tagsOf(tags).some((tag) => chosen.some((one) => tag === one || tag.startsWith(`${one}/`)));
}

/** An entry's tags as text; whatever else stands there is no tag. */
export function tagsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((tag): tag is string => typeof tag === "string") : [];
}

const IMAGE = /^\.(png|jpe?g|gif|webp|svg)$/;

function fileTypeOf(entry: AnyEntry["entry"]): "image" | "pdf" | null {
  const path = typeof entry["file_path"] === "string" ? entry["file_path"] : entry["filename"];
  if (typeof path !== "string") return null;
  const name = path.slice(path.lastIndexOf("/") + 1);
  const dot = name.lastIndexOf(".");
  const extension = dot > 0 ? name.slice(dot).toLowerCase() : "";
  if (extension === ".pdf") return "pdf";
  return IMAGE.test(extension) ? "image" : null;
}

/** Every tag that can be chosen: those in use, and all that they lie below. */
export function expandTagPrefixes(tags: Iterable<unknown>): string[] {
  const found = new Set<string>();
  for (const tag of tags) {
    if (typeof tag !== "string") continue;
    let prefix = "";
    for (const part of tag.split("/")) {
      if (part === "") continue;
      prefix = prefix === "" ? part : `${prefix}/${part}`;
      found.add(prefix);
    }
  }
  return [...found].toSorted();
}
