/** What stands in the composer, and what it took the place of. All of it is there again when Tavro starts. */
import { ABSENT } from "../../../common/persistence.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";

export interface WrittenQuestion {
  text: string;
  /** The filter under which somebody last typed it. */
  typedUnder?: SpoilerThreshold;
  /** What Tavro had put there, from all that this filter shows. */
  prepared?: { text: string; threshold: SpoilerThreshold };
}

/** The newest stands in the composer. Each of the others returns once the one after it has been asked. */
export type WrittenQuestions = readonly WrittenQuestion[];

const isBlank = ({ text }: WrittenQuestion): boolean => text.trim() === "";

/** What was written while the filter showed more may tell what is hidden now. It waits for the filter. */
const isHeldBack = ({ typedUnder, prepared }: WrittenQuestion, threshold: SpoilerThreshold): boolean =>
  !showsNoMore(typedUnder ?? prepared?.threshold, threshold);

export const questionInBox = (
  written: WrittenQuestions,
  threshold: SpoilerThreshold,
): WrittenQuestion | undefined => written.findLast((one) => !isHeldBack(one, threshold));

export const isAnyHeldBack = (written: WrittenQuestions, threshold: SpoilerThreshold): boolean =>
  written.some((one) => !isBlank(one) && isHeldBack(one, threshold));

export function withTyped(
  written: WrittenQuestions,
  threshold: SpoilerThreshold,
  text: string,
): WrittenQuestions {
  const before = questionInBox(written, threshold);
  const after = { ...(text.trim() !== "" && before), text, typedUnder: threshold };
  return before ? written.map((one) => (one === before ? after : one)) : [...written, after];
}

/** Whoever has emptied the box finds what it had taken the place of. */
export const withoutEmptied = (written: WrittenQuestions): WrittenQuestions =>
  written.some(({ text }) => text === "") ? written.filter(({ text }) => text !== "") : written;

export function withPrepared(
  written: WrittenQuestions,
  threshold: SpoilerThreshold,
  text: string,
): WrittenQuestions {
  const before = questionInBox(written, threshold);
  const isTyped = before !== undefined && !isBlank(before) && before.text !== before.prepared?.text;
  return [...written.filter((one) => isTyped || one !== before), { text, prepared: { text, threshold } }];
}

/** One that was taken out to be asked, and was not. */
export const withPutBack = (written: WrittenQuestions, question: WrittenQuestion): WrittenQuestions => [
  ...written.filter((one) => !isBlank(one)),
  question,
];

// Like the conversations, they belong to the person and to no world.
const KEY = recoveryDraftKey("", "question to Ask Tavro", "");

export async function keepWritten(written: WrittenQuestions, key = KEY): Promise<void> {
  if (written.every(isBlank)) await discardKeptDraft(key);
  else keepDraft(key, { loadedAs: ABSENT, entry: { written }, body: "" });
}

export async function loadWritten(key = KEY): Promise<WrittenQuestions> {
  const kept = await loadKeptDraft(key);
  return (kept?.entry["written"] as WrittenQuestions | undefined) ?? [];
}
