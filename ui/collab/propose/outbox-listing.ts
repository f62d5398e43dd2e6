/** The outbox in words. A list that could not be read is never drawn as an empty one. */
import {
  type DiscardAnswer,
  OUTBOX_STANDINGS,
  type OutboxAnswer,
  type OutboxItemView,
  type OutboxStanding,
} from "../../../common/collab/submission.ts";
import { SUPPORT_EMAIL } from "../../../common/maker.ts";
import { isMapping, isOneOf, isText, messageOf, textsOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { ChipTone } from "../../widgets/chip.tsx";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { asSentence } from "../as-sentence.ts";
import { refusalSentence } from "./submit-answers.ts";

/**
 * The added outcome is made on this side, for a call that failed or an answer of the wrong shape.
 * "damaged" is different: there the answer itself says so.
 */
export type OutboxListing = OutboxAnswer | { outcome: "unreadable"; reason: string };

/**
 * Discard results carry no headline, so only `detail` can be relied on. `technical` holds the raw
 * reason, kept apart from the sentence meant for people.
 */
export interface OutboxNotice {
  severity: Severity;
  headline?: string;
  detail: string;
  technical?: string;
}

/**
 * Both the headline of an unreadable list and the reason given when an answer did arrive but did
 * not have the expected shape.
 */
const UNREADABLE = "Tavro could not read its own list of work waiting to be sent.";

/**
 * The record covers the whole of `OutboxStanding`, so a standing added to that type does not
 * compile until it has words here. Rows look their words up without a fallback, and may do so
 * because `readOutboxRow` lets only known standings through.
 */
export const STANDING_WORDS: Readonly<
  Record<OutboxStanding, { label: string; tone: ChipTone; sentence: string }>
> = {
  ready: {
    label: "Waiting",
    tone: "info",
    sentence: "It is safe on this computer, and next in line to be sent.",
  },
  "waiting-backoff": {
    label: "Waiting",
    tone: "info",
    sentence: "The last try got no answer. It is safe on this computer, and Tavro will try again.",
  },
  "held-other-world": {
    label: "Another world",
    tone: "neutral",
    sentence: "It was written in another world, and is sent when you open that one.",
  },
  "held-other-account": {
    label: "Another account",
    tone: "neutral",
    sentence: "It was written under another account, and is sent when that one signs in.",
  },
  "standing-unknown": { label: "Waiting", tone: "info", sentence: "It is safe on this computer." },
  delivered: {
    label: "Delivered",
    tone: "ok",
    sentence: "The Vodeziz’ Eviz has it. Follow it under Sent changes.",
  },
  refused: {
    label: "Refused",
    tone: "danger",
    // Nothing about the owner: an earlier try, whose answer was lost, may have reached them.
    sentence: "The Vodeziz’ Eviz refused it.",
  },
  "not-submitted": {
    label: "Not sent",
    tone: "danger",
    sentence: "Something on this computer kept it from being sent.",
  },
  exhausted: {
    label: "Given up",
    tone: "warn",
    sentence: "No try got an answer, and Tavro has stopped trying.",
  },
  expired: {
    label: "Too old",
    tone: "warn",
    sentence: "It waited for 14 days, and will not be sent any more.",
  },
  unsendable: {
    label: "Cannot be sent",
    tone: "danger",
    sentence: "It can no longer be sent as it was saved.",
  },
};

export function loadOutboxListing(): Promise<OutboxListing> {
  // A rejected call becomes a listing like the others, so the screen has one value to draw and
  // needs no error path of its own.
  return bridge()
    .listSubmissionOutbox()
    .then(readOutboxListing, (error: unknown) => ({ outcome: "unreadable", reason: messageOf(error) }));
}

/**
 * One row that cannot be read makes the whole list unreadable. Leaving out just that row would
 * show a shorter list, and hide work that is still waiting. So two good rows and one with the
 * standing "flying" give "unreadable", not two rows.
 */
export function readOutboxListing(answer: unknown): OutboxListing {
  const unreadable = { outcome: "unreadable", reason: UNREADABLE } as const;
  if (!isMapping(answer)) return unreadable;
  const { outcome, detail, items, sessionKnown } = answer;
  // Looked at before `items`, because a damaged outbox need not bring any.
  if (outcome === "damaged") return { outcome, detail: isText(detail) ? detail : "no detail was given" };
  if (outcome !== "ok" || !Array.isArray(items)) return unreadable;
  const rows = items.map(readOutboxRow);
  // An empty array passes this check, so "ok" with no items is the one answer that counts as an
  // empty outbox. Anything but a plain true for `sessionKnown` is taken as false.
  return rows.every((row) => row !== null)
    ? { outcome, items: rows, sessionKnown: sessionKnown === true }
    : unreadable;
}

/**
 * Uid, standing and the two counts are required, and null tells the caller that one is missing or
 * wrong. The next attempt and the last failure may be absent, and become null inside the row.
 */
function readOutboxRow(row: unknown): OutboxItemView | null {
  if (!isMapping(row)) return null;
  const { changesetUid, standing, attempts, entryCount, nextAttemptAt, lastFailure } = row;
  if (!isText(changesetUid) || !isOneOf(OUTBOX_STANDINGS, standing)) return null;
  // `Number.isFinite` converts nothing: the text "3" is refused, as are NaN and Infinity. It does
  // not narrow the type either, which is why `Number()` is applied to both below.
  if (!Number.isFinite(attempts) || !Number.isFinite(entryCount)) return null;
  return {
    ...textsOf(row, "intent", "queuedAt"),
    changesetUid,
    standing,
    attempts: Number(attempts),
    entryCount: Number(entryCount),
    nextAttemptAt: isText(nextAttemptAt) ? nextAttemptAt : null,
    lastFailure: isText(lastFailure) ? lastFailure : null,
    ...(row["isFromElsewhere"] === true && { isFromElsewhere: true }),
    ...(row["neverWaited"] === true && { neverWaited: true }),
  };
}

/** A proposal that leaves at once has no place in the outbox that people see. */
export function withoutFirstSends(listing: OutboxListing | null): OutboxListing | null {
  // A list that is not there yet, unreadable or damaged goes through as it is. Turning it into an
  // empty one here would make `outboxListState` say that nothing is waiting.
  if (listing?.outcome !== "ok") return listing;
  return { ...listing, items: listing.items.filter(({ neverWaited }) => !neverWaited) };
}

/** What stands in the place of the rows; null when there are some. */
export function outboxListState(listing: OutboxListing | null): (OutboxNotice & { headline: string }) | null {
  // Null here means that no answer has come yet, which must not be worded like an empty list. The
  // checks run from the least known to the most, so that `items` is touched only once the outcome
  // is "ok".
  if (!listing) {
    return {
      severity: "info",
      headline: "Tavro has not yet said what is waiting.",
      detail: "Until it does, this is not a statement that nothing is waiting.",
    };
  }
  if (listing.outcome === "unreadable") {
    return {
      severity: "danger",
      headline: UNREADABLE,
      detail:
        "THIS IS NOT THE SAME AS NOTHING WAITING. There may be changes here that Tavro could not see, and none of them has been deleted. Check the list again in a moment.",
      technical: listing.reason,
    };
  }
  if (listing.outcome === "damaged") {
    return {
      severity: "danger",
      headline: "Tavro’s list of work waiting to be sent could not be understood.",
      detail: `It is kept rather than deleted, so nothing you wrote has been thrown away, but Tavro cannot tell you what is in it. If it keeps happening, contact support at ${SUPPORT_EMAIL}.`,
      technical: listing.detail,
    };
  }
  if (listing.items.length > 0) return null;
  return {
    severity: "ok",
    headline: "Nothing is waiting to be sent.",
    detail: "Tavro owes the Vodeziz’ Eviz nothing it has not already delivered or been answered about.",
  };
}

/** Null where the standing has said it all. */
export function failureSentence({ standing, lastFailure }: OutboxItemView): string | null {
  // For a delivered row the failure of an earlier try no longer matters, and the sentence for an
  // expired one already gives the reason.
  if (lastFailure === null || standing === "delivered" || standing === "expired") return null;
  // A refusal is stored as a code without spaces, a colon, a space and the reason: "too-long:
  // Shorten it" gives "too-long" and "Shorten it". The `s` flag lets the reason run over several
  // lines. With any other standing, or no match, both stay undefined and the text is shown as a
  // sentence of its own.
  const [, code, reason] = (standing === "refused" && /^(\S+): (.*)$/s.exec(lastFailure)) || [];
  return code && reason ? refusalSentence(code, reason) : asSentence(lastFailure);
}

/** Only what was delivered exists anywhere else. Of every other row, the outbox holds the one copy. */
export function discardConfirmation(standing: OutboxStanding) {
  // The standings that have ended without a delivery, such as "refused" or "expired", get the
  // stronger warning too.
  return standing === "delivered"
    ? {
        headline: "Remove this from the waiting list?",
        detail:
          "This one is settled, so nothing is still owed. Removing it only clears the row; nothing on your disk and nothing in the Vodeziz’ Eviz changes.",
        confirm: "Remove it",
        cancel: "Keep it",
      }
    : {
        headline: "Throw this away without sending it?",
        detail:
          "Tavro still has this and nobody else does. Throwing it away deletes the only copy of this proposal, and the Vodeziz’ Eviz will never receive it. Your entries on disk are not touched. What is lost is this proposal about them.",
        confirm: "Throw it away",
        cancel: "Keep it",
      };
}

export function discardResultNotice(answer: DiscardAnswer): OutboxNotice {
  if (answer.outcome === "failed") {
    const detail = "Tavro could not change its waiting list, so nothing was discarded. Try again.";
    return { severity: "danger", detail, technical: answer.reason };
  }
  // What remains is a row that had gone before the request came. That is no error, but it must not
  // claim that something was thrown away.
  return answer.outcome === "discarded"
    ? { severity: "ok", detail: "That proposal has been thrown away. Your entries on disk are untouched." }
    : {
        severity: "info",
        detail:
          "That one was no longer in the waiting list. It was sent, or already discarded, while this screen was open. Nothing was deleted by this.",
      };
}
