/** A model's quote is never taken on trust. The person is only ever shown words that stand in the source. */
import type { FactSupport } from "../../../common/ai/proposals/extraction.ts";
import { plainPunctuation } from "../../../common/plain-punctuation.ts";

export interface QuoteEvidence {
  support: FactSupport;
  /** Empty exactly when it is unverified. */
  quote: string;
}

const LOCATE_MIN_COVERAGE = 0.6;
const LOCATE_MIN_SHARED_WORDS = 2;
const LOCATE_STOPWORDS = new Set(
  "a an and are as at be been but by for from had has have he her him his in into is it its of on or she that the their them then there they this to was were when which who will with you".split(
    " ",
  ),
);

export const collapseWhiteSpace = (text: string): string => text.replace(/\s+/g, " ").trim();

/** Folds only what copying changes: the style of quotes and dashes, white space, and case. */
export const normaliseForSourceMatch = (text: string): string =>
  collapseWhiteSpace(plainPunctuation(text)).toLowerCase();

export function occursInSource(candidate: string, normalisedSource: string): boolean {
  const wanted = normaliseForSourceMatch(candidate);
  return wanted !== "" && normalisedSource.includes(wanted);
}

/** What the model says of its own quote can lower the grade, never raise it. */
export function verifyQuote(
  claimedQuote: string,
  claimedSupport: "stated" | "inferred" | undefined,
  source: string,
  normalisedSource: string,
): QuoteEvidence {
  const quote = claimedQuote.trim();
  if (occursInSource(quote, normalisedSource)) return { support: claimedSupport ?? "stated", quote };
  const sentence = locateSupportingPassage(quote, source);
  return sentence === undefined
    ? { support: "unverified", quote: "" }
    : { support: "inferred", quote: sentence };
}

/** The sentence that a paraphrase stands for. Coverage is of the quote, so sharing only a name is not enough. */
function locateSupportingPassage(quote: string, source: string): string | undefined {
  const wanted = new Set(distinctiveWords(quote));
  if (wanted.size < LOCATE_MIN_SHARED_WORDS) return undefined;
  let best: string | undefined;
  let mostShared = LOCATE_MIN_SHARED_WORDS - 1;
  for (const sentence of sourceSentences(source)) {
    const shared = new Set(distinctiveWords(sentence).filter((word) => wanted.has(word))).size;
    if (shared <= mostShared || shared / wanted.size < LOCATE_MIN_COVERAGE) continue;
    best = sentence;
    mostShared = shared;
  }
  return best;
}

function distinctiveWords(phrase: string): string[] {
  const words = normaliseForSourceMatch(phrase).match(/[a-z0-9][a-z0-9'-]*[a-z0-9]/g) ?? [];
  return words.filter((word) => !LOCATE_STOPWORDS.has(word));
}

function sourceSentences(text: string): string[] {
  return text
    .split(/(?<=[.!?])\s+|\n{2,}/)
    .map(collapseWhiteSpace)
    .filter((sentence) => sentence !== "");
}
