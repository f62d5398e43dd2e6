/** What a marked word may have been meant to be. The browser marks words, but tells nobody what it would suggest. */
import type nspell from "nspell";

type Checker = ReturnType<typeof nspell>;

export interface SpellVerdict {
  readonly misspelled: boolean;
  /** Undefined where no word list of the language is here: then nobody but the browser knows whether the word is wrong. */
  readonly suggestions?: readonly string[];
  /** Another form of the same language in which the word is right: British English, for one. */
  readonly rightIn?: string | undefined;
}

export type JudgeWord = (word: string, language: string | undefined) => Promise<SpellVerdict>;

/** The same word lists as the shipped dictionaries of the browser, in the order in which one is offered for another. */
const WORD_LISTS = {
  "en-GB": () => import("dictionary-en-gb"),
  "en-US": () => import("dictionary-en"),
  "en-AU": () => import("dictionary-en-au"),
  "en-CA": () => import("dictionary-en-ca"),
};
type ListedLanguage = keyof typeof WORD_LISTS;

const RIGHT: SpellVerdict = { misspelled: false };

export function createWordJudge(): JudgeWord {
  // One language at a time is checked, and its list takes tens of megabytes.
  let loaded: { readonly language: string; readonly checker: Promise<Checker> } | undefined;

  return async (word, language) => {
    if (language === undefined) return RIGHT;
    if (!isListed(language)) return { misspelled: true };
    if (loaded?.language !== language) loaded = { language, checker: loadChecker(language) };
    const { checker } = loaded;
    try {
      const judge = await checker;
      // The lists write the straight apostrophe only.
      const plain = word.replaceAll("’", "'");
      if (judge.correct(plain)) return RIGHT;
      return {
        misspelled: true,
        suggestions: swappedLettersFirst(plain, judge.suggest(plain)),
        rightIn: await otherFormWith(plain, language),
      };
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

async function otherFormWith(word: string, checked: ListedLanguage): Promise<ListedLanguage | undefined> {
  for (const language of Object.keys(WORD_LISTS) as ListedLanguage[]) {
    if (language !== checked && (await loadChecker(language, word)).correct(word)) return language;
  }
  return undefined;
}

function isListed(language: string): language is ListedLanguage {
  return Object.hasOwn(WORD_LISTS, language);
}

/** For a single word only what it can be made from is read: the menu waits, and a whole list takes ten times as long. */
async function loadChecker(language: ListedLanguage, only?: string): Promise<Checker> {
  const [{ default: create }, { default: list }] = await Promise.all([
    import("nspell"),
    WORD_LISTS[language](),
  ]);
  const dic = Buffer.from(list.dic);
  return create({
    aff: Buffer.from(list.aff),
    dic: only === undefined ? dic : linesFor(only, dic.toString()),
  });
}

/** The stem of a word begins somewhere in it, and the first line of a list is only their number. */
function linesFor(word: string, list: string): string {
  const letters = word.toLowerCase();
  const isNear = (line: string) => letters.includes(/^[^/]{0,3}/.exec(line)![0].toLowerCase());
  return list
    .split("\n")
    .filter((line, at) => at === 0 || isNear(line))
    .join("\n");
}
