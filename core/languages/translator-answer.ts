/** Reads what the model answered. Of any answer only texts come out. */
import type { ProposedWord } from "../../common/languages/translator.ts";
import { slugify } from "../../common/new-ids.ts";
import { hasText, isMapping } from "../../common/unknown-values.ts";

export type TranslatorAnswer = Readonly<Record<string, unknown>>;

const FENCE = "```";

/** The one object of an answer, also inside a fence or between sentences. A list counts as an object without keys. */
export function tryParseJson(text: string): TranslatorAnswer | null {
  let candidate = text.trim();
  if (candidate.startsWith(FENCE) && candidate.endsWith(FENCE)) {
    candidate = candidate.slice(FENCE.length, -FENCE.length).replace(/^json/, "").trim();
  }
  const first = candidate.indexOf("{");
  const last = candidate.lastIndexOf("}");
  if (first > 0 && last > first) candidate = candidate.slice(first, last + 1);
  try {
    const value: unknown = JSON.parse(candidate);
    if (Array.isArray(value)) return {};
    return isMapping(value) ? value : null;
  } catch {
    return null;
  }
}

/** Null without a headword or a meaning. */
export function readProposedWord(value: unknown): ProposedWord | null {
  const { headword, english, context, register, part_of_speech, compounds_of } = isMapping(value)
    ? value
    : {};
  if (!hasText(headword) || !hasText(english)) return null;
  const roots = Array.isArray(compounds_of) ? compounds_of.filter(hasText) : [];
  return {
    id: slugify(headword) || headword.trim(),
    headword: headword.trim(),
    english: english.trim(),
    ...(hasText(context) && { context: context.trim() }),
    ...(hasText(register) && { register: register.trim() }),
    ...(hasText(part_of_speech) && { part_of_speech: part_of_speech.trim() }),
    ...(roots.length > 0 && { compounds_of: roots }),
  };
}

/** Each id once, as it was first proposed. */
export function normaliseNewWords(value: unknown): ProposedWord[] {
  const words = new Map<string, ProposedWord>();
  for (const word of (Array.isArray(value) ? value : []).map(readProposedWord)) {
    if (word && !words.has(word.id)) words.set(word.id, word);
  }
  return [...words.values()];
}
