import type { SavedFilters } from "../../common/random-filter-sets.ts";

/** What the library shows of a world's entries. An empty set lets everything through. */
export interface BrowserFilters {
  search: string;
  types: ReadonlySet<string>;
  spoilerLevels: ReadonlySet<string>;
  worlds: ReadonlySet<string>;
  tags: ReadonlySet<string>;
  licenses: ReadonlySet<string>;
  fileTypes: ReadonlySet<string>;
  /** Absent means the library's own order. */
  sortKey?: string;
}

/** `readSortKey` answers undefined for an order that the library no longer knows. */
export function filterSetToBrowserFilters(
  saved: SavedFilters,
  readSortKey: (text: string) => string | undefined,
): BrowserFilters {
  const sortKey = saved.sortKey === null ? undefined : readSortKey(saved.sortKey);
  return {
    search: saved.search,
    types: new Set(saved.types),
    spoilerLevels: new Set(saved.spoilerLevels),
    worlds: new Set(saved.worlds),
    tags: new Set(saved.tags),
    licenses: new Set(saved.licenses),
    fileTypes: new Set(saved.fileTypes),
    ...(sortKey !== undefined && { sortKey }),
  };
}

export function browserFiltersToFilterSet(filters: BrowserFilters): SavedFilters {
  return {
    search: filters.search,
    types: [...filters.types],
    spoilerLevels: [...filters.spoilerLevels],
    worlds: [...filters.worlds],
    tags: [...filters.tags],
    licenses: [...filters.licenses],
    fileTypes: [...filters.fileTypes],
    sortKey: filters.sortKey ?? null,
  };
}
