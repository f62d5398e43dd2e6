/** A translation while the writer works on it, and what each step makes of it. Nothing here asks or saves anything. */
import type { ProposedWord, VocabularyUsage, WordProposal } from "../../../common/languages/translator.ts";
import { slugify } from "../../../common/new-ids.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import type { CallProblem } from "../call-problem.ts";

export interface ProposalRow {
  /** Stays while the row's word changes. */
  key: string;
  word: ProposedWord;
  status: "proposed" | "accepted" | "rejected";
  busy: boolean;
  error: CallProblem | null;
  note: string | null;
  /** What the writer has typed for it so far; null while nobody edits it. */
  editing: WordProposal | null;
  /** The writer changed the proposal by hand. */
  edited: boolean;
  /** The headwords that were tried in this place. */
  rejections: readonly string[];
}

export interface TranslatorResultView {
  /** Tells this showing of a result from any other, also of the same record. */
  key: string;
  /** The pair that it was made for; the pickers may show another by now. */
  languageId: string;
  intoEnglish: boolean;
  translation: string;
  literal_gloss: string | null;
  notes: string | null;
  model: string;
  /** Null for a translation from the history, which does not keep it. */
  vocabulary: VocabularyUsage | null;
  proposals: readonly ProposalRow[];
  sourceInput: string;
  historyId: string;
  userEdited: boolean;
  /** The filter under which it last changed. */
  changedUnder: SpoilerThreshold | undefined;
}

export interface TextSpan {
  start: number;
  end: number;
}

export function proposalRow(word: ProposedWord): ProposalRow {
  return {
    key: crypto.randomUUID(),
    word,
    status: "proposed",
    busy: false,
    error: null,
    note: null,
    editing: null,
    edited: false,
    rejections: [word.headword],
  };
}

export function withRow(
  result: TranslatorResultView,
  key: string,
  change: Partial<ProposalRow>,
): TranslatorResultView {
  return {
    ...result,
    proposals: result.proposals.map((row) => (row.key === key ? { ...row, ...change } : row)),
  };
}

/** A shorter headword would be found inside words that have nothing to do with it. */
const SHORTEST_INFLECTED = 4;

/** Where a headword stands as a word of its own, in any letter case; failing that, where it stands inflected. */
function occurrences(text: string, headword: string): RegExpExecArray[] {
  const literal = headword.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
  const find = (pattern: string) => [...text.matchAll(new RegExp(pattern, "giu"))];
  const whole = find(`(?<![\\p{L}\\p{M}\\p{N}])${literal}(?![\\p{L}\\p{M}\\p{N}])`);
  return whole.length > 0 || headword.length < SHORTEST_INFLECTED ? whole : find(literal);
}

function replaceFirst(text: string, old: string, replacement: string): { text: string; found: number } {
  const found = occurrences(text, old);
  const [first] = found;
  if (!first) return { text, found: 0 };
  // It began a sentence, so the new word does too.
  const isCapitalised = /^\p{Lu}/u.test(first[0]) && !/^\p{Lu}/u.test(old);
  const written = isCapitalised ? replacement.replace(/^./u, (letter) => letter.toUpperCase()) : replacement;
  return {
    text: text.slice(0, first.index) + written + text.slice(first.index + first[0].length),
    found: found.length,
  };
}

const withTried = ({ rejections }: ProposalRow, headword: string) => [...new Set([...rejections, headword])];

export function withEditedWord(
  result: TranslatorResultView,
  row: ProposalRow,
  word: WordProposal,
): TranslatorResultView {
  const [old, now] = [row.word.headword, word.headword];
  const { text, found } =
    old === now ? { text: result.translation, found: 1 } : replaceFirst(result.translation, old, now);
  let note = null;
  if (found === 0) note = `"${old}" wasn't found in the translation text, so only the word itself changed.`;
  if (found > 1) {
    note = `Changed the first "${old}" in the translation to "${now}". The other ${found - 1} were left alone. Edit the text above if they should change too.`;
  }
  return withRow({ ...result, translation: text }, row.key, {
    word: { ...word, id: slugify(now) || row.word.id },
    editing: null,
    edited: true,
    error: null,
    note,
    rejections: withTried(row, now),
  });
}

export function withAnotherWord(
  result: TranslatorResultView,
  row: ProposalRow,
  word: ProposedWord,
): TranslatorResultView {
  const old = row.word.headword;
  const { text, found } = replaceFirst(result.translation, old, word.headword);
  const note =
    found > 1
      ? `Replaced the first "${old}" with "${word.headword}". The other ${found - 1} were left alone. Check the translation still reads correctly.`
      : null;
  const rejections = withTried(row, word.headword);
  return withRow({ ...result, translation: text }, row.key, {
    ...proposalRow(word),
    key: row.key,
    note,
    rejections,
  });
}

export function withDiscardedWord(result: TranslatorResultView, row: ProposalRow): TranslatorResultView {
  const { headword } = row.word;
  const remains = occurrences(result.translation, headword).length > 0;
  const neverAdded = remains
    ? `Discarded. "${headword}" was never added to your language.`
    : "Discarded. Nothing was added to your language.";
  const fate = row.status === "accepted" ? `Moved "${headword}" to the Bin.` : neverAdded;
  const note = remains
    ? `${fate} It still appears in the translation above; edit the text if you want it gone.`
    : fate;
  return withRow(result, row.key, { status: "rejected", busy: false, editing: null, error: null, note });
}

/** Null when what was selected no longer stands there: the replacement would land in the middle of other words. */
export function withRedoneSpan(
  result: TranslatorResultView,
  { start, end, text }: TextSpan & { text: string },
  answer: { replacement: string; proposed_words: readonly ProposedWord[] },
): TranslatorResultView | null {
  const { translation, proposals } = result;
  if (translation.slice(start, end) !== text) return null;
  const listed = new Set(proposals.map(({ word }) => word.headword));
  // A double click also selects the space after a word, and the replacement comes without one.
  const from = end - text.trimStart().length;
  const to = start + text.trimEnd().length;
  return {
    ...result,
    translation: translation.slice(0, from) + answer.replacement + translation.slice(to),
    userEdited: true,
    proposals: [
      ...proposals,
      ...answer.proposed_words.filter(({ headword }) => !listed.has(headword)).map(proposalRow),
    ],
  };
}
