/** A refusal, an outage, an old list and something missing on this computer always read differently. */
import type { LocalReason, MembershipFailure, SubAnswer } from "../../../common/collab/membership.ts";
import { refusalWords } from "../../../common/collab/membership-refusals.ts";
import { longDate } from "../../widgets/written-dates.ts";
import type { Overview } from "./membership-answers.ts";

/**
 * `kind` says what happened and `tone` how it looks. They are not the same: an outage and an old
 * list are different kinds that share the tone "problem".
 */
export interface RoomNotice {
  readonly kind: "refused" | "unreachable" | "stale" | "idle" | "done";
  readonly tone: "refused" | "problem" | "idle" | "done";
  readonly headline: string;
  readonly detail: string;
  readonly whatNow?: string | undefined;
  /** For reports, never the headline. */
  readonly technical?: string;
}

/**
 * The wording half of a notice. It is spread together with one of the constants below, which
 * supply `kind` and `tone`, so a text cannot change how its notice is classed.
 */
type Words = Pick<RoomNotice, "headline" | "detail" | "whatNow">;

const REFUSED = { kind: "refused", tone: "refused" } as const;
const UNREACHABLE = { kind: "unreachable", tone: "problem" } as const;
const IDLE = { kind: "idle", tone: "idle" } as const;

/**
 * Typed as a record over `LocalReason`, so a new reason does not compile until it has words here.
 * These all appear as idle, because nobody refused and nothing broke.
 */
const LOCAL_WORDS: Record<LocalReason, Words> = {
  "not-configured": {
    headline: "The Vodeziz’ Eviz is not set up in this copy of Tavro.",
    detail: "Your world works as before.",
  },
  "signed-out": {
    headline: "You are not signed in.",
    detail: "The Vodeziz’ Eviz knows its members by their accounts.",
    whatNow: "Sign in, then try again.",
  },
  "no-world": { headline: "No world is open.", detail: "Nothing was sent.", whatNow: "Open a world first." },
  "world-not-identified": {
    headline: "This world has no identity yet.",
    detail: "The Vodeziz’ Eviz tells worlds apart by it.",
    whatNow: "Give it one under Room, then try again.",
  },
  "history-not-on": {
    headline: "World history is not on for this world.",
    detail: "Vodeziz’ Eviz needs it to keep collaborative changes safe. Nothing was hosted.",
    whatNow: "Try again, and turn it on when Tavro asks.",
  },
};

/** The service tells nobody that they were removed. */
export const NOT_A_MEMBER_NOW: RoomNotice = {
  ...IDLE,
  headline: "You sent this world’s owner changes from here, but this account is not a member now.",
  detail: "What you wrote is still on this computer, under Sent changes.",
  whatNow: "To send more, ask the owner for a new invitation.",
};

export function doneNotice(headline: string, detail: string): RoomNotice {
  return { kind: "done", tone: "done", headline, detail };
}

/** For whoever has left the screen that would have shown it. */
export const CODE_NOT_SHOWN = doneNotice(
  "An invitation has been created, but its code could not be shown to you.",
  "Under Members, press Replace beside the invitation to get a new code.",
);

/**
 * The first sentence becomes the headline and the rest the detail. The lookbehind splits at the
 * space after a full stop and leaves the stop in place: "It is full. Ask Ada. Then wait." gives
 * "It is full." and "Ask Ada. Then wait.". A single sentence leaves the detail empty, and a
 * question mark does not split.
 */
export function refusedNotice(sentences: string): RoomNotice {
  const [headline = "", ...more] = sentences.split(/(?<=\.) /);
  return { ...REFUSED, headline, detail: more.join(" ") };
}

/**
 * There is no default branch, so an outcome added to `MembershipFailure` shows up as a type error
 * here and not as a missing notice.
 */
