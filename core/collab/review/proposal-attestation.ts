// Two digests of a proposal: one of what it says, and one of who said that when. Stored decisions are filed under the
// second, so neither may ever change for a proposal that exists.

import type { ProposedChangeSet } from "../../../common/collab/proposals.ts";
import { canonicalDigest } from "./canonical-json.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

const SEAL_V2 = "halvek-proposal-seal-v2";

/** Any member of the second protocol makes it the second seal, so that stripping some never gives a first one. */
export function sealVersionOf(set: ProposedChangeSet): 1 | 2 {
  const isFirst =
    set.protocolVersion === undefined &&
    set.binaries === undefined &&
    set.aiAssisted === undefined &&
    set.objects.every((object) => object.baseFingerprint === undefined);
  return isFirst ? 1 : 2;
}

/** Covers all that the owner is shown of the change itself, in whatever order its objects came. */
export function attestProposal(set: ProposedChangeSet): string {
  const isSecond = sealVersionOf(set) === 2;
  const objects = set.objects
    .toSorted((a, b) => byCodeUnits(a.objectUid, b.objectUid))
    .map(
      ({
        objectUid,
        label,
        objectKind,
        base,
        proposed,
        causedByObjectUid,
        descendants,
        baseFingerprint,
      }) => ({
        objectUid,
        label,
        objectKind,
        base,
        proposed,
        causedByObjectUid,
        descendants,
        ...(isSecond && { baseFingerprint: baseFingerprint ?? null }),
      }),
    );
  const first = { changesetUid: set.changesetUid, intent: set.intent, note: set.note, objects };
  if (!isSecond) return canonicalDigest(first);
  return canonicalDigest({
    ...first,
    seal: SEAL_V2,
    protocolVersion: set.protocolVersion ?? null,
    binaries: set.binaries
      ?.toSorted((a, b) => byCodeUnits(a.binaryId, b.binaryId))
      .map(({ binaryId, kind, filename, byteSize, sha256 }) => ({
        binaryId,
        kind,
        filename,
        byteSize,
        sha256,
      })),
    aiAssisted: set.aiAssisted,
  });
}

export function attestProposalIdentity(set: ProposedChangeSet): string {
  return attested(set).identityAttestation;
}

export interface AttestedProposal {
  set: ProposedChangeSet;
  attestation: string;
  identityAttestation: string;
}

export function attested(set: ProposedChangeSet): AttestedProposal {
  const content = attestProposal(set);
  const identityAttestation = canonicalDigest({ content, author: set.author, proposedAt: set.timestamp });
  return { set, attestation: content, identityAttestation };
}
