// The pools that the random pick of a world can draw from again: `random-filter-sets.json`.

import type { RandomFilterSet, SavedFilters } from "../../common/random-filter-sets.ts";
import { isFilledText, isMapping, isText, isTextList } from "../../common/unknown-values.ts";
import { isDateTimeText, readRecord } from "./record-rules.ts";
import type { RecordRules } from "./record-rules.ts";
import { deriveUniqueId } from "./unique-id.ts";
import { editVersionedList, readVersionedList } from "./versioned-list-file.ts";
import type { VersionedListFormat } from "./versioned-list-file.ts";

const FILTERS: RecordRules<SavedFilters> = {
  search: isText,
  types: isTextList,
  spoilerLevels: isTextList,
  worlds: isTextList,
  tags: isTextList,
  licenses: isTextList,
  fileTypes: isTextList,
  sortKey: (value) => value === null || isText(value),
};
const SET: RecordRules<RandomFilterSet> = {
  id: isFilledText,
  name: isFilledText,
  filters: (value) => readRecord(value, FILTERS) !== null,
  exclude_stubs: (value) => typeof value === "boolean",
  created_at: isDateTimeText,
  updated_at: isDateTimeText,
};
const FILE = "random-filter-sets.json";
const FORMAT: VersionedListFormat<RandomFilterSet> = {
  name: "random-filter-sets",
  language: "JSON",
  listKey: "sets",
  // Taken with every key that it carries: a save sends the whole set back.
  readItem: (element) => (readRecord(element, SET) ? (element as RandomFilterSet) : null),
  dropped: { one: "set(s)", many: "set(s)" },
  identity: { field: "id", none: "<unnamed>" },
};

/** In the order in which they were first saved. Never fails. */
export async function listSets(root: string): Promise<RandomFilterSet[]> {
  return (await readVersionedList(root, FILE, FORMAT)).items;
}

/** A set with an empty id is new and gets one from its name. Answers all sets. */
export function upsertSet(
  root: string,
  filterSet: Omit<RandomFilterSet, "updated_at">,
): Promise<RandomFilterSet[]> {
  return editVersionedList(root, FILE, FORMAT, (sets) => {
    const id = filterSet.id === "" ? deriveUniqueId(filterSet.name, sets, "random-set") : filterSet.id;
    const stored = { ...filterSet, id, updated_at: new Date().toISOString() };
    if (!readRecord(stored, SET))
      throw new Error("The filter set was not saved: it has no name, or its filters are incomplete.");
    return (list) => {
      const place = list.findIndex(isSet(id));
      return place < 0 ? [...list, stored] : list.with(place, stored);
    };
  });
}

/** Answers the sets that are left. */
export function deleteSet(root: string, id: string): Promise<RandomFilterSet[]> {
  const isDeleted = isSet(id);
  return editVersionedList(root, FILE, FORMAT, (sets) =>
    sets.some(isDeleted) ? (list) => list.filter((element) => !isDeleted(element)) : null,
  );
}

const isSet =
  (id: string) =>
  (element: unknown): boolean =>
    isMapping(element) && element["id"] === id;
