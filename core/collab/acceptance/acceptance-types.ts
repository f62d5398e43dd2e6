// What the steps of an acceptance hand each other.

import type {
  AcceptanceLineage,
  AcceptancePlanMember,
  CoupledSaveRefusal,
  LandedEntry,
  LandedProposalFile,
} from "../../../common/collab/change-review.ts";
import type { AcceptedCreate } from "../../../common/collab/verdict-report.ts";
import type { ServedFacts } from "../review/served-proposals.ts";

export interface AcceptancePlan {
  kind: "plan";
  causeObjectUid: string;
  /** The cause first, then what follows from it in the order of the set. */
  members: AcceptancePlanMember[];
}

/** What an authorization proved to be when it was spent. Only its plan is ever written. */
export interface VerifiedAcceptance {
  ok: true;
  changesetUid: string;
  plan: AcceptancePlan;
  served: ServedFacts;
  /** The owner's own changes give way, or words that they may miss. */
  replacesOwners: boolean;
  /** By entry, what was decided in another copy of the world and holds in this one. */
  decidedElsewhere: ReadonlyMap<string, { taken: string[]; refused: string[] }>;
}

export interface AuthorizedAcceptance {
  ok: true;
  intent: string;
  /** The core's own, never one that a caller named. */
  worldRoot: string;
  worldUid: string;
  verified: VerifiedAcceptance;
}

export interface LandedAcceptance {
  ok: true;
  status: "saved" | "saved-cleanup-pending";
  touchedPaths: string[];
  results: LandedEntry[];
  notice?: string;
  /** What each new entry became, by its handle in the proposal. */
  minted: Map<string, AcceptedCreate>;
  binaries?: LandedProposalFile[];
  lineage?: AcceptanceLineage;
}

export type Refusal = CoupledSaveRefusal;
export type AcceptanceLanding = LandedAcceptance | Refusal;

export function refusal(status: string, error: string): Refusal {
  return { ok: false, status, error };
}

export function nothingWritten(status: string, why: string): Refusal {
  return refusal(status, `${why}. Nothing was written.`);
}
