import { useCallback, useDeferredValue, useEffect, useMemo, useState } from "react";
import { useSearchParams } from "react-router";

import type { Schema } from "../../../common/schemas.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { searchEntries } from "../../store/entry-search.ts";
import type { AnyEntry, LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { type SpoilerThreshold, spoilerVisible } from "../../store/rules/spoilers.ts";
import { isEntryHidden, shownEntry, visibleEntries, type Reader } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { recallView, rememberView, useRememberedSearch } from "../../store/view-memory.ts";
import { useLoaded } from "../../store/world-data.ts";
import { applyBrowserFilters, isOfLevel, NO_FILTERS, type Narrowing } from "../../entries/apply-filters.ts";
import { sortRows, usableSortKey, type SortContext } from "../../entries/sort-keys.ts";
import { tagsToChoose } from "./filter-menus.tsx";

export interface Library {
  /** Those that the reader chose to see. */
  entries: readonly LoadedEntry[];
  /** How many more the world has. */
  hiddenCount: number;
  /** The entries to show, in order. While one types they lag behind the filters rather than holding up the keys. */
  rows: readonly LoadedEntry[];
  search: string;
  /** Stays the same object while only the search changes. */
  filters: Narrowing;
  /** The filters that `rows` answers to. */
  shownFilters: Narrowing;
  changeSearch: (search: string) => void;
  changeFilters: (change: Partial<Narrowing>) => void;
  /** Shows all entries again. */
  clearFilters: () => void;
  /** The entry types with entries, each with how many it has. */
  types: readonly { schema: Schema; count: number }[];
  /** The one chosen type. */
  onlySchema: Schema | undefined;
}

/** The types and worlds stand in the address, so that links lead to them; the rest is remembered for a coming back. */
type KeptFilters = Omit<Narrowing, "types" | "worlds">;
const FILTERS_KEY = "library filters";
const SEARCH_KEY = "library search";

export function useLibrary(): Library {
  useLoaded(useCalendarsStore);
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  const schemas = useSchemasStore((state) => state.schemas);
  const reader = useReader();
  const { entries: all, threshold } = reader;
  const { filters, changeFilters } = useFilters(reader);
  const { spoilerLevels } = filters;
  const entries = useMemo(
    () => entriesAskedFor(all, threshold, spoilerLevels),
    [all, threshold, spoilerLevels],
  );
  const [search, changeSearch] = useRememberedSearch(SEARCH_KEY);

  const shownFilters = useDeferredValue(filters);
  const deferred = useDeferredValue(entries);
  const lastReader = useDeferredValue(reader);
  /** Who asks for hidden entries is to find them by what they hold. */
  const seen = useCallback(
    (row: LoadedEntry): AnyEntry =>
      isEntryHidden(row, lastReader.threshold) ? row : shownEntry(row, lastReader),
    [lastReader],
  );
  // The way to a first entry's page would otherwise pass a library in which "nothing matches".
  const shownEntries = deferred.length === 0 ? entries : deferred;
  const onlySchema = onlyTypeOf(filters, schemas);
  const sortKey = usableSortKey(shownFilters.sortKey, onlyTypeOf(shownFilters, schemas));
  // It comes a moment after the first cards, and a large world is not to be sorted again for nothing.
  const sortCalendar = sortKey.startsWith("field:") ? calendar : undefined;
  const sorted = useMemo(
    () =>
      sortRows(shownEntries, sortKey, {
        schemas,
        calendar: sortCalendar,
        seen,
      } satisfies SortContext<LoadedEntry>),
    [shownEntries, sortKey, schemas, sortCalendar, seen],
  );
  const narrowed = useMemo(
    () => applyBrowserFilters(sorted, shownFilters, seen),
    [sorted, shownFilters, seen],
  );
  const rows = useMemo(() => searchEntries(narrowed, search, seen), [narrowed, search, seen]);

  useEffect(() => prepareSearch(entries, seen), [entries, seen]);

  const types = useMemo(() => {
    const { byType } = entryIndexOf(entries);
    return schemas
      .map((schema) => ({ schema, count: byType.get(schema.id)?.length ?? 0 }))
      .filter(({ schema, count }) => count > 0 || filters.types.has(schema.id));
  }, [entries, schemas, filters.types]);

  const clearFilters = useCallback(() => {
    changeSearch("");
    // The order is no filter, and stays.
    changeFilters(NO_FILTERS);
  }, [changeSearch, changeFilters]);

  return {
    entries,
    hiddenCount: all.length - entries.length,
    rows,
    search,
    filters,
    shownFilters,
    changeSearch,
    changeFilters,
    clearFilters,
    types,
    onlySchema,
  };
}

/**
 * What the spoiler filter lets through, and every level that is ticked in the library's own filter: that is how an owner
 * gets at a hidden entry without showing all the others everywhere.
 */
function entriesAskedFor(
  all: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
  levels: ReadonlySet<string>,
): readonly LoadedEntry[] {
  const isAskedFor = ({ spoiler_level: level }: LoadedEntry["entry"]) =>
    level !== undefined && level !== null && isOfLevel(levels, level);
  if (!levels.has("hidden") && [...levels].every((level) => spoilerVisible(level, threshold)))
    return visibleEntries(all, threshold);
  return all.filter((row) => !isEntryHidden(row, threshold) || isAskedFor(row.entry));
}

/** Has the names read for the search while nobody waits, so that the first letter is as quick as the next. */
function prepareSearch(entries: readonly LoadedEntry[], seen: (row: LoadedEntry) => AnyEntry): () => void {
  const portion = 200;
  let done = 0;
  let request = 0;
  const goOn = (time: IdleDeadline) => {
    while (done < entries.length && time.timeRemaining() > 2) {
      searchEntries(entries.slice(done, done + portion), "a", seen);
      done += portion;
    }
    if (done < entries.length) request = requestIdleCallback(goOn);
  };
  if (typeof requestIdleCallback === "function") request = requestIdleCallback(goOn);
  return () => request && cancelIdleCallback(request);
}

function onlyTypeOf({ types }: Narrowing, schemas: readonly Schema[]): Schema | undefined {
  const [only] = types;
  return types.size === 1 && only !== undefined ? schemaOf(schemas, only) : undefined;
}

function useFilters(reader: Reader): Pick<Library, "filters" | "changeFilters"> {
  const { entries, threshold } = reader;
  const [address, setAddress] = useSearchParams();
  const [kept, setKept] = useState<KeptFilters>(() => {
    const remembered = recallView<KeptFilters>(FILTERS_KEY) ?? NO_FILTERS;
    // Whoever asked for what is hidden may come back with company.
    const levels = new Set([...remembered.spoilerLevels].filter((level) => spoilerVisible(level, threshold)));
    if (levels.size < remembered.spoilerLevels.size) rememberView(SEARCH_KEY, undefined);
    const { tags } = remembered;
    const offered = new Set(threshold === "all" || tags.size === 0 ? tags : tagsToChoose(entries, reader));
    const shownTags = new Set([...tags].filter((tag) => offered.has(tag)));
    return { ...remembered, spoilerLevels: levels, tags: shownTags };
  });
  useEffect(() => rememberView(FILTERS_KEY, kept), [kept]);
  const filters = useMemo<Narrowing>(
    () => ({ ...kept, types: new Set(address.getAll("type")), worlds: new Set(address.getAll("world")) }),
    [kept, address],
  );

  const changeFilters = useCallback(
    ({ types, worlds, ...others }: Partial<Narrowing>) => {
      setKept((before) => ({ ...before, ...others }));
      if (!types && !worlds) return;
      setAddress(
        (before) => {
          const after = new URLSearchParams(before);
          if (types) replaceAll(after, "type", types);
          if (worlds) replaceAll(after, "world", worlds);
          return after;
        },
        // Back leads out of the library, not through everything that was tried in it.
        { replace: true },
      );
    },
    [setAddress],
  );
  return { filters, changeFilters };
}

function replaceAll(address: URLSearchParams, name: string, values: ReadonlySet<string>): void {
  address.delete(name);
  for (const value of values) address.append(name, value);
}
