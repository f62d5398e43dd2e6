import { groupBy } from "../../common/groups.ts";
import { firstFreeFile } from "../../common/new-ids.ts";
import { lazyMap } from "./lazy-map.ts";
import { entryKey, fileIdOf, rowKey, type AnyEntry, type LoadedEntry } from "./loaded-entry.ts";

/** Quick ways to the rows of one state of the world. */
export interface EntryIndex<Row = LoadedEntry> {
  byKey: ReadonlyMap<string, Row>;
  /** Ids are unique within a type only. */
  byId: ReadonlyMap<string, readonly Row[]>;
  byType: ReadonlyMap<string, readonly Row[]>;
}

const indexes = new WeakMap<readonly AnyEntry[], EntryIndex<AnyEntry>>();
/** All entries, and those that the spoiler filter shows. */
let latest: readonly (readonly AnyEntry[])[] = [];
/** Most saves change a few rows in their places. */
const MOST_REPLACED = 20;

/** Made once for each list of rows, which is never changed in place. */
export function entryIndexOf<Row extends AnyEntry>(entries: readonly Row[]): EntryIndex<Row> {
  const known = indexes.get(entries);
  if (known) return known as EntryIndex<Row>;
  const before = latest.find((rows) => placesReplaced(rows, entries) !== null);
  const index = (before && indexAfterSave(before, entries)) ?? newIndex(entries);
  indexes.set(entries, index);
  latest = [entries, ...latest.filter((rows) => rows !== before)].slice(0, 2);
  return index as EntryIndex<Row>;
}

/** The library shows its first cards by the types alone. */
function newIndex(entries: readonly AnyEntry[]): EntryIndex<AnyEntry> {
  return {
    byKey: lazyMap(() => new Map(entries.map((row) => [rowKey(row), row]))),
    byId: lazyMap(() => groupBy(entries, (row) => row.entry.id)),
    byType: lazyMap(() => groupBy(entries, (row) => row.type)),
  };
}

/** Null when there are more than a few. */
function placesReplaced(before: readonly AnyEntry[], entries: readonly AnyEntry[]): number[] | null {
  if (before.length !== entries.length) return null;
  const places: number[] = [];
  for (let place = 0; place < entries.length; place += 1) {
    if (entries[place] !== before[place] && places.push(place) > MOST_REPLACED) return null;
  }
  return places;
}

/** Null when an entry has another id or type now, or shares them. */
function indexAfterSave(
  before: readonly AnyEntry[],
  entries: readonly AnyEntry[],
): EntryIndex<AnyEntry> | null {
  const known = indexes.get(before);
  if (!known) return null;
  const byKey = new Map(known.byKey);
  const byId = new Map(known.byId);
  const byType = new Map(known.byType);
  for (const place of placesReplaced(before, entries) ?? []) {
    const [old, row] = [before[place]!, entries[place]!];
    const key = rowKey(row);
    if (rowKey(old) !== key || known.byKey.get(key) !== old) return null;
    const replaced = (rows: readonly AnyEntry[] = []) => rows.with(rows.indexOf(old), row);
    byKey.set(key, row);
    byId.set(row.entry.id, replaced(byId.get(row.entry.id)));
    byType.set(row.type, replaced(byType.get(row.type)));
  }
  return { byKey, byId, byType };
}

/**
 * The entries that a link's id can mean: several where types share it. In older worlds a picture can have the id of the
 * person it shows, and the link means the person.
 */
export function entriesMeantBy<Row extends AnyEntry>(entries: readonly Row[], id: string): readonly Row[] {
  const { byId } = entryIndexOf(entries);
  // An id that was copied from a file's name on a Mac keeps its accents apart.
  const rows = byId.get(id) ?? byId.get(id.normalize()) ?? [];
  const written = rows.filter((row) => row.type !== "asset");
  return written.length > 0 ? written : rows;
}

/** The entry that a link's id names: the first of them. */
export function findEntryById<Row extends AnyEntry>(
  entries: readonly Row[],
  id: string,
  type?: string,
): Row | undefined {
  if (type !== undefined) return entryIndexOf(entries).byKey.get(entryKey(type, id));
  return entriesMeantBy(entries, id)[0];
}

/**
 * The entry that a field's link names: one of the types that the field is for, or else whatever has the id, for a field
 * may hold what it should not.
 */
export function findLinkedEntry<Row extends AnyEntry>(
  entries: readonly Row[],
  id: string,
  types: readonly string[] = [],
): Row | undefined {
  for (const type of types) {
    const row = findEntryById(entries, id, type);
    if (row) return row;
  }
  return findEntryById(entries, id);
}

/** Whether a new entry of the type can have the id. Two that differ in case only are one file on most computers. */
export function isFreeEntryId(entries: readonly AnyEntry[], type: string, id: string): boolean {
  if (!takenNamesOf(entries).has(id.toLowerCase())) return true;
  const rows = entryIndexOf(entries).byType.get(type) ?? [];
  return !rows.some((row) => namesOf(row).includes(id.toLowerCase()));
}

/**
 * The wanted id, or the first of `-2`, `-3` … that no entry has. A link says no type: an entry that took the id of one of
 * another type would get the links to that one, or lose its own.
 */
export function freeEntryId(
  entries: readonly AnyEntry[],
  wanted: string,
  alsoTaken: readonly string[] = [],
): string {
  const [taken, also] = [takenNamesOf(entries), new Set(alsoTaken.map((id) => id.toLowerCase()))];
  return freeStubId(wanted, (id) => taken.has(id.toLowerCase()) || also.has(id.toLowerCase()));
}

/** What stands in an entry that was made for its name alone, until somebody writes it. */
export const STUB_BODY = "_stub: to fill in._\n";

/** The same for whoever names many entries at once, and knows what is taken. */
export function freeStubId(wanted: string, isTaken: (id: string) => boolean): string {
  return firstFreeFile(wanted || "entry", isTaken);
}

const namesOf = (row: AnyEntry): string[] => [row.entry.id.toLowerCase(), fileIdOf(row).toLowerCase()];

const takenNames = new WeakMap<readonly AnyEntry[], ReadonlySet<string>>();

/** A dialog asks again at every letter of a name. */
function takenNamesOf(entries: readonly AnyEntry[]): ReadonlySet<string> {
  const known = takenNames.get(entries) ?? new Set(entries.flatMap(namesOf));
  takenNames.set(entries, known);
  return known;
}
