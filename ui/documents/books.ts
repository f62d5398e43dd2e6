/** A book is a document that others name in `part_of`. */
import { groupBy } from "../../common/groups.ts";
import { isFiniteNumber } from "../../common/unknown-values.ts";
import { slugify } from "../../common/new-ids.ts";
import { fileIdOf, type AnyEntry } from "../store/loaded-entry.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";

const byName = new Intl.Collator(undefined, { numeric: true });

export const nameOfDocument = ({ entry }: AnyEntry): string => entry.name || entry.id;
export const isScreenplay = ({ entry }: Pick<AnyEntry, "entry">): boolean => entry["format"] === "screenplay";

function bookIdOf({ entry }: AnyEntry): string | null {
  const id = wikiLinkTarget(entry["part_of"]);
  return id === entry.id ? null : id;
}

export function bookOf<Row extends AnyEntry>(document: AnyEntry, documents: readonly Row[]): Row | undefined {
  const id = bookIdOf(document);
  return id === null ? undefined : documents.find(({ entry }) => entry.id === id);
}

export function inNameOrder(one: AnyEntry, other: AnyEntry): number {
  return byName.compare(nameOfDocument(one), nameOfDocument(other));
}

const placeOf = ({ entry }: AnyEntry): number =>
  isFiniteNumber(entry["chapter_order"]) ? entry["chapter_order"] : Number.MAX_VALUE;

/**
 * Whether a file is a copy that a cloud drive or a file manager left beside another, such as `one (1).md`: it has the same
 * name and place in the book. Tavro names no file so.
 */
function isCopyOf(document: AnyEntry, original: AnyEntry): boolean {
  const [file, other] = [document, original].map(fileIdOf) as [string, string];
  return (
    file.length > other.length &&
    file.includes(other) &&
    nameOfDocument(document) === nameOfDocument(original) &&
    placeOf(document) === placeOf(original) &&
    bookIdOf(document) === bookIdOf(original) &&
    slugify(file) !== file
  );
}

const documentsByName = new WeakMap<readonly AnyEntry[], Map<string, AnyEntry[]>>();

function namesakesOf<Row extends AnyEntry>(document: Row, documents: readonly Row[]): readonly Row[] {
  let byName = documentsByName.get(documents);
  if (!byName) documentsByName.set(documents, (byName = groupBy(documents, nameOfDocument)));
  return (byName.get(nameOfDocument(document)) ?? []) as Row[];
}

export const copiesOf = <Row extends AnyEntry>(document: Row, documents: readonly Row[]): Row[] =>
  namesakesOf(document, documents).filter((other) => isCopyOf(other, document));

export const isCopy = (document: AnyEntry, documents: readonly AnyEntry[]): boolean =>
  namesakesOf(document, documents).some((other) => isCopyOf(document, other));

/** Lists of rows are never changed in place, and each asks for the chapters of all its documents. */
const chaptersByBook = new WeakMap<readonly AnyEntry[], Map<string, AnyEntry[]>>();

/** Chapters without a place come last; those of one place stand by name. A copy of one is no chapter. */
export function chaptersOf<Row extends AnyEntry>(book: AnyEntry, documents: readonly Row[]): Row[] {
  let byBook = chaptersByBook.get(documents);
  if (!byBook) chaptersByBook.set(documents, (byBook = groupBy(documents, (one) => bookIdOf(one) ?? "")));
  return ((byBook.get(book.entry.id) ?? []) as Row[])
    .filter((document) => !isCopy(document, documents))
    .toSorted((one, other) => placeOf(one) - placeOf(other) || inNameOrder(one, other));
}

export interface BookPart<Row = AnyEntry> {
  document: Row;
  /** 1 for a chapter of the book itself, 2 for a chapter of that one. */
  depth: number;
}

/** All that belongs to a book, in reading order: its chapters may be parts with chapters of their own. */
export function partsOf<Row extends AnyEntry>(book: AnyEntry, documents: readonly Row[]): BookPart<Row>[] {
  // Documents can name each other in a ring.
  const below = (above: AnyEntry, depth: number): BookPart<Row>[] =>
    chaptersOf(above, documents)
      .filter(({ entry }) => entry.id !== book.entry.id)
      .flatMap((document) => [{ document, depth }, ...below(document, depth + 1)]);
  return below(book, 1);
}
