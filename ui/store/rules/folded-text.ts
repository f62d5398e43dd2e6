/** How texts are folded, so that a search finds them however they are written. */

import { withPlainLetters } from "../../../common/plain-letters.ts";
import { plainPunctuation } from "../../../common/plain-punctuation.ts";

export function stripDiacritics(text: string): string {
  return isAscii(text) ? text : text.normalize("NFD").replace(/\p{M}/gu, "");
}

/** The form in which texts are compared when people search: `Þórr` is found by `thorr`. */
export function foldForSearch(text: string): string {
  const lower = stripDiacritics(text).toLowerCase();
  return isAscii(lower) ? lower : withPlainLetters(plainPunctuation(lower));
}

/** Most texts need no folding, and a search folds thousands of them at every key press. */
function isAscii(text: string): boolean {
  return !/[^\0-\x7f]/.test(text);
}
