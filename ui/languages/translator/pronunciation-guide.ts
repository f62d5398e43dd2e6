/** The words of a translation, each with how it is said. */
import { slugify } from "../../../common/languages/word-folding.ts";

export interface GuideToken {
  /**
   * The word's id in the vocabulary, or the one that it would have there; for one without Latin letters, the word in
   * small letters.
   */
  slug: string;
  text: string;
  isPunctuation: boolean;
}

export type Pronounced =
  | { source: "vocab-cached" | "vocab-generated" | "ad-hoc"; pronunciation: string }
  | { source: "error"; message: string };

/** An apostrophe or a hyphen inside a word belongs to it. */
const WORD_OR_PUNCTUATION = /([\p{L}\p{N}][\p{L}\p{M}\p{N}]*(?:['’-][\p{L}\p{M}\p{N}]+)*)|[^\s\p{L}\p{N}]+/gu;

/** `findWord` finds the language's words by their headwords. */
export function guideTokens(
  translation: string,
  findWord: (headword: string) => { id: string } | undefined,
): GuideToken[] {
  return [...translation.matchAll(WORD_OR_PUNCTUATION)].map(([text, word]) => ({
    slug: findWord(text)?.id ?? (slugify(text) || text.toLowerCase()),
    text,
    isPunctuation: word === undefined,
  }));
}

const WORDS_A_LINE = 5;

/** For a font of even width: five words a line, and under each its pronunciation. */
export function guideAsText(tokens: readonly GuideToken[], said: ReadonlyMap<string, Pronounced>): string {
  const columns = tokens
    .filter(({ isPunctuation }) => !isPunctuation)
    .map(({ slug, text }) => {
      const found = said.get(slug);
      const sound = found && found.source !== "error" ? found.pronunciation : "?";
      const width = Math.max(text.length, sound.length) + 2;
      return { word: text.padEnd(width), sound: sound.padEnd(width) };
    });
  const groups: string[] = [];
  for (let first = 0; first < columns.length; first += WORDS_A_LINE) {
    const line = (part: "word" | "sound") =>
      columns
        .slice(first, first + WORDS_A_LINE)
        .map((column) => column[part])
        .join("")
        .trimEnd();
    groups.push(`${line("word")}\n${line("sound")}`);
  }
  return groups.join("\n\n");
}
