/** What a person says about the entry types and the calendar that a pack brings. */
import { inWords } from "../../../common/display-words.ts";
import type {
  CatalogueMergePlan,
  PackSupportChoices,
  PackSupportPlan,
  SupportChoice,
  SupportFileRow,
  SupportFileState,
} from "../../../common/packs/support.ts";

export type SupportAnswer = "keep" | "theirs";

export interface SupportAnswers {
  /** By entry type. */
  types: ReadonlyMap<string, SupportAnswer>;
  calendar?: SupportAnswer;
  switchTo: SupportAnswer;
}

/** Everything that is the person's own. */
export const KEEP_EVERYTHING: SupportAnswers = { types: new Map(), switchTo: "keep" };

export const hasChoice = ({ state }: SupportFileRow): boolean =>
  state === "different" || state === "outdated";

/** What happens to it without an answer. */
export const usualAnswer = ({ state }: SupportFileRow): SupportAnswer =>
  state === "outdated" ? "theirs" : "keep";

/** Undefined where the core is to look again: until the update lands, somebody may have made an outdated one their own. */
function choiceOf(row: SupportFileRow, answer = usualAnswer(row)): SupportChoice | undefined {
  if (answer === "keep") return "keep-mine";
  return row.state === "outdated" ? undefined : "use-pack";
}

export function supportChoicesOf(
  { schemas, calendar }: PackSupportPlan,
  answers: SupportAnswers,
): PackSupportChoices {
  const ofTypes = schemas.filter(hasChoice).flatMap((row) => {
    const choice = choiceOf(row, answers.types.get(row.id));
    return choice ? [[row.id, choice] as const] : [];
  });
  const ofCalendar = calendar && hasChoice(calendar) && choiceOf(calendar, answers.calendar);
  return {
    schemas: Object.fromEntries(ofTypes),
    ...(ofCalendar && { calendar: ofCalendar }),
    makeCalendarActive: calendar !== null && !calendar.active && answers.switchTo === "theirs",
  };
}

/** Empty when nothing is named. */
export function mergeSummary({ added, updated, kept }: CatalogueMergePlan): string {
  const sentences = [
    added.length > 0 && `Adds ${inWords(added)}.`,
    updated.length > 0 && `This version changes ${inWords(updated)}, and you have not.`,
    kept.length > 0 && `Keeps your ${inWords(kept)}.`,
  ];
  return sentences.filter(Boolean).join(" ");
}

export function pickListSummary(lists: readonly SupportFileRow[]): string {
  const namesOf = (...states: SupportFileState[]) =>
    lists.flatMap(({ name, state }) => (states.includes(state) ? name : []));
  return mergeSummary({
    added: namesOf("missing"),
    updated: namesOf("outdated"),
    kept: namesOf("same", "different"),
  });
}
