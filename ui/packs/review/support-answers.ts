/** What a person says about the entry types and the calendar that a pack brings. */
import { inWords } from "../../../common/display-words.ts";
import type {
  CatalogueMergePlan,
  PackSupportChoices,
  PackSupportPlan,
  SupportChoice,
  SupportFileRow,
} from "../../../common/packs/support.ts";

export type SupportAnswer = "keep" | "theirs";

export interface SupportAnswers {
  /** By entry type; one that is not named is kept. */
  types: ReadonlyMap<string, SupportAnswer>;
  calendar: SupportAnswer;
  switchTo: SupportAnswer;
}

export const KEEP_EVERYTHING: SupportAnswers = { types: new Map(), calendar: "keep", switchTo: "keep" };

const choiceOf = (answer: SupportAnswer | undefined): SupportChoice =>
  answer === "theirs" ? "use-pack" : "keep-mine";

export function supportChoicesOf(
  { schemas, calendar }: PackSupportPlan,
  answers: SupportAnswers,
): PackSupportChoices {
  const different = schemas.filter(({ state }) => state === "different");
  return {
    schemas: Object.fromEntries(different.map(({ id }) => [id, choiceOf(answers.types.get(id))])),
    ...(calendar?.state === "different" && { calendar: choiceOf(answers.calendar) }),
    makeCalendarActive: calendar !== null && !calendar.active && answers.switchTo === "theirs",
  };
}

/** Empty when nothing is named. */
export function mergeSummary({ added, kept }: CatalogueMergePlan): string {
  const sentences = [
    added.length > 0 && `Adds ${inWords(added)}.`,
    kept.length > 0 && `Keeps your ${inWords(kept)}.`,
  ];
  return sentences.filter(Boolean).join(" ");
}

export function pickListSummary(lists: readonly SupportFileRow[]): string {
  return mergeSummary({
    added: lists.flatMap(({ name, state }) => (state === "missing" ? name : [])),
    kept: lists.flatMap(({ name, state }) => (state === "missing" ? [] : name)),
  });
}
