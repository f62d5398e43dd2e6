/** What a marked word may have been meant to be. The browser marks words, but tells nobody what it would suggest. */
import type nspell from "nspell";

type Checker = ReturnType<typeof nspell>;

export interface SpellVerdict {
  readonly misspelled: boolean;
  readonly suggestions: readonly string[];
}

export type JudgeWord = (word: string, language: string | undefined) => Promise<SpellVerdict>;

/** The same word lists as the shipped dictionaries of the browser. */
const WORD_LISTS = {
  "en-GB": () => import("dictionary-en-gb"),
  "en-US": () => import("dictionary-en"),
  "en-AU": () => import("dictionary-en-au"),
  "en-CA": () => import("dictionary-en-ca"),
};

const RIGHT: SpellVerdict = { misspelled: false, suggestions: [] };

/** A word of a language without a word list here is never called wrong. */
export function createWordJudge(): JudgeWord {
  // One language at a time is checked, and its list takes tens of megabytes.
  let loaded: { readonly language: string; readonly checker: Promise<Checker> } | undefined;

  return async (word, language) => {
    if (!isListed(language)) return RIGHT;
    if (loaded?.language !== language) loaded = { language, checker: loadChecker(language) };
    const { checker } = loaded;
    try {
      const judge = await checker;
      // The lists write the straight apostrophe only.
      const plain = word.replaceAll("’", "'");
      if (judge.correct(plain)) return RIGHT;
      return { misspelled: true, suggestions: swappedLettersFirst(plain, judge.suggest(plain)) };
    } catch (error) {
      loaded = undefined;
      throw error;
    }
  };
}

/** The commonest slip of all, which the list of suggestions has anywhere: "the" for "teh". */
function swappedLettersFirst(word: string, suggestions: readonly string[]): string[] {
  const letters = (text: string) => text.toLowerCase().split("").sort().join("");
  const own = letters(word);
  const isSwapped = (suggestion: string) => letters(suggestion) === own;
  return [...suggestions.filter(isSwapped), ...suggestions.filter((suggestion) => !isSwapped(suggestion))];
}

function isListed(language: string | undefined): language is keyof typeof WORD_LISTS {
  return language !== undefined && Object.hasOwn(WORD_LISTS, language);
}

async function loadChecker(language: keyof typeof WORD_LISTS): Promise<Checker> {
  const [{ default: create }, { default: list }] = await Promise.all([
    import("nspell"),
    WORD_LISTS[language](),
  ]);
  return create({ aff: Buffer.from(list.aff), dic: Buffer.from(list.dic) });
}
