/** The forms in which the translator compares words. */

import { slugify } from "../new-ids.ts";
import { typedName } from "../plain-punctuation.ts";

/** The apostrophe does not part two tokens: in some languages it is a letter. */
export const TOKEN_SPLIT_RE = /[^\p{L}\p{N}']+/u;

const PLAIN_LETTERS: Readonly<Record<string, string>> = { þ: "th", ð: "d", æ: "ae", ø: "o" };

/** `Ka'an` and `kaan` fold alike. Empty for a token without Latin letters and digits. */
export function normaliseToken(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/\p{Diacritic}/gu, "")
    .toLowerCase()
    .replace(/[þðæø]/g, (letter) => PLAIN_LETTERS[letter]!)
    .replace(/[^a-z0-9]/g, "");
}

/** The folded tokens of a text, in its order. */
export function foldedTokens(text: string): string[] {
  return text
    .split(TOKEN_SPLIT_RE)
    .map(normaliseToken)
    .filter((token) => token !== "");
}

/** Finds a word as it is written now. Its id may tell otherwise: a word keeps its file when its headword is changed. */
export function byHeadword<Word extends { id: string; headword: string }>(
  words: readonly Word[],
): (headword: string) => Word | undefined {
  const found = new Map<string, Word>();
  for (const word of words) {
    const key = typedName(word.headword);
    // Of several that are written alike, the one whose file says so.
    if (!found.has(key) || word.id === slugify(word.headword)) found.set(key, word);
  }
  return (headword) => found.get(typedName(headword));
}
