/** The filters of the library as a world keeps them in a file. */
export interface SavedFilters {
  search: string;
  types: string[];
  spoilerLevels: string[];
  worlds: string[];
  tags: string[];
  licenses: string[];
  fileTypes: string[];
  sortKey: string | null;
}

/** A pool of entries to draw from at random, under a name. */
export interface RandomFilterSet {
  id: string;
  name: string;
  filters: SavedFilters;
  /** Leaves out the entries that wait for their content. */
  exclude_stubs: boolean;
  created_at: string;
  /** Written by the core at every save. */
  updated_at: string;
}
