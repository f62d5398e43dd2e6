/**
 * Where a quote goes on that keeps a passage from readers, be it by a spoiler level or by an audience. Whatever shows,
 * exports or shares a text asks here, so that all hide what the editor shades as hidden; in doubt they hide more.
 */

/** In a screenplay, a passage of one line stands behind a "!", or it would read as a transition. */
const QUOTED = /^\s*(?:!\s*)?>/;
/** Heading, code, item, a line across the page or a comment: no such line goes on with the words above it. */
const BEGINS_BLOCK =
  /^ {0,3}(?:#{1,6}(?:\s|$)|`{3,}[^`]*$|~{3}|[-*+][ \t]+\S|\d{1,9}[.)][ \t]+\S|([-*_])(?:[ \t]*\1){2,}[ \t]*$|<!--)/;
/** As markdown counts: a line with nothing but a no-break space, as pasted text has, is no empty one. */
const HAS_WORDS = /[^ \t\r>]/;

/** Whether a line belongs to the quote that the line above it is in. Markdown lets words go on without a ">". */
export function continuesQuote(line: string, above: string): boolean {
  return QUOTED.test(line) || (HAS_WORDS.test(line) && HAS_WORDS.test(above) && !BEGINS_BLOCK.test(line));
}
