/** The query by which a rule finds the entries that it governs: the library's filters, as a rule's file keeps them. */
import type { SavedFilters } from "../../../common/random-filter-sets.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { applyBrowserFilters } from "../../entries/apply-filters.ts";
import { DEFAULT_SORT_KEY, readSortKey, sortRows } from "../../entries/sort-keys.ts";
import { filterSetToBrowserFilters } from "../../store/browser-filters.ts";
import { searchEntries } from "../../store/entry-search.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";

export type LiveQuery = SavedFilters;

const LISTS = ["types", "spoilerLevels", "worlds", "tags", "licenses", "fileTypes"] as const;

/** Null for a value that is no query. What a query leaves out narrows nothing. */
export function readLiveQuery(value: unknown): LiveQuery | null {
  if (!isMapping(value)) return null;
  const { search = "", sortKey = null } = value;
  if (typeof search !== "string" || (sortKey !== null && typeof sortKey !== "string")) return null;
  const lists = LISTS.map((key) => [key, value[key] ?? []] as const);
  if (!lists.every(([, list]) => Array.isArray(list) && list.every((item) => typeof item === "string"))) {
    return null;
  }
  return { ...(Object.fromEntries(lists) as Record<(typeof LISTS)[number], string[]>), search, sortKey };
}

/** Whether it narrows anything; a query that finds every entry governs none. */
export function isActiveQuery(query: LiveQuery): boolean {
  return query.search.trim() !== "" || LISTS.some((key) => query[key].length > 0);
}

export function matchLiveQuery<Row extends AnyEntry>(
  query: LiveQuery,
  entries: readonly Row[],
  { exceptId, schemas }: { exceptId: string; schemas: readonly Schema[] },
): readonly Row[] {
  const filters = filterSetToBrowserFilters(query, readSortKey);
  const found = applyBrowserFilters(searchEntries(entries, filters.search), filters);
  const others = found.filter((row) => row.entry.id !== exceptId);
  return sortRows(others, filters.sortKey ?? DEFAULT_SORT_KEY, { schemas, calendar: undefined });
}
