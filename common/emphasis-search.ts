import { Tokenizer } from "marked";

/** In characters, what is gone through in vain in one text. No text that people write comes near it. */
const MOST_SEARCHED = 3_000_000;
/** How far the reader looks from then on. */
const SHORT_REACH = 200;

const searched = new WeakMap<object, number>();

type Search<Found> = (this: Tokenizer, source: string, masked: string, before?: string) => Found | undefined;

/**
 * For a reader of markdown: finds emphasis as ever, but a text that begins some everywhere and ends none is not gone through
 * to its end for each.
 */
export const emphasisSearch = {
  emStrong: bounded(/^[*_]/, Tokenizer.prototype.emStrong),
  del: bounded(/^~/, Tokenizer.prototype.del),
};

function bounded<Found>(sign: RegExp, find: Search<Found>): Search<Found> {
  return function search(source, masked, before) {
    if (!sign.test(source)) return undefined;
    const inVain = searched.get(this.lexer) ?? 0;
    const isShort = inVain > MOST_SEARCHED && source.length > SHORT_REACH;
    const reached = isShort ? source.slice(0, SHORT_REACH) : source;
    const start = masked.length - source.length;
    const around = isShort ? masked.slice(Math.max(0, start - SHORT_REACH), start + SHORT_REACH) : masked;
    const found = find.call(this, reached, around, before);
    if (!found) searched.set(this.lexer, inVain + reached.length);
    return found;
  };
}
