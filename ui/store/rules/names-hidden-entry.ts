import type { LoadedEntry } from "../loaded-entry.ts";
import type { SpoilerThreshold } from "./spoilers.ts";
import { isEntryHidden } from "./visible-entries.ts";

const PART_OF_WORD = /[\p{L}\p{N}_-]/u;

/**
 * Tells whether a sentence names a hidden entry, by name, id or file. It is for sentences that were made without a look at
 * the spoiler filter: what they say of such an entry is not known to be fit for the reader either.
 */
export function hiddenEntryFinder(
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
  isHidden: typeof isEntryHidden = isEntryHidden,
): (sentence: string) => boolean {
  const words = entries
    .filter((row) => isHidden(row, threshold))
    .flatMap(({ entry, relativePath }) => [entry.id, String(entry.name), relativePath])
    .filter((word) => word !== "");
  return (sentence) => words.some((word) => holdsWord(sentence, word));
}

function holdsWord(sentence: string, word: string): boolean {
  for (let at = sentence.indexOf(word); at >= 0; at = sentence.indexOf(word, at + 1)) {
    const [before = "", after = ""] = [sentence[at - 1], sentence[at + word.length]];
    if (!PART_OF_WORD.test(before) && !PART_OF_WORD.test(after)) return true;
  }
  return false;
}
