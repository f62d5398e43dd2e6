/** Where prose may name something: runs of capitalised words. */
import { commentsIn } from "../../../../common/markdown-comments.ts";

export interface NamePhrase {
  phrase: string;
  /** Its place in the text. */
  start: number;
  end: number;
}

/** Links name their entry already; code and addresses are no prose. */
const MARKUP = /!?\[\[[^[\]]*\]\]|`[^`]*`|\]\([^)\s]{0,2000}\)|https?:\/\/\S+/g;
/** In a heading, capitals say nothing. */
const HEADING = /^ {0,3}#{1,6} .*$/gm;

/** A word may hold hyphens and apostrophes, but the `'s` of an owner is no part of the name. */
const WORD = String.raw`\p{Lu}[\p{L}\p{M}\p{N}]*(?:(?!['’]s(?!\p{L}))['’-][\p{L}\p{M}\p{N}]+)*`;
const CAPITALISED_WORDS = new RegExp(String.raw`(?<![\p{L}\p{N}])${WORD}(?:[ \t]+${WORD})*`, "gu");

/** Words that are capitalised for beginning a sentence, and are no part of the name that follows. */
const LEADING_WORDS = new Set(
  `A After Although An And As At Before Both But By During Each Every For From He Her Here His How If In Into It Its
  Most My No Nor Now Of On Once One Only Or Our She Since So Some That The Their Then There These They This Those
  Though Through To Under Until We What When Where Which While Who Why With Within Without You Your`.split(
    /\s+/,
  ),
);

const STOP_PHRASES = new Set([
  ...LEADING_WORDS,
  ...`All Also Another Are Be Can Did Do Does Even Finally First Had Has Have However I Indeed Instead Is Later Many
  May Maybe Meanwhile Never Not Nothing Often Perhaps Second Several Soon Still Sometimes Such Thus Today Tomorrow
  Was Were Will Would Yes Yesterday Yet`.split(/\s+/),
]);

export function scanProperNounPhrases(text: string): NamePhrase[] {
  const noProse = [MARKUP, HEADING].flatMap((pattern) =>
    Array.from(text.matchAll(pattern), ({ 0: { length }, index }) => ({ start: index, end: index + length })),
  );
  const excluded = [...noProse, ...commentsIn(text)].toSorted((one, other) => one.start - other.start);
  let next = 0;
  let excludedTo = 0;
  return [...text.matchAll(CAPITALISED_WORDS)].flatMap(({ 0: words, index }) => {
    const end = index + words.length;
    while (next < excluded.length && excluded[next]!.start < end) {
      excludedTo = Math.max(excludedTo, excluded[next++]!.end);
    }
    if (index < excludedTo) return [];
    const firstWord = /^(\S+)\s+/.exec(words);
    const lead = firstWord && LEADING_WORDS.has(firstWord[1]!) ? firstWord[0].length : 0;
    const phrase = words.slice(lead);
    return STOP_PHRASES.has(phrase) ? [] : [{ phrase, start: index + lead, end }];
  });
}

/** A name as the scan finds it: the article stays in the text, before the phrase. */
export function withoutArticle(name: string): string {
  return name.replace(/^the\s+(?=\S)/i, "");
}
