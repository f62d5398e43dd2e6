/** The rows of the Documents screen: each book with its chapters under it. */
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { bookOf, inNameOrder, partsOf, type BookPart } from "../books.ts";
import { wordsOfDocument } from "../word-count.ts";

export interface DocumentRow extends BookPart {
  /** How many documents stand under it, at any depth. */
  chapters: number;
  /** With those of its chapters. */
  words: number;
}

export function documentRows(documents: readonly AnyEntry[]): DocumentRow[] {
  const sorted = documents.toSorted(inNameOrder);
  const parts: BookPart[] = [];
  const listed = new Set<AnyEntry>();
  // Documents that name each other in a ring belong to no book on the shelf, and come at the end.
  for (const head of [...sorted.filter((document) => !bookOf(document, documents)), ...sorted]) {
    for (const part of listed.has(head) ? [] : [{ document: head, depth: 0 }, ...partsOf(head, documents)]) {
      if (!listed.has(part.document)) parts.push(part);
      listed.add(part.document);
    }
  }
  return parts.map((part, index) => {
    let end = index + 1;
    while ((parts[end]?.depth ?? 0) > part.depth) end += 1;
    const words = parts.slice(index, end).reduce((sum, { document }) => sum + wordsOfDocument(document), 0);
    return { ...part, chapters: end - index - 1, words };
  });
}
