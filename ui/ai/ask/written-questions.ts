/** What stands in the composer, and what it took the place of. All of it is there again when Tavro starts. */
import { ABSENT } from "../../../common/persistence.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";

export interface WrittenQuestion {
  text: string;
  /** What Tavro had put there, from all that this filter shows. */
  prepared?: { text: string; threshold: SpoilerThreshold };
}

/** The newest stands in the composer. Each of the others returns once the one after it has been asked. */
export type WrittenQuestions = readonly WrittenQuestion[];

const isBlank = ({ text }: WrittenQuestion): boolean => text.trim() === "";

/** What Tavro prepared while the filter showed more may quote what is hidden now. It waits for the filter. */
export const questionInBox = (
  written: WrittenQuestions,
  threshold: SpoilerThreshold,
): WrittenQuestion | undefined =>
  written.findLast(({ prepared }) => !prepared || showsNoMore(prepared.threshold, threshold));

export function withTyped(
  written: WrittenQuestions,
  threshold: SpoilerThreshold,
  text: string,
): WrittenQuestions {
  const before = questionInBox(written, threshold);
  const after = before && text.trim() !== "" ? { ...before, text } : { text };
  return before ? written.map((one) => (one === before ? after : one)) : [...written, after];
}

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

export async function keepWritten(written: WrittenQuestions): Promise<void> {
  if (written.every(isBlank)) await discardKeptDraft(KEY);
  else keepDraft(KEY, { loadedAs: ABSENT, entry: { written }, body: "" });
}

export async function loadWritten(): Promise<WrittenQuestions> {
  const kept = await loadKeptDraft(KEY);
  return (kept?.entry["written"] as WrittenQuestions | undefined) ?? [];
}
