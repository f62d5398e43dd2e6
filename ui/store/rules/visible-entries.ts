/**
 * Entries as far as a reader chose to see them. Whatever shows an entry takes a `ShownEntry`, which only this file makes.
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
import type { RemovedSecrets } from "../../../common/bin.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { filesOfAssets, placeOfFile, withoutPicturesIn } from "../../../common/hidden-pictures.ts";
import { withLinksHidden } from "../../../common/page-links.ts";
import {
  closedLists,
  NO_CLOSED_LISTS,
  shownFields,
  withItems,
  withoutHiddenItems,
  withoutItemsOfOthers,
  type ClosedLists,
} from "../../../common/shown-fields.ts";
import { HIDDEN_ENTRY, SPOILER_LEVELS, type SpoilerLevel } from "../../../common/spoiler-levels.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { entryIndexOf, findEntryById, findLinkedEntry } from "../entry-index.ts";
import type { AnyEntry, EntryRecord, LoadedEntry, SHOWN } from "../loaded-entry.ts";
import { FIELD_SPOILERS_KEY, spoilerVisible, stripSpoilerBlocks, type SpoilerThreshold } from "./spoilers.ts";
import { isEmptyValue } from "./stored-values.ts";

export { HIDDEN_ENTRY };
/** Stands for a text, or for a link in one, that the reader chose not to see. */
export const HIDDEN_BY_FILTER = "■ hidden by spoiler filter";

/** An entry without what its reader chose not to see. One that is hidden whole has kept neither its name nor a word. */
export interface ShownEntry extends AnyEntry {
  readonly [SHOWN]: true;
  /** The fields of which nothing is left, and `body`: a page says that something is there. */
  readonly withheld?: readonly string[];
}

/** Whose eyes something is drawn for. */
export interface Reader {
  /** All of the world's entries, the hidden ones too: what they hide, others must not tell. */
  entries: readonly LoadedEntry[];
  threshold: SpoilerThreshold;
}

/** A file that cannot be understood may say that it is hidden, and all of its text would be shown. */
export function isEntryHidden(row: AnyEntry, threshold: SpoilerThreshold): boolean {
  if (threshold !== "all" && row.parseErrors.length > 0) return true;
  return !spoilerVisible(row.entry["spoiler_level"], threshold);
}

/** Worked out once for each row, or list of rows, and threshold: neither is ever changed in place. */
function kept<Subject extends object, Answer>(
  workOut: (subject: Subject, threshold: SpoilerThreshold) => Answer,
): typeof workOut {
  const known = new WeakMap<Subject, Partial<Record<SpoilerThreshold, Answer>>>();
  return (subject, threshold) => {
    const answers = known.get(subject) ?? {};
    known.set(subject, answers);
    return (answers[threshold] ??= workOut(subject, threshold));
  };
}

/** Whole rows, for counting, naming and editing: those that are not hidden. The given list when none is. */
export const visibleEntries = kept((rows: readonly AnyEntry[], threshold) =>
  rows.some((row) => isEntryHidden(row, threshold))
    ? rows.filter((row) => !isEntryHidden(row, threshold))
    : rows,
) as <Row extends AnyEntry>(rows: readonly Row[], threshold: SpoilerThreshold) => readonly Row[];

/** What some entries hide and others would tell, and what was left of those. */
interface Secrets {
  key: string;
  /** The places of the files whose own entry is hidden. */
  files: ReadonlySet<string>;
  closed: ClosedLists;
  rows: WeakMap<ShownEntry, ShownEntry>;
  lists: WeakMap<readonly LoadedEntry[], readonly ShownEntry[]>;
}

const latest: Partial<Record<SpoilerThreshold, Secrets>> = {};

/** The same after most saves, so that what was worked out from the rows still holds. */
export const secretsOf = kept((entries: readonly LoadedEntry[], threshold): Secrets => {
  const { byType } = entryIndexOf(entries);
  const fieldsOf = (rows: readonly LoadedEntry[] = []) => rows.map(({ entry }) => entry);
  const hiddenAssets = byType.get("asset")?.filter((row) => isEntryHidden(row, threshold));
  const files = filesOfAssets(fieldsOf(hiddenAssets));
  const closed = closedLists((type) => fieldsOf(byType.get(type)), threshold);
  const key = JSON.stringify([[...files], ...[...closed].map(([list, ids]) => [list, ...ids])]);
  const before = latest[threshold];
  if (before?.key === key) return before;
  return (latest[threshold] = { key, files, closed, rows: new WeakMap(), lists: new WeakMap() });
});

export const hiddenFiles = (
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): ReadonlySet<string> => secretsOf(entries, threshold).files;

const withoutPictures = <Fields extends FrontMatter>(fields: Fields, files: ReadonlySet<string>): Fields =>
  withItems(fields, "images", ({ path }) => !files.has(placeOfFile(textOrEmpty(path))));

/** Whether a field's value has a hidden picture, tie or office among others. Another version of the value would tell it. */
export function hidesItem(key: string, value: unknown, { entries, threshold }: Reader): boolean {
  if (threshold === "all") return false;
  const { files, closed } = secretsOf(entries, threshold);
  const fields = { [key]: value };
  return withoutPictures(withoutHiddenItems(fields, threshold, closed), files) !== fields;
}

/** The row itself where nothing is hidden, so that what was worked out from it still holds. */
export function shownEntry(row: AnyEntry, { entries, threshold }: Reader): ShownEntry {
  const own = withoutOwnSecrets(row, threshold);
  const { files, closed, rows } = secretsOf(entries, threshold);
  if (files.size + closed.size === 0) return own;
  let shown = rows.get(own);
  if (!shown) {
    const entry = withoutItemsOfOthers(withoutPictures(own.entry, files), closed);
    rows.set(own, (shown = entry === own.entry ? own : { ...own, entry }));
  }
  return shown;
}

