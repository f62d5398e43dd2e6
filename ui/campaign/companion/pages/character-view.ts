/** A player's own sheet: what is theirs to decide, what they send for it, and what their DM has answered. */
import type {
  ClassChoiceBody,
  PendingChoice,
  SharedCharacter,
  SharedRequest,
} from "../../../../common/campaign/shared-payload.ts";

/** A new one after each answer, also for a phone that slept through it. */
export const choiceKey = ({ assignment, feature, answered = 0 }: PendingChoice): string =>
  JSON.stringify([assignment, feature, answered]);

/**
 * Takes out choices the sheet marks as sent and those whose key is in `leftOut`. The key contains
 * the number of answers so far, so an old key does not hide the same choice when it comes round
 * again.
 */
export function choicesToDecide(
  character: SharedCharacter | null,
  leftOut: readonly string[],
): PendingChoice[] {
  return (character?.choices ?? []).filter((choice) => !choice.sent && !leftOut.includes(choiceKey(choice)));
}

/**
 * The count only changes the hint: 0 adds nothing, 1 gets its own wording, and 3 gives "3 things
 * are yours to decide."
 */
export function levelUpNotice({ raised }: SharedCharacter, toDecide: number) {
  if (!raised) return null;
  const yours =
    toDecide === 1 ? " One thing is yours to decide." : ` ${toDecide} things are yours to decide.`;
  return {
    title: `Your DM raised you to ${raised.className} ${raised.level}`,
    hint: `Everything that goes up on its own already has.${toDecide > 0 ? yours : ""}`,
  };
}

/**
 * Null means there is nothing valid to send: no picks, more than `count`, or one that is not on
 * offer. Fewer than `count` is accepted, so 1 of 2 can be sent.
 */
export function classChoiceSubmission(
  { character }: SharedCharacter,
  { assignment, feature, count, candidates, values = [] }: PendingChoice,
  picks: readonly string[],
): ClassChoiceBody | null {
  const offered = candidates?.map(({ option }) => option) ?? values;
  if (picks.length === 0 || picks.length > count || !picks.every((pick) => offered.includes(pick)))
    return null;
  // Only one of the two lists is ever filled, depending on whether the choice came with
  // candidates.
  return {
    v: 1,
    character,
    assignment,
    feature,
    options: candidates ? picks : [],
    values: candidates ? [] : picks,
  };
}

export function entryRequestState({ name, status }: SharedRequest): { title: string; hint?: string } {
  // Worded for the middle of a sentence; the refused answer opens with the name and so brings its
  // own capitalised fallback.
  const entry = name ?? "the entry you chose";
  switch (status) {
    case "waiting":
      return {
        title: `Asked your DM for ${entry}`,
        hint: "The choice is yours, the entry is not. What you may read about it is a separate question, and it is your DM’s.",
      };
    case "refused":
      return { title: `${name ?? "The entry you chose"} is not yours to read yet.` };
    case "name-only":
      return { title: `Your DM has let you know the name ${entry}, and nothing more yet.` };
    case "shared":
      return { title: `Your DM shared ${entry}. It is in What I know.` };
  }
}

export interface AnswerNotice {
  key: string;
  text: string;
  linkText: string;
  page: "character" | "known";
}

function answersOn(character: SharedCharacter): AnswerNotice[] {
  const toSheet = { linkText: "Open my character", page: "character" } as const;
  // Only the title is used, so the number of open choices does not matter and 0 will do.
  const raised = levelUpNotice(character, 0);
  const answers = (character.requests ?? [])
    .filter(({ status }) => status !== "waiting")
    .map((request) => {
      const text = entryRequestState(request).title;
      const link =
        request.status === "shared" ? ({ linkText: "Open What I know", page: "known" } as const) : toSheet;
      // The text is part of the key, so a request whose status changes counts as a new notice even
      // if its time stays the same.
      return { key: request.atIso + text, text, ...link };
    });
  return raised ? [{ key: raised.title, text: `${raised.title}.`, ...toSheet }, ...answers] : answers;
}

/** What holds no longer, such as an entry that was taken back since, is not said any more. */
export function noticesAfter(
  shown: readonly AnswerNotice[],
  before: SharedCharacter,
  now: SharedCharacter,
): AnswerNotice[] {
  const [old, standing] = [answersOn(before), answersOn(now)];
  const isIn = (notices: readonly AnswerNotice[]) => (notice: AnswerNotice) =>
    notices.some(({ key }) => key === notice.key);
  // New are only answers that `before` did not have. With A shown, A and B before, and A, B and C
  // now, the result is A and C: B was already there and is not announced late.
  const due = standing.filter((notice) => !isIn(old)(notice) && !isIn(shown)(notice));
  return [...shown.filter(isIn(standing)), ...due];
}
