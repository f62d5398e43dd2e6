// The core's memory of what the inbox was shown. Every decision is taken against this, never against what the page
// sends. All of it is synchronous, so that nothing can come between a check and what rests on it.

import type { AssetRecord } from "../../../common/assets.ts";
import {
  type DispositionFile,
  type ObjectChange,
  pairKey,
  type ProposalSourceName,
  type ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import type { CopyKeeper } from "../../world/bin/kept-copies.ts";
import { checkProposalBases } from "../proposals/base-fingerprints.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { buildInbox, type LocalRead, presentOrAbsent } from "./change-inbox.ts";
import {
  type ReconciledListing,
  reconcileServedListing,
  type ReconciliationGate,
  type ServedEntryFacts,
} from "./decision-reconciliation.ts";
import { generationKey } from "./disposition-format.ts";
import type { EarlierRulings, VerdictSource } from "./earlier-rulings.ts";
import type { ReadProposal } from "./former-names.ts";
import { DEFAULT_MERGE_POLICY } from "./merge-policy.ts";
import type { OwnerSnapshot } from "./owner-snapshots.ts";
import type { AttestedProposal } from "./proposal-attestation.ts";
import { type Coupling, deriveCoupling } from "./proposal-coupling.ts";
import { fieldsToTakeTheirs, namesOf } from "./three-way-comparison.ts";
import { bindingsMatch, currentWorldBinding, type WorldBinding } from "./world-binding.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export interface DurableHistory {
  /** Null when nothing was ever decided. A file that cannot be read closes the gate instead. */
  file: DispositionFile | null;
  gate: ReconciliationGate;
  elsewhere?: EarlierRulings;
}

export interface ServedProposal {
  changesetUid: string;
  attestation: string;
  identityAttestation: string;
  coupling: Coupling;
  /** The objects that follow from another. */
  dependants: ReadonlySet<string>;
  snapshotOf: ReadonlyMap<string, OwnerSnapshot>;
  reviewable: ReviewableChangeSet;
  protocolVersion: 1 | 2;
  baseFingerprintOf: ReadonlyMap<string, string>;
  source: ProposalSourceName;
  world: WorldBinding;
}

/** What a decision is recorded against. */
export interface ServedFacts {
  author: string;
  intent: string;
  proposedAt: string;
  proposalAttestation: string;
  offeredFieldsOf: Map<string, string[]>;
  protocolVersion: 1 | 2;
  baseFingerprintOf: ReadonlyMap<string, string>;
  binaries: ProposalBinary[];
}

export const NOT_IN_SET = "that change is not part of this change set";
export const OTHER_WORLD =
  "this change was reviewed against a different world, so Tavro will not act on it here";

/** What the inbox remembers between the calls of the page, and who asks. */
export interface ReviewDesk {
  readonly session: LiveSessionAuthority;
  /** Tells what was decided in other copies of the world. */
  readonly verdicts?: VerdictSource | undefined;
  /** For the owner's versions that give way to a collaborator's. */
  readonly copies: CopyKeeper;
  /** Moves with every load that begins. */
  lastLoad: number;
  listing?: {
    readonly world: WorldBinding;
    readonly proposals: Map<string, ServedProposal>;
    readonly reconciliation: ReconciledListing;
    readonly decided: DispositionFile | null;
  };
}

interface OwnersSide {
  snapshots: ReadonlyMap<string, OwnerSnapshot>;
  /** See `identitiesOfNamesakes`. */
  namesakes: ReadonlySet<string>;
  /** See `identitiesNeverHad`. */
  neverHad: ReadonlySet<string>;
  assets: readonly AssetRecord[];
  asNamedHere: ReadProposal;
}

/** Answers what to show, which is exactly what can be decided. A listing that was overtaken changes nothing. */
export function retainServedProposals(
  desk: ReviewDesk,
  { deliveries, source }: { deliveries: readonly AttestedProposal[]; source: ProposalSourceName },
  { snapshots, namesakes, neverHad, assets, asNamedHere }: OwnersSide,
  observed: WorldBinding,
  history: DurableHistory,
): ReviewableChangeSet[] {
  if (!bindingsMatch(observed, currentWorldBinding())) return [];
  // What was sent is proved as it came.
  const sets = deliveries.map(({ set }) => asNamedHere(set));
  const readLocal = (uid: string): LocalRead => {
    if (namesakes.has(uid)) return { state: "absent", because: "namesake" };
    return neverHad.has(uid) ? { state: "absent", because: "never-had" } : localRead(snapshots.get(uid));
  };
  const inbox = buildInbox(sets, readLocal, {
    policy: DEFAULT_MERGE_POLICY,
    assets,
    hasTypeField: (uid) => snapshots.get(uid)?.hasTypeField === true,
  });
  const reviewables = new Map(inbox.map((set) => [set.changeset_uid, set]));

  const proposals = new Map<string, ServedProposal>();
  for (const { set, attestation, identityAttestation } of deliveries) {
    const { changesetUid, objects } = set;
    const bases = checkProposalBases(set);
    if (!bases.ok || proposals.has(changesetUid)) continue;
    const coupling = deriveCoupling(objects);
    proposals.set(changesetUid, {
      changesetUid,
      attestation,
      identityAttestation,
      coupling,
      dependants: new Set(coupling.ok ? [...coupling.dependantsOf.values()].flat() : []),
      snapshotOf: new Map(
        objects.flatMap(({ objectUid }) => {
          const snapshot = snapshots.get(objectUid);
          return snapshot ? [[objectUid, snapshot] as const] : [];
        }),
      ),
      reviewable: reviewables.get(changesetUid)!,
      protocolVersion: bases.protocolVersion,
      baseFingerprintOf: bases.fingerprintOf,
      source,
      world: observed,
    });
  }
  const entries = [...proposals.values()].flatMap(entryFactsOf);
  desk.listing = {
    world: observed,
    proposals,
    reconciliation: reconcileServedListing(entries, history.file, history.gate, history.elsewhere),
    decided: history.file,
  };
  return inbox.filter((set) => proposals.has(set.changeset_uid));
}

