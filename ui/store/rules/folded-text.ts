/** How texts are folded, so that a search finds them however they are written. */

import { plainPunctuation } from "../../../common/plain-punctuation.ts";

/** Letters of their own, which do not come apart into a letter and a mark. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ð: "d",
  þ: "th",
  æ: "ae",
  ø: "o",
  œ: "oe",
  ß: "ss",
  đ: "d",
  ł: "l",
  ı: "i",
};

export function stripDiacritics(text: string): string {
  return isAscii(text) ? text : text.normalize("NFD").replace(/\p{M}/gu, "");
}

/** The form in which texts are compared when people search: `Þórr` is found by `thorr`. */
export function foldForSearch(text: string): string {
  const lower = stripDiacritics(text).toLowerCase();
  return isAscii(lower) ? lower : withPlainLetters(plainPunctuation(lower));
}

/** Small letters in, small letters out. */
export function withPlainLetters(text: string): string {
  return text.replace(/[ðþæøœßđłı]/g, (letter) => PLAIN_LETTERS[letter]!);
}

/** Most texts need no folding, and a search folds thousands of them at every key press. */
function isAscii(text: string): boolean {
  return !/[^\0-\x7f]/.test(text);
}
