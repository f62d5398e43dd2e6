/** A proposal says which content it started from. The owner's computer works that out again from what arrived. */
import {
  BASE_FINGERPRINT_ABSENT,
  type ObjectState,
  PROPOSAL_PROTOCOL_V2,
  type ProposedChangeSet,
} from "../../../common/collab/proposals.ts";
import {
  canonicalContentHash,
  CanonicalHashError,
  COLLABORATION_CANONICAL_DOMAIN,
} from "../../formats/canonical-hash.ts";

export type Fingerprint =
  | { ok: true; fingerprint: string }
  | { ok: false; reason: string; valuePath: string };

export type BaseProof =
  | {
      ok: true;
      protocolVersion: 1 | 2;
      fingerprintOf: Map<string, string>;
      /** The older format claims nothing, so its fingerprints are only what the owner worked out. */
      derived: boolean;
    }
  | { ok: false; objectUid: string; reason: string };

export function fingerprintOfBase(base: ObjectState | null): Fingerprint {
  if (base === null) return { ok: true, fingerprint: BASE_FINGERPRINT_ABSENT };
  try {
    const fingerprint = canonicalContentHash(base.frontmatter, base.body, COLLABORATION_CANONICAL_DOMAIN);
    return { ok: true, fingerprint };
  } catch (error) {
    if (!(error instanceof CanonicalHashError)) throw error;
    const { valuePath } = error;
    return {
      ok: false,
      reason: `its original state cannot be fingerprinted exactly (${valuePath})`,
      valuePath,
    };
  }
}

/** Repeats some of the delivery boundary's tests, because sets reach the review from other sources too. */
export function checkProposalBases(set: Pick<ProposedChangeSet, "protocolVersion" | "objects">): BaseProof {
  const isV2 = set.protocolVersion === PROPOSAL_PROTOCOL_V2;
  const fingerprintOf = new Map<string, string>();
  for (const { objectUid, label, base, baseFingerprint } of set.objects) {
    const refused = (why: string): BaseProof => ({ ok: false, objectUid, reason: `${label}: ${why}` });
    const computed = fingerprintOfBase(base);
    if (!computed.ok) return refused(computed.reason);
    if (isV2 && baseFingerprint !== computed.fingerprint) {
      return refused("the version this change says it started from does not match the original it carries");
    }
    if (!isV2 && baseFingerprint !== undefined) {
      return refused("a change in the legacy format may not state a base fingerprint");
    }
    fingerprintOf.set(objectUid, computed.fingerprint);
  }
  return { ok: true, protocolVersion: isV2 ? 2 : 1, fingerprintOf, derived: !isV2 };
}