function localRead(snapshot: OwnerSnapshot | undefined): LocalRead {
  if (snapshot?.problem !== undefined) return { state: "unreadable", reason: snapshot.problem };
  return presentOrAbsent(snapshot?.state, snapshot?.byteHash);
}

function entryFactsOf(proposal: ServedProposal): ServedEntryFacts[] {
  const { changesetUid, identityAttestation, reviewable, snapshotOf } = proposal;
  return reviewable.objects
    .toSorted((a, b) => byCodeUnits(a.objectUid, b.objectUid))
    .map((change) => ({
      changesetUid,
      objectUid: change.objectUid,
      offeredFields: change.offeredFields,
      takeableFields: namesOf(fieldsToTakeTheirs(change)),
      proposalAttestation: identityAttestation,
      canonical:
        change.changeKind === "new" ? "new" : snapshotOf.has(change.objectUid) ? "present" : "absent",
    }));
}

// ---- Looking up --------------------------------------------------------------------------------------------

/** Under whichever binding it was listed: the caller compares that. */
export function retainedProposal({ listing }: ReviewDesk, changesetUid: string): ServedProposal | undefined {
  return listing?.proposals.get(changesetUid);
}

function proposalIn(
  desk: ReviewDesk,
  world: WorldBinding | null,
  changesetUid: string,
): ServedProposal | undefined {
  const proposal = retainedProposal(desk, changesetUid);
  return proposal && bindingsMatch(proposal.world, world) ? proposal : undefined;
}

export function changeOf(proposal: ServedProposal, objectUid: string): ObjectChange | undefined {
  return proposal.reviewable.objects.find((change) => change.objectUid === objectUid);
}

/** In ascending order. */
export function dependantsOf({ coupling }: ServedProposal, objectUid: string): string[] {
  return (coupling.ok && coupling.dependantsOf.get(objectUid)?.toSorted()) || [];
}

/** Of one that follows from another: it came with an earlier part of its cause, and nothing of it is left to decide. */
export function wasWritten(
  { listing }: ReviewDesk,
  { changesetUid, identityAttestation }: ServedProposal,
  objectUid: string,
): boolean {
  const record = listing?.decided?.objects[generationKey(changesetUid, objectUid, identityAttestation)];
  if (record) return record.acceptedFields.length > 0;
  const verdict = listing?.reconciliation.verdicts.get(pairKey(changesetUid, objectUid));
  return verdict?.state === "settled" && (verdict.takenElsewhere ?? []).length > 0;
}

export function servedDecisionStillCurrent(
  desk: ReviewDesk,
  changesetUid: string,
  world: WorldBinding | null,
  identityAttestation: string,
): boolean {
  return proposalIn(desk, world, changesetUid)?.identityAttestation === identityAttestation;
}

export function servedReconciliation({ listing }: ReviewDesk, world: WorldBinding): ReconciledListing | null {
  return listing && bindingsMatch(listing.world, world) ? listing.reconciliation : null;
}

/** Only a file that a proposal on screen declared may be previewed. */
export function servedProposalBinary(
  desk: ReviewDesk,
  changesetUid: string,
  binaryId: string,
): ProposalBinary | null {
  const files = proposalIn(desk, currentWorldBinding(), changesetUid)?.reviewable.binaries;
  return files?.find((file) => file.binaryId === binaryId) ?? null;
}

export function servedFacts(proposal: ServedProposal): ServedFacts {
  const { author, intent, timestamp, objects, binaries = [] } = proposal.reviewable;
  return {
    author,
    intent,
    proposedAt: timestamp,
    proposalAttestation: proposal.identityAttestation,
    offeredFieldsOf: new Map(objects.map(({ objectUid, offeredFields }) => [objectUid, [...offeredFields]])),
    protocolVersion: proposal.protocolVersion,
    baseFingerprintOf: proposal.baseFingerprintOf,
    binaries,
  };
}
