/** What the owner has decided about the listing on screen. The lasting record is the core's; this follows it. */
import {
  type ChangeReview,
  type DispositionRecord,
  isRuled,
  pairKey,
  ruledFields,
} from "../../../common/collab/change-review.ts";

/**
 * These four fields carry a whole ruling, so a record read from the core can go into a session as
 * it is, beside decisions made on screen.
 */
export type Decision = Pick<
  DispositionRecord,
  "originalOffer" | "acceptedFields" | "rejectedFields" | "wholeRejected"
>;

/** By pair key. Never changed in place. */
export type ReviewSession = ReadonlyMap<string, Decision>;

/** Each load starts a session anew, so nothing that was adopted before outlives a record that cannot be trusted. */
export function adoptStoredDecisions(review: ChangeReview): {
  session: ReviewSession;
  notice: string | null;
} {
  // The two failures are asked about first, and each returns with the session still empty. When
  // both are set, only the blocked reconciliation is told.
  const { reconciliationBlocked, dispositionError, dispositions } = review;
  const session = new Map<string, Decision>();
  if (reconciliationBlocked) return { session, notice: reconciliationBlocked.detail };
  if (dispositionError) {
    const notice = `Tavro could not read what you decided last time, so these changes may include some you already ruled on: ${dispositionError.error}`;
    return { session, notice };
  }
  // Only a matching record enters the session. One whose offer has changed is merely counted
  // below, so its fields read as undecided again.
  for (const { record, compatibility } of dispositions) {
    if (compatibility === "matches") session.set(pairKey(record.changesetUid, record.objectUid), record);
  }
  const withheld = dispositions.filter(({ compatibility }) => compatibility === "offer-changed").length;
  const sentences = [...review.reconciliationNotices, ...(withheld > 0 ? [withheldSentence(withheld)] : [])];
  // With no notices and nothing withheld the joined text is empty, and null stands for having
  // nothing to say.
  return { session, notice: sentences.join(" ") || null };
}

function withheldSentence(count: number): string {
  return count === 1
    ? "1 decision you made before is not shown as settled, because that change has moved since you ruled on it. Nothing was changed on your side."
    : `${count} decisions you made before are not shown as settled, because those changes have moved since you ruled on them. Nothing was changed on your side.`;
}

export function undecidedFields(decision: Decision | undefined, offered: readonly string[]): string[] {
  // Without a decision nothing is ruled, so every offered field comes back, in the order offered.
  const ruled = decision && ruledFields(decision);
  return offered.filter((field) => !ruled?.has(field));
}

export function isObjectRuled(decision: Decision | undefined): boolean {
  return decision !== undefined && isRuled(decision);
}

export function withAccepted(
  before: Decision | undefined,
  offered: readonly string[],
  taken: readonly string[],
): Decision {
  // A taken field leaves the refused ones: with name and tags refused, taking tags leaves name
  // refused and tags accepted. The first offer that was not empty is kept over later ones.
  return {
    originalOffer: before?.originalOffer.length ? before.originalOffer : [...offered],
    acceptedFields: [...new Set([...(before?.acceptedFields ?? []), ...taken])],
    rejectedFields: before?.rejectedFields.filter((field) => !taken.includes(field)) ?? [],
    wholeRejected: false,
  };
}

/** Refuses whatever is still undecided. What was taken stays taken. */
export function withKeptMine(before: Decision | undefined, offered: readonly string[]): Decision {
  // Fields offered earlier count too. With a and b offered before, a accepted, and b and c offered
  // now, the offer becomes a, b, c and the refused fields b, c. The whole is rejected only if
  // nothing was accepted.
  const originalOffer = [...new Set([...(before?.originalOffer ?? []), ...offered])];
  const acceptedFields = before?.acceptedFields ?? [];
  const rejectedFields = originalOffer.filter((field) => !acceptedFields.includes(field));
  return { originalOffer, acceptedFields, rejectedFields, wholeRejected: acceptedFields.length === 0 };
}