/** The entries that are not hidden, or those of one type. What is hidden in them is left out. */
export function shownEntries({ entries, threshold }: Reader, type?: string): readonly ShownEntry[] {
  const rows = type === undefined ? entries : (entryIndexOf(entries).byType.get(type) ?? none);
  const { lists } = secretsOf(entries, threshold);
  const shown =
    lists.get(rows) ?? visibleEntries(rows, threshold).map((row) => shownEntry(row, { entries, threshold }));
  lists.set(rows, shown);
  return shown;
}

const none: readonly LoadedEntry[] = [];

const withoutOwnSecrets = kept((row: AnyEntry, threshold): ShownEntry => {
  if (!mayHideSomething(row, threshold)) return row as unknown as ShownEntry;
  const { id, name, entry_type, spoiler_level } = row.entry;
  if (isEntryHidden(row, threshold)) {
    const entry = { id, name: HIDDEN_ENTRY, entry_type, spoiler_level };
    return { ...row, entry, rawFrontmatter: {}, body: "" } as unknown as ShownEntry;
  }
  const shown = shownFields(row.entry, threshold, NO_CLOSED_LISTS);
  const entry: EntryRecord = { ...shown, id, name, entry_type };
  const body = stripSpoilerBlocks(row.body, threshold);
  const isWhole = body === row.body && Object.keys(row.entry).every((key) => entry[key] === row.entry[key]);
  if (isWhole) return row as unknown as ShownEntry;
  const withheld = Object.keys(row.entry).filter(
    (key) => key !== FIELD_SPOILERS_KEY && !(key in entry) && !isEmptyValue(row.entry[key]),
  );
  if (isEmptyValue(body) && !isEmptyValue(row.body)) withheld.push("body");
  return { ...row, entry, rawFrontmatter: entry, body, withheld } as unknown as ShownEntry;
});

/** Most entries hide nothing, and a search asks for every one of them while somebody waits. */
function mayHideSomething(row: AnyEntry, threshold: SpoilerThreshold): boolean {
  const { entry, body } = row;
  if (isEntryHidden(row, threshold)) return true;
  // A file that cannot be understood is shown as it is written.
  if (row.parseErrors.length > 0) return false;
  return FIELD_SPOILERS_KEY in entry || body.includes("\r") || hasMarkup(body) || hasMarkup(entry);
}

/** In a text, or as the level of a picture or a tie. */
function hasMarkup(value: unknown, isItem = false): boolean {
  if (typeof value === "string") return value.includes("[spoiler:");
  if (typeof value !== "object" || value === null) return false;
  for (const key in value) {
    const part = (value as Record<string, unknown>)[key];
    if ((isItem && key === "spoiler_level" && part !== "public") || hasMarkup(part, Array.isArray(value)))
      return true;
  }
  return false;
}

/** By id. Null until the Bin has told. */
let removedSecrets: ReadonlyMap<string, SpoilerLevel> | null = new Map();

/** Answers whether they are others than before. */
export function setRemovedSecrets(secrets: RemovedSecrets | null): boolean {
  const before = removedSecrets && JSON.stringify([...removedSecrets]);
  removedSecrets = secrets && new Map(secrets);
  return before !== (secrets && JSON.stringify(secrets));
}

/** A sync or another program says nothing to the Bin. Answers whether any of them was hidden. */
export function noteLeftWorld(rows: readonly AnyEntry[]): boolean {
  const hidden = rows.filter((row) => isEntryHidden(row, "public"));
  const levelOf = ({ entry }: AnyEntry) =>
    SPOILER_LEVELS.find((level) => level === entry["spoiler_level"]) ?? "hidden";
  if (hidden.length === 0 || removedSecrets === null) return false;
  removedSecrets = new Map([
    ...removedSecrets,
    ...hidden.map((row) => [row.entry.id, levelOf(row)] as const),
  ]);
  return true;
}

/**
 * Whether an id that no entry has was that of a hidden one. Whoever refers to it still tells its name. Until the Bin has told,
 * any may be.
 */
export const wasHidden = (id: string, threshold: SpoilerThreshold): boolean =>
  threshold !== "all" && (!removedSecrets || !spoilerVisible(removedSecrets.get(id), threshold));

export const removedIds = (entries: readonly AnyEntry[], threshold: SpoilerThreshold): string[] =>
  [...(removedSecrets?.keys() ?? [])].filter((id) => wasHidden(id, threshold) && !findEntryById(entries, id));

/** Whether a link leads to an entry that the reader chose not to see. Those that it could lead to may be of some types only. */
export const leadsToHidden =
  ({ entries, threshold }: Pick<Reader, "threshold"> & { entries: readonly AnyEntry[] }) =>
  (id: string, types?: readonly string[]): boolean => {
    const row = findLinkedEntry(entries, id, types);
    return row ? isEntryHidden(row, threshold) : wasHidden(id, threshold);
  };

/** For any text that is drawn without its links and pictures: without those that name something hidden. */
export const withHiddenUnnamed = (text: string, reader: Reader, inPlace = HIDDEN_ENTRY): string =>
  withLinksHidden(
    withoutPicturesIn(text, hiddenFiles(reader.entries, reader.threshold)),
    leadsToHidden(reader),
    () => inPlace,
  );

/** What an entry is called where something else refers to it; undefined when no entry has the id. */
export function shownEntryName(
  entries: readonly LoadedEntry[],
  id: string,
  threshold: SpoilerThreshold,
  type?: string,
): string | undefined {
  const row = findEntryById(entries, id, type);
  if (!row) return wasHidden(id, threshold) ? HIDDEN_ENTRY : undefined;
  return isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name || id;
}
