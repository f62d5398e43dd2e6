// Of two equal proposals the owner takes one. Nothing is left to decide about the other then, so nobody would ever answer
// its author: they are told that the world has it.

import { isInPlace, pairKey } from "../../../common/collab/change-review.ts";
import { changeOf, dependantsOf, type ReviewDesk, servedFacts } from "../review/served-proposals.ts";
import { fieldsInPlace, namesOf } from "../review/three-way-comparison.ts";
import type { WorldBinding } from "../review/world-binding.ts";
import { ACCEPTING_ROLE } from "../session/owner-checks.ts";
import { settleAcceptance } from "./decision-settling.ts";

/** Never throws. What cannot be recorded or sent is answered after the next listing. */
export async function answerWhatIsInPlace(
  { session, listing }: ReviewDesk,
  { root }: WorldBinding,
): Promise<void> {
  if (!listing || session.currentActivation()?.role !== ACCEPTING_ROLE) return;
  for (const proposal of listing.proposals.values()) {
    const { changesetUid, dependants, reviewable } = proposal;
    const { author, intent, proposedAt, proposalAttestation } = servedFacts(proposal);
    for (const change of reviewable.objects) {
      const verdict = listing.reconciliation.verdicts.get(pairKey(changesetUid, change.objectUid));
      const isOpen = verdict?.state === "unruled" && verdict.ruledElsewhere === undefined;
      if (!isOpen || dependants.has(change.objectUid)) continue;
      const followers = dependantsOf(proposal, change.objectUid).map((uid) => changeOf(proposal, uid)!);
      const cluster = [change, ...followers];
      if (!cluster.every((each) => isInPlace(each) && fieldsInPlace(each).length > 0)) continue;
      const members = cluster.map((each) => {
        const fields = namesOf(fieldsInPlace(each));
        const { objectUid, reviewedByteHash } = each;
        return {
          objectUid,
          appliedFields: fields,
          originalOffer: fields,
          ...(reviewedByteHash !== undefined && { reviewedByteHash }),
        };
      });
      const provenance = { author, intent, proposedAt, proposalAttestation };
      const landed = { status: "saved", minted: new Map() };
      await settleAcceptance(session, root, { changesetUid, provenance, members }, landed);
    }
  }
}
