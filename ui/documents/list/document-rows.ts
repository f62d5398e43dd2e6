/** The rows of the Documents screen: each book with its chapters under it. */
import { groupBy } from "../../../common/groups.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { bookOf, copiesOf, inNameOrder, isCopy, nameOfDocument, partsOf, type BookPart } from "../books.ts";
import { wordsOfDocument } from "../word-count.ts";

export interface DocumentRow extends BookPart {
  /** How many documents stand under it, at any depth. */
  chapters: number;
  /** With those of its chapters. */
  words: number;
  /** Another program left it beside the document of the same name, which stands above it. */
  isCopy: boolean;
  /** Another document is called the same. */
  hasNamesake: boolean;
}

export function documentRows(documents: readonly AnyEntry[]): DocumentRow[] {
  const sorted = documents.toSorted(inNameOrder);
  const parts: (BookPart & Pick<DocumentRow, "isCopy">)[] = [];
  const listed = new Set<AnyEntry>();
  const heads = sorted.filter((document) => !bookOf(document, documents) && !isCopy(document, documents));
  // Documents that name each other in a ring belong to no book on the shelf, and come at the end.
  for (const head of [...heads, ...sorted]) {
    for (const part of listed.has(head) ? [] : [{ document: head, depth: 0 }, ...partsOf(head, documents)]) {
      if (listed.has(part.document)) continue;
      const copies = copiesOf(part.document, documents);
      parts.push(
        { ...part, isCopy: false },
        ...copies.map((document) => ({ ...part, document, isCopy: true })),
      );
      for (const document of [part.document, ...copies]) listed.add(document);
    }
  }
  const namesakes = groupBy(documents, nameOfDocument);
  return parts.map((part, index) => {
    let end = index + 1;
    while (!part.isCopy && parts[end] && (parts[end]!.depth > part.depth || parts[end]!.isCopy)) end += 1;
    const below = parts.slice(index + 1, end).filter((other) => !other.isCopy);
    const words = [part, ...below].reduce((sum, { document }) => sum + wordsOfDocument(document), 0);
    const hasNamesake = namesakes.get(nameOfDocument(part.document))!.length > 1;
    return { ...part, chapters: below.length, words, hasNamesake };
  });
}
