/**
 * Entries as far as a reader chose to see them. Whatever draws a card, a tooltip or a search result asks here.
 *
 * These show more, on purpose:
 *
 *   an entry's form, the desk while one writes   the entry whole, for nobody can edit what they do not see; other
 *                                                hidden entries stay unnamed in its links and suggestions
 *   the library's own Spoilers filter            each level that is ticked there, until one leaves the library
 *   exports                                      have a level of their own, which begins at public
 *   campaigns                                    the game master sees everything, and each audience has its own level
 *   a pack in the studio                         opens only once the filter is lifted: it is sold whole
 */
import { filesOfAssets, placeOfFile } from "../../../common/hidden-pictures.ts";
import { HIDDEN_ENTRY } from "../../../common/spoiler-levels.ts";
import { recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { findEntryById } from "../entry-index.ts";
import type { EntryRecord, LoadedEntry } from "../loaded-entry.ts";
import {
  entryFieldsForThreshold,
  FIELD_SPOILERS_KEY,
  filterBySpoiler,
  spoilerVisible,
  stripSpoilerBlocks,
  type SpoilerThreshold,
} from "./spoilers.ts";

export { HIDDEN_ENTRY };
/** Stands for a text, or for a link in one, that the reader chose not to see. */
export const HIDDEN_BY_FILTER = "■ hidden by spoiler filter";

/** A file that cannot be understood may say that it is hidden, and all of its text would be shown. */
export function isEntryHidden(row: LoadedEntry, threshold: SpoilerThreshold): boolean {
  if (threshold !== "all" && row.parseErrors.length > 0) return true;
  return !spoilerVisible(row.entry["spoiler_level"], threshold);
}

type ByThreshold<Value> = Partial<Record<SpoilerThreshold, Value>>;
const visibleLists = new WeakMap<readonly LoadedEntry[], ByThreshold<readonly LoadedEntry[]>>();
const maskedLists = new WeakMap<readonly LoadedEntry[], ByThreshold<readonly LoadedEntry[]>>();
const hiddenFileSets = new WeakMap<readonly LoadedEntry[], ByThreshold<ReadonlySet<string>>>();
const maskedRows = new WeakMap<LoadedEntry, ByThreshold<LoadedEntry>>();

/** The same list for the same rows and threshold, and the given one when nothing in it is hidden. */
export function visibleEntries(
  rows: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): readonly LoadedEntry[] {
  const known = visibleLists.get(rows) ?? {};
  visibleLists.set(rows, known);
  return (known[threshold] ??= rows.some((row) => isEntryHidden(row, threshold))
    ? rows.filter((row) => !isEntryHidden(row, threshold))
    : rows);
}

/** The entry without its hidden fields and passages. For showing only: saved, it would lose them. */
export function entryForThreshold(row: LoadedEntry, threshold: SpoilerThreshold): LoadedEntry {
  const known = maskedRows.get(row) ?? {};
  maskedRows.set(row, known);
  return (known[threshold] ??= masked(row, threshold));
}

/** The places of the files whose own entry is hidden. */
export function hiddenFiles(rows: readonly LoadedEntry[], threshold: SpoilerThreshold): ReadonlySet<string> {
  const known = hiddenFileSets.get(rows) ?? {};
  hiddenFileSets.set(rows, known);
  return (known[threshold] ??= filesOfAssets(
    rows.filter((row) => row.type === "asset" && isEntryHidden(row, threshold)).map(({ entry }) => entry),
  ));
}

/** The same without the pictures that lie above the reader's level, by their own or by that of the file's entry. */
export function withVisiblePictures(
  row: LoadedEntry,
  threshold: SpoilerThreshold,
  rows: readonly LoadedEntry[],
): LoadedEntry {
  const shown = entryForThreshold(row, threshold);
  if (!("images" in shown.entry)) return shown;
  const files = hiddenFiles(rows, threshold);
  const images = filterBySpoiler(recordsIn(shown.entry["images"]), threshold).filter(
    ({ path }) => !files.has(placeOfFile(textOrEmpty(path))),
  );
  return { ...shown, entry: { ...shown.entry, images } };
}

/** The row itself where nothing is hidden, so that what was worked out from it still holds. */
function masked(row: LoadedEntry, threshold: SpoilerThreshold): LoadedEntry {
  if (!mayHideSomething(row)) return row;
  const { id, name, entry_type } = row.entry;
  const entry: EntryRecord = { ...entryFieldsForThreshold(row.entry, threshold), id, name, entry_type };
  const body = stripSpoilerBlocks(row.body, threshold);
  const isWhole = body === row.body && Object.keys(row.entry).every((key) => entry[key] === row.entry[key]);
  return isWhole ? row : { ...row, entry, body };
}

/** Most entries hide nothing, and a search asks for every one of them while somebody waits. */
function mayHideSomething({ entry, body }: LoadedEntry): boolean {
  return FIELD_SPOILERS_KEY in entry || body.includes("\r") || hasMarkup(body) || hasMarkup(entry);
}

function hasMarkup(value: unknown): boolean {
  if (typeof value === "string") return value.includes("[spoiler:");
  if (typeof value !== "object" || value === null) return false;
  for (const key in value) if (hasMarkup((value as Record<string, unknown>)[key])) return true;
  return false;
}

/** For a view of many entries: the hidden ones left out, the others without what is hidden in them. Never to be saved. */
export function entriesForThreshold(
  rows: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): readonly LoadedEntry[] {
  const known = maskedLists.get(rows) ?? {};
  maskedLists.set(rows, known);
  return (known[threshold] ??= visibleEntries(rows, threshold).map((row) =>
    entryForThreshold(row, threshold),
  ));
}

/** What an entry is called where something else refers to it; undefined when no entry has the id. */
export function shownEntryName(
  entries: readonly LoadedEntry[],
  id: string,
  threshold: SpoilerThreshold,
  type?: string,
): string | undefined {
  const row = findEntryById(entries, id, type);
  if (!row) return undefined;
  return isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name || id;
}
