/** The words for each way in which a call about the chairs can fail. */
import type { FailedReading } from "../answer-reading.ts";
import {
  COULD_NOT_READ,
  noteAbout,
  OUTAGE_SENTENCE,
  type TableNote,
  tableRefusalSentence,
  TURNED_DOWN,
  UNREADABLE_SENTENCE,
  wasNeverSent,
  withheldSentence,
} from "../table-messages.ts";

/** The service tells no names. The beginning of the id is enough to compare with what the person sent. */
export const accountLabel = (accountUid: string): string => `Account ${accountUid.slice(0, 8)}`;

const NOT_SENT = "Tavro did not send that.";
const NOBODY_KNOWS = "Nobody knows whether that arrived.";
const NOT_SURE = "If you are not sure why, contact support.";
const NOTHING_CHANGED = `Nothing has been changed on the strength of it. ${UNREADABLE_SENTENCE}`;

/**
 * Pairs what may be told to the person with what the caller may conclude about the seat. When
 * isSettled is false, the call may still have taken effect, so the seat's standing is open until
 * the roster is read again.
 */
interface Failure {
  /** The call certainly changed nothing. */
  isSettled: boolean;
  note: TableNote;
}

/**
 * The parts of a message that differ between admitting and removing. There is no field for an
 * answer withheld after the call had gone out, because failureOf words that case the same for
 * both.
 */
interface FailureWords {
  refused: [headline: string, afterReason: string];
  neverSent: string;
  unreachable: string;
  unreadable: string;
}

/**
 * Turns a failed reading into a note and a verdict on whether the outcome is known. A refusal and
 * a call that never left are settled; a lost line, an unreadable reply and an answer withheld
 * after sending are not, since the table may have acted on the call. The switch has no default, so
 * under strict null checks a new outcome fails to compile until it is given words here.
 */
function failureOf(reading: FailedReading, words: FailureWords): Failure {
  const say = (isSettled: boolean, headline: string, detail: string) => ({
    isSettled,
    note: noteAbout(reading, headline, detail),
  });
  switch (reading.outcome) {
    case "refused":
      // A code for which tableRefusalSentence has no sentence falls back to TURNED_DOWN, so the
      // detail still opens with a reason.
      return say(
        true,
        words.refused[0],
        `${tableRefusalSentence(reading.code) ?? TURNED_DOWN} ${words.refused[1]} ${NOT_SURE}`,
      );
    case "withheld":
      // "Withheld" covers two opposite situations, and wasNeverSent tells them apart. Merging them
      // would either call a sent admission settled or leave doubt about one that never went out.
      return wasNeverSent(reading.because)
        ? say(true, NOT_SENT, `${withheldSentence(reading.because)} ${words.neverSent}`)
        : say(
            false,
            NOBODY_KNOWS,
            `${withheldSentence(reading.because)} Tavro is asking your table who is at it.`,
          );
    case "unreachable":
      return say(false, NOBODY_KNOWS, words.unreachable);
    case "unreadable-reply":
      return say(false, COULD_NOT_READ, words.unreadable);
  }
}

export const admissionFailure = (reading: FailedReading): Failure =>
  failureOf(reading, {
    refused: ["Tavro could not seat them.", "Pressing again will get the same answer."],
    neverSent: "Nothing was sent, so nobody's place at the table changed.",
    unreachable: `Tavro lost touch with its sharing service, so they may or may not have been seated. ${OUTAGE_SENTENCE} Asking again is safe: if they are already at the table, Tavro will be told so.`,
    unreadable: NOTHING_CHANGED,
  });

/**
 * Unlike an admission, an unreadable reply here says outright that the person may still be at the
 * table, so nobody takes the removal for done.
 */
export const removalFailure = (reading: FailedReading): Failure =>
  failureOf(reading, {
    refused: [
      "Tavro could not remove them.",
      "They are still at the table, and pressing again will get the same answer.",
    ],
    neverSent: "Nothing was sent, so they are still at the table.",
    unreachable: `Tavro lost touch with its sharing service, so they may still be at the table. ${OUTAGE_SENTENCE} Trying again is safe: removing somebody who is no longer there is not an error.`,
    unreadable: `Tavro cannot say whether they are still at the table. ${UNREADABLE_SENTENCE}`,
  });

/**
 * Gives a bare note without isSettled, because reading the roster moves nobody and leaves no seat
 * in doubt.
 */
export function rosterFailure(reading: FailedReading): TableNote {
  switch (reading.outcome) {
    case "refused":
      return noteAbout(
        reading,
        "Tavro could not check who is at the table.",
        `${tableRefusalSentence(reading.code) ?? "Tavro’s sharing service would not say."} The list below is only what Tavro itself has done, and asking again will get the same answer. ${NOT_SURE}`,
      );
    // These words claim that nothing was sent, which holds because rereadRoster drops a withheld
    // answer whose question did go out before it can become the trouble shown here. Another caller
    // would have to make the same distinction first.
    case "withheld":
      return noteAbout(
        reading,
        "Tavro did not ask who is at the table.",
        `${withheldSentence(reading.because)} Nothing was sent, so nobody's place at the table changed, but the list below has not been checked against it.`,
      );
    case "unreachable":
      return noteAbout(
        reading,
        "Tavro could not ask who is at the table.",
        `Tavro lost touch with its sharing service. Anybody already at the table is still there. This only means Tavro could not check. ${OUTAGE_SENTENCE}`,
      );
    case "unreadable-reply":
      return noteAbout(reading, "Tavro could not read who is at the table.", NOTHING_CHANGED);
  }
}
