/** The words of a translation, each with how it is said. */
import { typedName } from "../../../common/plain-punctuation.ts";

export interface GuideToken {
  text: string;
  /** The same for a word wherever it stands, and another for one that differs by as little as an accent. */
  key: string;
  /** Undefined for what the vocabulary does not know. */
  wordId: string | undefined;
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
    text,
    key: typedName(text),
    wordId: findWord(text)?.id,
    isPunctuation: word === undefined,
  }));
}

const WORDS_A_LINE = 5;

/** For a font of even width: five words a line, and under each its pronunciation. */
export function guideAsText(tokens: readonly GuideToken[], said: ReadonlyMap<string, Pronounced>): string {
  const columns = tokens
    .filter(({ isPunctuation }) => !isPunctuation)
    .map(({ key, text }) => {
      const found = said.get(key);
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
