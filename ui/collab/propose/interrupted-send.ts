import { OWED_STANDINGS, type ProposalSubmissionOutcome } from "../../../common/collab/submission.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { failureSentence, type OutboxListing, STANDING_WORDS } from "./outbox-listing.ts";

const CLOSED = "Tavro was closed while it was sending this";

/**
 * What the page would have been told of a send whose end it missed; null while that send is still under way. The core
 * writes a proposal down before it sends it, so one that is not in the outbox did not reach the owner.
 */
export function answerToInterruptedSend(
  { intent, sendingSince }: { intent: string; sendingSince: string },
  listing: OutboxListing,
): ProposalSubmissionOutcome | null {
  if (listing.outcome !== "ok") return { outcome: "unreachable", reason: CLOSED };
  const row = listing.items.find((item) => item.intent === intent && item.queuedAt >= sendingSince);
  if (!row) return { outcome: "not-submitted", code: "interrupted", reason: CLOSED };
  const { changesetUid, standing } = row;
  if (standing === "delivered") return { outcome: "delivered", changesetUid };
  if (row.neverWaited) return null;
  if (isOneOf(OWED_STANDINGS, standing)) return { outcome: "queued", changesetUid, reason: CLOSED };
  // It will never leave, and a row of the outbox cannot be edited, so the draft stays.
  return {
    outcome: "not-submitted",
    code: standing,
    reason: failureSentence(row) ?? STANDING_WORDS[standing].sentence,
  };
}