export function membershipNotice(failure: MembershipFailure): RoomNotice {
  switch (failure.outcome) {
    case "refused": {
      // The words come as a pair, what happened and what to do now. A code without words still
      // counts as a refusal and must not slide into the outage below.
      const words = refusalWords(failure.code);
      if (words) return { ...REFUSED, headline: words[0], detail: "Nothing was changed.", whatNow: words[1] };
      return {
        ...REFUSED,
        headline: "The Vodeziz’ Eviz refused that.",
        detail:
          "It gave a reason this version of Tavro does not recognise, so nothing here can explain it properly. Nothing was changed.",
        whatNow: "Updating Tavro may help. Please report it either way.",
      };
    }
    // Unreadable answers arrive here too. The request may have been carried out before its answer
    // was lost, so the text must not promise that nothing changed, as the refusals and the old
    // list do.
    case "unreachable":
      return {
        ...UNREACHABLE,
        headline: "Tavro could not reach the Vodeziz’ Eviz.",
        detail:
          "This is not a refusal. Nobody said no: Tavro could not find out one way or the other, so it cannot tell you whether anything happened.",
        whatNow: "Check your connection and try again. Nothing on your own disk has changed.",
        technical: failure.reason,
      };
    case "stale-roster":
      return {
        kind: "stale",
        tone: "problem",
        headline: "Tavro’s list of this world was out of date.",
        detail:
          "Nothing was sent and nothing was changed. This happens when the world has moved on (or you have switched worlds) since the list on screen was read.",
        whatNow: "Reload the Vodeziz’ Eviz and try again.",
        technical: failure.reason,
      };
    case "not-collaborating":
      return { ...IDLE, ...LOCAL_WORDS[failure.because] };
  }
}

const SUB_READS = {
  invitations: {
    refused: "Tavro may not show this world’s pending invitations.",
    headline: "Tavro could not read this world’s pending invitations.",
    detail:
      "There may be invitations outstanding that are not shown below. This is not the same as there being none.",
  },
  names: {
    refused: "Tavro may not look up this world’s names.",
    headline: "Tavro could not look up this world’s names.",
    detail:
      "Everyone below whose name is missing may in fact have one. This is not the same as nobody having set one.",
  },
};

/**
 * Null means that the part was read, even if it has no rows: an empty list is an answer, not a
 * problem. `refused` is taken out before the spread because it is a headline for the other case
 * and no field of a notice.
 */
export function subReadNotice(part: keyof typeof SUB_READS, answer: SubAnswer<unknown>): RoomNotice | null {
  if (answer.outcome === "ok") return null;
  const { refused, ...words } = SUB_READS[part];
  if (answer.outcome === "unreachable") {
    return { ...UNREACHABLE, ...words, whatNow: "Reload the Vodeziz’ Eviz.", technical: answer.reason };
  }
  // Only the first half of the pair is used. The advice in the second half is left out, so this
  // notice has no `whatNow`.
  const detail = refusalWords(answer.code)?.[0] ?? "The Vodeziz’ Eviz refused that part of the read.";
  return { ...REFUSED, headline: refused, detail };
}

/**
 * Only the owner can resume hosting, so the advice differs by role: the owner is sent to the
 * controls, everybody else to the owner.
 */
const CLOSED_FOR_OWNER: Words = {
  headline: "This Vodeziz’ Eviz is closed. You stopped hosting this world.",
  detail:
    "Nobody else can reach it and no new work can be proposed to you through it. Nothing was deleted: your world on disk is untouched, and every change anyone proposed to you is still in your Change Inbox.",
  whatNow:
    "You can start hosting it again below. Read what resuming does and does not bring back before you do.",
};

const CLOSED_FOR_OTHERS: Words = {
  headline: "This Vodeziz’ Eviz is closed.",
  detail:
    "Its owner has stopped hosting it, so nothing can be proposed through it and nobody new can join. Nothing on your own disk has changed, and nothing you already sent has been deleted.",
  whatNow: "Only the world’s owner can start hosting it again.",
};

/**
 * Expects a room already known to be closed, which the roster checks first. `detail` comes after
 * the spread so that it replaces the plain one; without a date that can be written out, the
 * sentence about it is dropped.
 */
export function closedRoomNotice({ myRole, closedAt }: Overview): RoomNotice {
  const words = myRole === "owner" ? CLOSED_FOR_OWNER : CLOSED_FOR_OTHERS;
  const date = longDate(closedAt);
  return { ...IDLE, ...words, detail: date ? `${words.detail} Hosting stopped on ${date}.` : words.detail };
}
