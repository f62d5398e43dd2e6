// What the steps of a recorded save hand each other, and what it answers.

import type { ByteToken, IntentOrigin, PersistenceStatus } from "../../../common/persistence.ts";
import type { CrossFamilyIntent, LandedMember } from "../../saving/cross-family-types.ts";
import type { ADOPT_CURRENT } from "../../saving/tracked-persistence.ts";
import type { OccupancyTarget } from "../../world/occupancy/identity-occupancy.ts";
import type { Absent, ChangeSetProposal, Operation } from "../change-set-contract.ts";
import type { Baseline } from "../journal/revision-catch-up.ts";
import type { ObjectPlace } from "./revision-targets.ts";

/** The base of a member that has no revision, such as the register of assets: its token is all that guards it. */
export const NO_ENTITY_REVISION = "no-entity-revision";

/** The revision at which the caller read a member; `absent` for what does not exist yet. */
export type MemberBase = number | Absent | typeof NO_ENTITY_REVISION;

export interface TrackedCrossFamilyIntent extends CrossFamilyIntent {
  bases: typeof ADOPT_CURRENT | readonly MemberBase[];
  /** Absent for the person's own action. */
  origin?: IntentOrigin;
  proposal?: ChangeSetProposal;
}

export interface TrackedSaveRefusal {
  status:
    | PersistenceStatus
    | "collaboration-ineligible"
    | "lineage-unhealthy"
    | "interrupted-change"
    | "content-not-representable"
    | "external-disk-change"
    | "identity-occupied"
    | "identity-not-unique"
    | "revision-stale"
    | "tracking-not-available-for-intent";
  detail: string;
  /** Its index in the intent. */
  member?: number;
  /** The error behind it, which stays in the core. */
  cause?: unknown;
  /** For `revision-stale`: the base that was named, and the revision that was found. */
  expected?: MemberBase;
  actual?: MemberBase;
  /** Where that is all that is wrong: what history has missed (outside-changes.ts). */
  outside?: readonly OutsideChange[];
  /** The file at fault is back under this identity, whose object was deleted for good. */
  spent?: { path: string; objectUid: string };
}

export const INTERRUPTED_CHANGE =
  "an earlier change was interrupted, and has to be settled first; open the world again";

export const DAMAGED_JOURNAL = "a part of that history is damaged; open the world again to go on";

/** For a save that has landed, and whose file is yet not what history would record. */
export function notAsSaved(path: string): string {
  return `another program changed ${path} just as it was being saved, or keeps Tavro from reading it`;
}

export function refusal(
  status: TrackedSaveRefusal["status"],
  detail: string,
  member?: number,
): TrackedSaveRefusal {
  return { status, detail, ...(member !== undefined && { member }) };
}

export interface SavedMember {
  relativePath: string;
  /** Null for what has no revision. */
  entityRevision: number | null;
  byteHash: ByteToken;
}

interface Landed {
  changesetUid: string;
  results: LandedMember[];
  /** Why the landing's own record is still there, if it is. */
  cleanupFailure: string | null;
  /** What came back from the Bin without an identity, of which history could not tell. */
  returned: ReturnedObject[];
}

export interface ReturnedObject {
  place: ObjectPlace;
  path: string;
}

export type TrackedCrossFamilyResult =
  | (Landed & { status: "saved"; canonicalRevision: number; members: SavedMember[] })
  /** On disk and committed; only the revision state is behind, and the next save catches it up. */
  | (Landed & { status: "saved-sidecar-lagging"; detail: string })
  /** The set stays open, and the next opening of the world settles it. */
  | { status: "interrupted-write"; changesetUid: string; detail: string }
  | TrackedSaveRefusal;

type WithoutCause<Whole> = Whole extends unknown
  ? Omit<Whole, "operation_uid" | "derivation" | "caused_by" | "produced_by">
  : never;

/** An operation before it has its uid and its cause. */
export type OperationDraft = WithoutCause<Operation>;

/** A change that the disk shows and history has missed. */
export interface OutsideChange {
  draft: OperationDraft;
  /** For an object that history meets for the first time. */
  enrolment?: Baseline;
}

/** All that history must know of one planned member. */
export interface MemberFacts {
  /** Its own operation comes last. None for a member outside history. */
  drafts: OperationDraft[];
  /** The revision that it will be at. */
  entityRevision: number | null;
  /** For an object that history meets for the first time. */
  enrolment?: Baseline;
  occupancy?: OccupancyTarget;
  returned?: ReturnedObject;
}
