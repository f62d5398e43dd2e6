/**
 * The entries that a question names in plain words. The fuzzy search compares the whole question with each name, and a
 * name in small letters, or in a script whose capitals it does not know, is too short a part of it to be found.
 */
import { asciiFold } from "../lore/name-folding.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/** In other scripts the words stand together, or little words are joined to them. */
const HAS_WORDS_APART = /^[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\P{L}]*$/u;
const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];
/** A syllable or a sign of Korean and Japanese counts as one letter. */
const fold = (text: string): string => asciiFold(text).normalize("NFC");

/** Of the name and each alias: its words, or the whole of it where they do not stand apart. */
type FoldedNames = readonly (readonly string[] | string)[];
const namesOfLists = new WeakMap<readonly RetrievalEntry[], FoldedNames[]>();

const namesOf = ({ name, aliases = [] }: RetrievalEntry): string[] => [name, ...aliases];

function foldedNames(names: readonly string[]): FoldedNames {
  return names
    .map((one) => fold(one).trim())
    .map((one) => (HAS_WORDS_APART.test(one) ? wordsIn(one) : one))
    .filter(({ length }) => length > 0);
}

/** The most entries that are found by a part of their name. */
const HITS_BY_PART = 5;

export interface NamedInQuestion {
  /** Those named in full come first. */
  entries: RetrievalEntry[];
  /** The full names among them that have no Latin letters, and so no capitals that tell where they stand. */
  otherScripts: string[];
}

export function entriesNamedIn(question: string, entries: readonly RetrievalEntry[]): NamedInQuestion {
  const names = namesOfLists.get(entries) ?? entries.map((entry) => foldedNames(namesOf(entry)));
  namesOfLists.set(entries, names);
  const asked = fold(question);
  const isAsked = wordFinder(wordsIn(asked));
  const isNamed = (name: readonly string[] | string) =>
    typeof name === "string" ? asked.includes(name) : name.every(isAsked);
  // People say "Мирослава" of Мирослава Кузнецова. The fuzzy search knows such a part by its Latin capital.
  const isPart = wordFinder(capitalisedIn(question).map(fold));
  const isNamedInPart = (name: readonly string[] | string) =>
    typeof name === "string" ? partsOf(name).some((part) => asked.includes(part)) : name.some(isPart);
  const inFull = entries.filter((_, place) => names[place]!.some(isNamed));
  const inPart = entries.filter((_, place) => names[place]!.some(isNamedInPart));
  return {
    entries: [...inFull, ...inPart.filter((entry) => !inFull.includes(entry)).slice(0, HITS_BY_PART)],
    otherScripts: inFull
      .flatMap(namesOf)
      .filter((name) => !/\p{Script=Latin}/u.test(name) && foldedNames([name]).some(isNamed)),
  };
}

/** People say 花子 of 山田花子, 서연 of 김서연 and ليلى of ليلى حسن. Shorter parts stand in too many other words. */
function partsOf(name: string): string[] {
  const words = name.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return words.flatMap((word) => {
    const half = Math.max(2, Math.ceil(word.length / 2));
    if (/^(\p{Script=Han}{2,}|\p{Script=Hangul}{2,})$/u.test(word))
      return [word.slice(0, half), word.slice(-half)];
    return word.length > 2 ? [word] : [];
  });
}

const capitalisedIn = (question: string): string[] =>
  question.match(/(?<![\p{L}\p{N}])(?!\p{Script=Latin})\p{Lu}[\p{L}\p{N}]+/gu) ?? [];

const STEM = 3;

/** A Slavic or Greek name changes its last letters with its place in the sentence. */
function wordFinder(words: readonly string[]): (name: string) => boolean {
  const exact = new Set(words);
  const byStart = new Map<string, string[]>();
  for (const word of exact) {
    const start = word.slice(0, STEM);
    byStart.set(start, [...(byStart.get(start) ?? []), word]);
  }
  return (name) => {
    if (exact.has(name)) return true;
    if (name.length < STEM || /^[\p{Script=Latin}\p{N}]/u.test(name)) return false;
    const stem = name.slice(0, Math.max(STEM, name.length - 2));
    const alike = byStart.get(name.slice(0, STEM)) ?? [];
    return alike.some((word) => word.startsWith(stem) && Math.abs(word.length - name.length) <= 2);
  };
}
