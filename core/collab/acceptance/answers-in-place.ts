// Of two equal proposals the owner takes one. Nothing is left to decide about the other then, so nobody would ever answer
// its author: they are told that the world has it. What the owner wrote without any proposal is confirmed to nobody, or
// a collaborator could guess at what their own copy does not show.

import { isInPlace, type ObjectChange, pairKey } from "../../../common/collab/change-review.ts";
import { changeOf, dependantsOf, type ReviewDesk, servedFacts } from "../review/served-proposals.ts";
import { fieldsInPlace, namesOf } from "../review/three-way-comparison.ts";
import type { WorldBinding } from "../review/world-binding.ts";
import { ACCEPTING_ROLE } from "../session/owner-checks.ts";
import { settleAcceptance } from "./decision-settling.ts";

/** Never throws. What cannot be recorded or sent is answered after the next listing. */
export async function answerWhatIsInPlace(desk: ReviewDesk, { root }: WorldBinding): Promise<void> {
  const { session, listing } = desk;
  if (!listing || session.currentActivation()?.role !== ACCEPTING_ROLE) return;
  const taken = fieldsTaken(desk);
  for (const proposal of listing.proposals.values()) {
    const { changesetUid, dependants, reviewable } = proposal;
    const { author, intent, proposedAt, proposalAttestation } = servedFacts(proposal);
    for (const change of reviewable.objects) {
      const verdict = listing.reconciliation.verdicts.get(pairKey(changesetUid, change.objectUid));
      const isOpen = verdict?.state === "unruled" && verdict.ruledElsewhere === undefined;
      if (!isOpen || dependants.has(change.objectUid)) continue;
      const followers = dependantsOf(proposal, change.objectUid).map((uid) => changeOf(proposal, uid)!);
      const cluster = [change, ...followers];
      const wasTaken = (each: ObjectChange) => {
        const fields = namesOf(fieldsInPlace(each));
        return fields.length > 0 && fields.every((field) => taken.has(pairKey(each.objectUid, field)));
      };
      if (!cluster.every((each) => isInPlace(each) && wasTaken(each))) continue;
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

/** What was accepted from a listed proposal and still stands as it was proposed, by entry and field. */
export function fieldsTaken({ listing }: ReviewDesk): ReadonlySet<string> {
  const records = Object.values(listing?.decided?.objects ?? {});
  const taken = records.flatMap(({ changesetUid, objectUid, acceptedFields, provenance }) => {
    const proposal = listing?.proposals.get(changesetUid);
    if (proposal?.identityAttestation !== provenance.proposalAttestation) return [];
    const change = proposal && changeOf(proposal, objectUid);
    const standing = change ? namesOf(fieldsInPlace(change)) : [];
    return acceptedFields
      .filter((field) => standing.includes(field))
      .map((field) => pairKey(objectUid, field));
  });
  return new Set(taken);
}
