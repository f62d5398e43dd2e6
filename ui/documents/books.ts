/** A book is a document that others name in `part_of`. */
import { groupBy } from "../../common/groups.ts";
import { isFiniteNumber } from "../../common/unknown-values.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";

const byName = new Intl.Collator(undefined, { numeric: true });

export const nameOfDocument = ({ entry }: LoadedEntry): string => entry.name || entry.id;
export const isScreenplay = ({ entry }: Pick<LoadedEntry, "entry">): boolean =>
  entry["format"] === "screenplay";

function bookIdOf({ entry }: LoadedEntry): string | null {
  const id = wikiLinkTarget(entry["part_of"]);
  return id === entry.id ? null : id;
}

export function bookOf(document: LoadedEntry, documents: readonly LoadedEntry[]): LoadedEntry | undefined {
  const id = bookIdOf(document);
  return id === null ? undefined : documents.find(({ entry }) => entry.id === id);
}

export function inNameOrder(one: LoadedEntry, other: LoadedEntry): number {
  return byName.compare(nameOfDocument(one), nameOfDocument(other));
}

/** Lists of rows are never changed in place, and each asks for the chapters of all its documents. */
const chaptersByBook = new WeakMap<readonly LoadedEntry[], Map<string, LoadedEntry[]>>();

/** Chapters without a place come last; those of one place stand by name. */
export function chaptersOf(book: LoadedEntry, documents: readonly LoadedEntry[]): LoadedEntry[] {
  const placeOf = ({ entry }: LoadedEntry) =>
    isFiniteNumber(entry["chapter_order"]) ? entry["chapter_order"] : Number.MAX_VALUE;
  let byBook = chaptersByBook.get(documents);
  if (!byBook) chaptersByBook.set(documents, (byBook = groupBy(documents, (one) => bookIdOf(one) ?? "")));
  return (byBook.get(book.entry.id) ?? []).toSorted(
    (one, other) => placeOf(one) - placeOf(other) || inNameOrder(one, other),
  );
}

export interface BookPart {
  document: LoadedEntry;
  /** 1 for a chapter of the book itself, 2 for a chapter of that one. */
  depth: number;
}

/** All that belongs to a book, in reading order: its chapters may be parts with chapters of their own. */
export function partsOf(book: LoadedEntry, documents: readonly LoadedEntry[]): BookPart[] {
  // Documents can name each other in a ring.
  const below = (above: LoadedEntry, depth: number): BookPart[] =>
    chaptersOf(above, documents)
      .filter(({ entry }) => entry.id !== book.entry.id)
      .flatMap((document) => [{ document, depth }, ...below(document, depth + 1)]);
  return below(book, 1);
}
