/** What the game master is told when a change did not reach the table, or may not have. */
import {
  CANNOT_REACH,
  noteAbout,
  OUTAGE_SENTENCE,
  type TableNote,
  tableRefusalSentence,
  TURNED_DOWN,
} from "../table-messages.ts";
import { ADVANCED_ELSEWHERE, type PublishFailure } from "./publish-generation.ts";
import { SHARE_TOO_LARGE } from "./table-clients.ts";

const OWN = "This was Tavro’s own decision; nothing left this computer.";
/**
 * Holds only while the table's pointer has not moved, so the answer for a table that was moved
 * elsewhere leaves it out.
 */
const STAYS = "Your table stays on what it had.";

export const NOT_SHOWN = "That did not reach your table.";

/**
 * Tells the cases apart by `because` alone. `detail` reaches the reader word for word only for a
 * leak, where the caller joins at most three findings with commas.
 */
export function withheldPublishSentence(because: string, detail: string): string {
  if (because === "leak-detected")
    return `Tavro found something in what it was about to send that one of your audiences must not see yet, so it sent nothing. ${OWN} Check who can see what, then try again. It found ${detail}.`;
  if (because === "preview-mismatch") {
    // The search is case-sensitive and takes the first hit in list order, so a detail with both
    // words names the Scene. With neither, the sentence simply leaves the part out.
    const part = ["Scene", "map"].find((word) => detail.includes(word));
    return `What Tavro was about to send${part ? ` for the ${part}` : ""} is not exactly what you were shown, so it sent nothing. ${OWN} Try again; if it keeps happening, contact support.`;
  }
  if (because === "dependency-missing")
    return `Some of the pictures, films or sound this needs have not finished sending, so nothing was sent and your table stays on what it has. ${OWN} Wait a moment, then try again.`;
  // Every other code ends here, and its `detail` is not shown.
  return `Tavro could not line this up with what your table already has, so it sent nothing. ${OWN} Try again; if it keeps happening, contact support.`;
}

/** For a failure after which the table is known not to hold the change. */
export function publishFailureNote(failure: PublishFailure): TableNote {
  if (failure.outcome === "withheld")
    return notShown(withheldPublishSentence(failure.because, failure.detail));
  if (failure.outcome === "unreachable")
    return noteAbout(failure, NOT_SHOWN, `${CANNOT_REACH} ${STAYS} ${OUTAGE_SENTENCE}`);
  // Has to come before the general refusal below, which would claim that the table stayed on what
  // it had.
  if (failure.code === ADVANCED_ELSEWHERE) {
    const detail =
      "Your table is showing a different change from the one this press sent. Try again to put yours there.";
    return { ...noteAbout(failure, "Something else moved your table.", detail), retryable: true };
  }
  const why =
    failure.code === SHARE_TOO_LARGE ? failure.reason : (tableRefusalSentence(failure.code) ?? TURNED_DOWN);
  // `retryable` stands after the spread so that it overrides what `noteAbout` set.
  return {
    ...noteAbout(failure, NOT_SHOWN, `${why} ${STAYS}`),
    retryable: failure.code !== "session-not-live",
  };
}

/**
 * Retryable by default; a caller whose press cannot succeed unchanged spreads the note and sets
 * that to false.
 */
export function notShown(detail: string): TableNote {
  return { tone: "warn", headline: NOT_SHOWN, detail, retryable: true };
}

const CANNOT_TELL = "Tavro could not tell whether that reached your table.";

/**
 * `mayDismiss` compares with this very object, so a spread copy of it could be put away while the
 * doubt remains.
 */
export const PENDING_NOTE: TableNote = {
  tone: "warn",
  headline: CANNOT_TELL,
  detail: `Your players may be seeing it already. This screen shows what the table last confirmed, and Tavro keeps asking. ${OUTAGE_SENTENCE}`,
  retryable: true,
  reference: "TABLE-NETWORK",
};

/**
 * For a press that threw midway. It shares the headline above but is another object, so it can be
 * dismissed.
 */
export const UNCONFIRMED_NOTE: TableNote = {
  tone: "warn",
  headline: CANNOT_TELL,
  detail:
    "The publish did not complete. Nothing here has moved on, so your screen still says what your table is actually looking at.",
  retryable: true,
};
