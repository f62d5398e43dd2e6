/** The sections of a request's message that carry words. */
import type { PinnedWord, TranslationDirection, VocabularyUsage } from "../../common/languages/translator.ts";
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { normaliseToken } from "../../common/languages/word-folding.ts";
import { hasText } from "../../common/unknown-values.ts";
import { bullets, paragraphs, section } from "./prompt-layout.ts";
import { meaningsOf } from "./word-scoring.ts";

/**
 * Used when the list of words is empty. This table and `WITH_WORDS` are both indexed by the
 * translation direction, so a new direction needs a text in each.
 */
const WITHOUT_WORDS = {
  "to-english":
    "No vocabulary has been recorded for this language yet. Work out the meaning from the language rules above, and say in notes how confident you are.",
  "to-language":
    "No vocabulary has been established yet. Coin what the passage needs, and keep your coinages consistent with each other.",
};

const WITH_WORDS = {
  "to-english":
    "These are the established meanings. Use them; do not overrule a recorded meaning with a guess.",
  "to-language":
    "Reuse these words wherever they fit. Do not coin a new word when one of these already carries the meaning, and do not invent a second form for a meaning already listed.",
};

const ACCEPTED =
  "These are the writer's settled choices for these meanings. Use THESE words. Do not use a synonym or an alternative coinage for a meaning that already has a word. They are listed in dictionary form: inflect them as the grammar requires, because a regular ending, agreement marker, prefix or contraction on a settled word is still that word. Only when no inflection can satisfy a rule (it would take a different word entirely), keep the writer's word and state the clash in notes.";

/**
 * The keys are also the type of the `mode` parameter below, so a text added here widens what
 * callers may pass.
 */
const ESTABLISHED = {
  writing:
    "These words are part of the language: the writer wrote or accepted them. Keep the writer's choice of word, and never swap it for a new coinage or a synonym you prefer. They are listed in dictionary form, and their surface form may change where the language's own grammar requires (case, agreement, possession, plurals, contractions, prefixes and suffixes): an inflected form is still that word, not a replacement for it. Only when no inflection can satisfy a rule (it would need another word entirely), keep the writer's word and name the conflicting rule in notes.",
  reading:
    "These words are recorded in the language with the meanings listed. Use the recorded meaning, and never overrule it with a guess. They are listed in dictionary form, so read a form that carries an ending, prefix or contraction added by the grammar as the same word inflected, not as a new word.",
};

export function composeVocabularyBlock(
  vocabulary: readonly VocabularyIndexEntry[],
  { sent, total, strategy }: VocabularyUsage,
  direction: TranslationDirection,
): string {
  if (vocabulary.length === 0) return section("Vocabulary", WITHOUT_WORDS[direction]);
  // Only `full` may claim completeness. The other strategies share the partial wording: with
  // `sent` 140 and `total` 161 it reads "140 of 161 recorded words" and adds that unlisted words
  // exist, so that the reader does not coin duplicates of them.
  const extent =
    strategy === "full"
      ? `The complete vocabulary established for this language (${total} words).`
      : `The part of this language's vocabulary relevant to this passage: ${sent} of ${total} recorded words. Words not listed here still exist; if you need a meaning you think already has a word, say so in notes rather than coining a duplicate.`;
  return section("Vocabulary", bullets(vocabulary.map(wordRow)), paragraphs(extent, WITH_WORDS[direction]));
}

/**
 * The leading space belongs to the result, so callers append it without a test; a missing or empty
 * register adds nothing.
 */
const inRegister = (register: string | undefined): string => (register ? ` [${register}]` : "");

/**
 * `Ätta`, a noun meaning cat in the register low and made of stone and heart, becomes `Ätta ·
 * noun: cat [low] <stone+heart>`. A missing part of speech or compound takes its separators with
 * it.
 */
function wordRow(word: VocabularyIndexEntry): string {
  const glosses = meaningsOf(word).map(
    ({ english, context, register }) => `${english}${context ? ` (${context})` : ""}${inRegister(register)}`,
  );
  const part = word.partOfSpeech ? ` · ${word.partOfSpeech}` : "";
  const roots = word.compoundsOf?.length ? ` <${word.compoundsOf.join("+")}>` : "";
  // Joining no glosses gives an empty string, not null, which is why `||` supplies the
  // placeholder.
  return `${word.headword}${part}: ${glosses.join("; ") || "(no gloss recorded)"}${roots}`;
}

export function composePinnedBlock(pinned: readonly PinnedWord[] = []): string {
  // A blank headword would leave a row that starts with a colon and settles nothing, so it is
  // dropped first.
  const rows = pinned
    .filter(({ headword }) => hasText(headword))
    .map(({ headword, english, register }) => `${headword}: ${english}${inRegister(register)}`);
  return section("Words the writer has already accepted", bullets(rows), ACCEPTED);
}

/** `where` names the text that they stand in. Pinned words have a section of their own and are left out. */
export function composeCanonicalTermsBlock(
  entries: readonly VocabularyIndexEntry[],
  where: string,
  pinned: readonly PinnedWord[] = [],
  mode: keyof typeof ESTABLISHED,
): string {
  // Both sides are folded before they are compared, so a pinned `Vel'ra` also removes an entry
  // spelled `velra`. Otherwise one word could stand in two sections with different instructions.
  const accepted = new Set(pinned.map(({ headword }) => normaliseToken(headword)));
  // Unlike `wordRow`, this gives the primary meaning alone; when that is null or empty, the
  // headword stands without a colon.
  const rows = entries
    .filter(({ headword }) => !accepted.has(normaliseToken(headword)))
    .map(({ headword, primaryMeaning }) => (primaryMeaning ? `${headword}: ${primaryMeaning}` : headword));
  // `mode` follows a parameter with a default, so a caller without pinned words passes `undefined`
  // or an empty list to reach it.
  return section(`Established words already in ${where}`, bullets(rows), ESTABLISHED[mode]);
}
