/** Which words a list shows, and in which order. */
import type { VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";

type Words = readonly VocabularyIndexEntry[];

interface SearchTexts {
  /** The headword and the English meanings. */
  names: string[];
  /** Those, and when each meaning applies. */
  all: string;
}

const searchTexts = new WeakMap<VocabularyIndexEntry, SearchTexts>();

/** Nobody remembers where a word has its apostrophe. */
const folded = (text: string): string => foldForSearch(text).replace(/['’]/g, "").trim();

function textsOf(word: VocabularyIndexEntry): SearchTexts {
  let texts = searchTexts.get(word);
  if (!texts) {
    const meanings = word.meanings ?? [];
    const names = [word.headword, ...meanings.map(({ english }) => english)].map(folded);
    texts = { names, all: [...names, ...meanings.map(({ context = "" }) => folded(context))].join("\n") };
    searchTexts.set(word, texts);
  }
  return texts;
}

/** Whole matches come first, then beginnings, then the rest; each in the order given. */
export function searchWords(words: Words, query: string): Words {
  const wanted = folded(query);
  if (wanted === "") return words;
  const terms = wanted.split(/\s+/);
  const [whole, beginning, inside]: [VocabularyIndexEntry[], VocabularyIndexEntry[], VocabularyIndexEntry[]] =
    [[], [], []];
  for (const word of words) {
    const { names, all } = textsOf(word);
    if (!terms.every((term) => all.includes(term))) continue;
    if (names.includes(wanted)) whole.push(word);
    else (names.some((name) => name.startsWith(wanted)) ? beginning : inside).push(word);
  }
  return [...whole, ...beginning, ...inside];
}

/** An empty text lets every word through. */
export interface WordFilters {
  partOfSpeech: string;
  register: string;
  addedBy: string;
  order: "headword" | "meaning";
}

export const NO_FILTERS: WordFilters = { partOfSpeech: "", register: "", addedBy: "", order: "headword" };

/** `words` are in the order of their headwords. */
export function filterWords(words: Words, { partOfSpeech, register, addedBy, order }: WordFilters): Words {
  const kept = words.filter(
    (word) =>
      (!partOfSpeech || word.partOfSpeech === partOfSpeech) &&
      (!addedBy || word.addedBy === addedBy) &&
      (!register || word.meanings?.some((meaning) => meaning.register === register)),
  );
  if (order === "headword") return kept;
  const { compare } = new Intl.Collator();
  return kept.sort(
    ({ primaryMeaning: one }, { primaryMeaning: other }) =>
      Number(one === null) - Number(other === null) || compare(one ?? "", other ?? ""),
  );
}
