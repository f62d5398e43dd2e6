/** How much a passage calls for a word, by comparing texts alone: a language needs no index to be translated. */
import type { TranslationDirection } from "../../common/languages/translator.ts";
import type { VocabularyIndexEntry, WordMeaning } from "../../common/languages/vocabulary.ts";
import { foldedTokens, normaliseToken } from "../../common/languages/word-folding.ts";

const FUNCTION_PARTS: readonly unknown[] = ["pronoun", "conjunction", "preposition", "adverb"];

const STOPWORDS: ReadonlySet<string> = new Set(
  `a an and are as at be been but by do does for from had has have he her him his i if in is it its me my no not of on or
  our she so than that the their them then there they this to up us was we were what when which who will with you your`.split(
    /\s+/,
  ),
);

/** The side of a word that the passage is written in counts about double. */
const POINTS = {
  "to-language": { headword: 60, headwordPrefix: 27, phrase: 95, gloss: 70, glossStem: 45 },
  "to-english": { headword: 120, headwordPrefix: 54, phrase: 48, gloss: 35, glossStem: 23 },
} as const;
const BONUS = { id: 20, context: 8, severalMeanings: 15, register: 30, anyRegister: 8, own: 12, glue: 6 };

/**
 * Shorter beginnings would match too much by chance: `karn` finds `karnath`, but `vel` does not
 * find `velath`.
 */
const SHORTEST_PREFIX = 4;
/**
 * The first ending that fits is taken, so a longer one has to stand before those it ends in. With
 * `es` ahead of `ies`, `stories` would become `stori` and miss `story`.
 */
const SUFFIXES = ["ing", "edly", "ies", "ied", "es", "ed", "s"];

export interface PassageTokens {
  tokens: ReadonlySet<string>;
  stems: ReadonlySet<string>;
  ordered: readonly string[];
  /** In small letters, with one space between its words and one at each end. */
  normalised: string;
}

/**
 * `normalised` keeps its punctuation, so `stone heart,` holds both tokens of a phrase but not the
 * phrase itself. The space at each end lets a phrase match at the very start or end without
 * matching inside a longer word.
 */
export function tokenisePassage(text: string): PassageTokens {
  const ordered = foldedTokens(text);
  return {
    tokens: new Set(ordered),
    stems: new Set(ordered.map(stem)),
    ordered,
    normalised: ` ${text.toLowerCase().replace(/\s+/g, " ").trim()} `,
  };
}

function stem(token: string): string {
  // At least three letters must remain, or the next ending is tried: `uses` is too short for `es`
  // and loses its `s` instead.
  const suffix = SUFFIXES.find((one) => token.endsWith(one) && token.length > one.length + 2);
  if (suffix === undefined) return token;
  return token.slice(0, -suffix.length) + (suffix === "ies" ? "y" : "");
}

/** A word that any sentence may need. */
export const isGlue = (word: VocabularyIndexEntry): boolean => FUNCTION_PARTS.includes(word.partOfSpeech);

export function meaningsOf({
  meanings,
  primaryMeaning,
  primaryRegister,
}: VocabularyIndexEntry): WordMeaning[] {
  // This is the entry's own array and not a copy, so callers must not change it.
  if (meanings?.length) return meanings;
  if (primaryMeaning === null) return [];
  return [{ english: primaryMeaning, ...(primaryRegister && { register: primaryRegister }) }];
}

export function registersOf({ meanings = [], primaryRegister }: VocabularyIndexEntry): string[] {
  return [primaryRegister, ...meanings.map(({ register }) => register)].flatMap((id) => id || []);
}

/** 0 for a word that nothing in the passage points to. */
export function scoreEntry(
  word: VocabularyIndexEntry,
  passage: PassageTokens,
  direction: TranslationDirection,
  register: string | null,
): number {
  const points = POINTS[direction];
  let score = 0;
  const headword = normaliseToken(word.headword);
  // An exact match rules out the prefix points. For `karn` in `Karn sings`, 60 and the 20 for its
  // id make 80 towards the language; towards English it is 120 + 20 = 140.
  if (passage.tokens.has(headword)) score += points.headword;
  else if (sharesPrefix(headword, passage.tokens)) score += points.headwordPrefix;
  if (passage.tokens.has(normaliseToken(word.id))) score += BONUS.id;

  // Counts the meanings whose gloss was found; a match in the context alone does not count. `wall`
  // and `guard (of the tide)` in `the wall guard tide` give 70 + 70 + 8 + 15 = 163 towards the
  // language.
  let hits = 0;
  for (const meaning of meaningsOf(word)) {
    const { gloss, context } = scoreMeaning(meaning, passage, direction);
    score += gloss + context;
    if (gloss > 0) hits++;
  }
  if (hits > 1) score += BONUS.severalMeanings;
  // What follows only ranks words that the passage already points to. Without this return, each
  // word the writer added would score in any passage.
  if (score === 0) return 0;

  // A word in the wanted register gains 30, one without any register 8, and one that has only
  // others nothing.
  if (register) {
    const registers = registersOf(word);
    if (registers.includes(register)) score += BONUS.register;
    else if (registers.length === 0) score += BONUS.anyRegister;
  }
  if (word.addedBy === "user") score += BONUS.own;
  if (isGlue(word)) score += BONUS.glue;
  return score;
}

/** Finds an inflected or compounded form. */
function sharesPrefix(headword: string, tokens: ReadonlySet<string>): boolean {
  if (headword.length < SHORTEST_PREFIX) return false;
  for (const token of tokens) {
    // Looks both ways, so a passage that holds only `karn` also finds the headword `karnath`.
    if (token.length >= SHORTEST_PREFIX && (headword.startsWith(token) || token.startsWith(headword)))
      return true;
  }
  return false;
}

function scoreMeaning(meaning: WordMeaning, passage: PassageTokens, direction: TranslationDirection) {
  const points = POINTS[direction];
  const english = meaning.english.toLowerCase().trim();
  if (english === "") return { gloss: 0, context: 0 };
  // A whole phrase returns at once, and its parts and context add nothing. It is tried before
  // stopwords are removed, so a phrase made only of them can still match here.
  if (english.includes(" ") && passage.normalised.includes(` ${english} `))
    return { gloss: points.phrase, context: 0 };

  let gloss = 0;
  for (const part of tellingWords(english)) {
    if (passage.tokens.has(part)) gloss += points.gloss;
    else if (passage.stems.has(stem(part))) gloss += points.glossStem;
  }
  const inContext = tellingWords(meaning.context ?? "").filter((part) => passage.tokens.has(part));
  return { gloss, context: inContext.length * BONUS.context };
}

const tellingWords = (text: string): string[] => foldedTokens(text).filter((part) => !STOPWORDS.has(part));
