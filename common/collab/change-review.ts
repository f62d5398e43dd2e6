// The Change Inbox as the page sees it, and the answers of the channels through which the owner decides. The page
// names a change; what is offered, what travels together and what is written, the core alone works out.

import type { FrontMatter } from "../entries.ts";
import type { ByteToken } from "../persistence.ts";
import type { ProposalBinary } from "./proposals.ts";
import type { WorldRole } from "./roles.ts";

// ---- The inbox ---------------------------------------------------------------------------------------------

/** The name under which an entry's prose stands among its fields. */
export const BODY_FIELD = "body";

/** For a field that a type itself calls `body`. No id of a field has a blank. */
const FIELD_CALLED_BODY = "body (field)";

/** What a change, a decision and a peer call the field with this key of the front matter. */
export function fieldNameOf(key: string): string {
  return key === BODY_FIELD ? FIELD_CALLED_BODY : key;
}

export function fieldKeyOf(name: string): string {
  return name === FIELD_CALLED_BODY ? BODY_FIELD : name;
}

export type Disposition = "pending" | "accepted" | "rejected" | "conflicted" | "blocked";

/** Who moved a field since the collaborator began. */
export type Overlap = "untouched" | "same-value" | "only-theirs" | "only-local" | "both-changed";

/** Why something is held, where the owner can be told what to do about it. */
export type HoldCause = "deletion" | "files" | "gone" | "relocation" | "unmarked" | "unreadable";

export interface FieldChange {
  /** `body`, or the name of a field: see `fieldNameOf`. */
  field: string;
  kind: "body" | "structural" | "scalar";
  /** Each of the three is absent where that side lacks the field, which is not the same as null. */
  base?: unknown;
  local?: unknown;
  proposed?: unknown;
  overlap: Exclude<Overlap, "untouched">;
  disposition: Disposition;
  /** On every rejected, conflicted and blocked field. */
  reason?: string;
  heldBecause?: HoldCause;
}

export interface ComparedObject {
  /** For a new entry this is the proposal's handle, never the identity that the entry will have. */
  objectUid: string;
  label: string;
  objectKind: string;
  changeKind: "new" | "edited" | "blocked";
  /** The body first, then the keys in ascending order. Fields that nobody moved are left out. */
  fields: FieldChange[];
  disposition: Disposition;
  reason?: string;
  heldBecause?: HoldCause;
}

export interface ObjectChange extends ComparedObject {
  /** Of the owner's copy as it was read for this review. An acceptance writes over these bytes and no others. */
  reviewedByteHash?: ByteToken;
  /** The change of the same set that this one follows from. */
  causedByObjectUid?: string;
  /** The collaborator's word on what else moves. It binds nothing. */
  descendants?: string;
  /** The changes that follow from this one; absent when there are none. */
  causes?: string[];
  /** What a plain accept would write, before earlier decisions are counted. */
  offeredFields: string[];
}

/** The world holds all of it, so nothing is left to write or to decide. */
export function isInPlace({ disposition, fields }: ComparedObject): boolean {
  return (
    disposition === "pending" && fields.every((field) => ["accepted", "rejected"].includes(field.disposition))
  );
}

export interface SetCounts {
  safeCount: number;
  conflictCount: number;
  blockedCount: number;
}

export interface ReviewableChangeSet extends SetCounts {
  changeset_uid: string;
  schema_version: 1;
  world_uid: "";
  intent: string;
  source: { class: "user"; subsystem: "vodeziz-eviz" };
  /** An account id: never to be shown. */
  author: string;
  /** What to call the author, unless their account was erased. */
  authorName: string;
  timestamp: string;
  objects: ObjectChange[];
  hasConflict: boolean;
  note?: string;
  authorRole?: WorldRole;
  authorErased?: true;
  binaries?: ProposalBinary[];
  aiAssisted?: boolean;
}

/** Those that can be taken whole without a conflict or a held part. It says nothing about the writing. */
export function structurallySafeSets(sets: readonly ReviewableChangeSet[]): ReviewableChangeSet[] {
  return sets.filter((set) => set.conflictCount === 0 && set.blockedCount === 0 && set.safeCount >= 1);
}

// ---- Earlier decisions -------------------------------------------------------------------------------------

export const KEY_SEPARATOR = " ";

/** What `ChangeReview.reconciliation` is keyed by. */
export function pairKey(changesetUid: string, objectUid: string): string {
  return `${changesetUid}${KEY_SEPARATOR}${objectUid}`;
}

export interface DecisionProvenance {
  author: string;
  intent: string;
  proposedAt: string;
  /** Which version of the proposal was decided. Records of the first format lack it. */
  proposalAttestation?: string;
}

export interface DispositionRecord {
  changesetUid: string;
  objectUid: string;
  /** What was offered at the first ruling. */
  originalOffer: string[];
  acceptedFields: string[];
  rejectedFields: string[];
  wholeRejected: boolean;
  reviewedByteHash?: ByteToken;
  provenance: DecisionProvenance;
  firstDecidedAt: string;
  lastDecidedAt: string;
  atCanonicalRevision?: number;
}

export interface DispositionFile {
  format_version: 1;
  world_uid: string;
  objects: Record<string, DispositionRecord>;
}

type Ruling = Pick<
  DispositionRecord,
  "originalOffer" | "acceptedFields" | "rejectedFields" | "wholeRejected"
>;

export function ruledFields(record: Pick<Ruling, "acceptedFields" | "rejectedFields">): Set<string> {
  return new Set([...record.acceptedFields, ...record.rejectedFields]);
}

/** An entry that offered nothing is ruled only when it was refused outright. */
export function isRuled(record: Ruling): boolean {
  const ruled = ruledFields(record);
  const { wholeRejected, originalOffer } = record;
  return wholeRejected || (originalOffer.length > 0 && originalOffer.every((field) => ruled.has(field)));
}

/** Only `matches` may be taken as the state of the proposal on offer. */
export type LabelledDisposition =
  | { record: DispositionRecord; compatibility: "matches" | "unserved" }
  | { record: DispositionRecord; compatibility: "offer-changed"; addedFields: string[] };

export interface ReconciliationVerdict {
  changesetUid: string;
  objectUid: string;
  proposalAttestation?: string;
  state:
    | "unruled"
    | "identity-mismatch"
    | "unattested"
    | "divergent-canonical"
    | "offer-grown"
    | "settled"
    | "partially-settled";
  /** It will not be written again. */
  withheld: boolean;
  /** What may still be accepted or, of a conflict, taken over the owner's version. */
  offerable: string[];
  addedFields?: string[];
  notice?: string;
  /** In another copy of the world, by an owner before this one or on another computer. */
  ruledElsewhere?: "taken" | "partly-taken" | "refused";
  takenElsewhere?: string[];
  refusedElsewhere?: string[];
}

// ---- Answers -----------------------------------------------------------------------------------------------

export type ProposalSourceName = "local-demonstration" | "vodeziz-eviz";

export interface ReviewRefusal {
  ok: false;
  status: string;
  error: string;
}

export interface ChangeReview {
  ok: true;
  generation: number;
  proposalSource: ProposalSourceName;
  /** Newest first, those that are decided included. */
  sets: ReviewableChangeSet[];
  dispositions: LabelledDisposition[];
  reconciliation: { key: string; verdict: ReconciliationVerdict }[];
  reconciliationNotices: string[];
  dispositionError?: { status: string; error: string };
  /** While it is there, nothing can be accepted. */
  reconciliationBlocked?: { status: "recovery-pending" | "recovery-unknown"; detail: string };
}

/** Refused as `superseded-load`, `world-changed`, `hosted-proposals-<code>` or `conflicting-delivery-<uid>`. */
export type ChangeReviewAnswer = ChangeReview | (ReviewRefusal & { proposalSource: ProposalSourceName });

export type StoredDispositionsAnswer =
  | { ok: true; dispositions: LabelledDisposition[]; file: DispositionFile | null }
  | ReviewRefusal;

export type RejectionAnswer = { ok: true; recorded: true; members: string[] } | ReviewRefusal;

export type AuthorizationAnswer =
  | { ok: true; authorization: string; memberCount: number }
  | { ok: false; reason: string };

/** One entry's write, whole. */
export interface AcceptancePlanMember {
  kind: "plan";
  objectUid: string;
  entryType: string;
  entryId: string;
  frontmatter: Record<string, unknown>;
  body: string;
  /** `absent` for a new entry. */
  expectedByteHash: ByteToken;
  appliedFields: string[];
}

export type PlanPreviewAnswer = { ok: true; plan: AcceptancePlanMember } | { ok: false; reason: string };

export interface LandedEntry {
  type: string;
  id: string;
  relativePath: string;
  byteHash: ByteToken;
}

export interface LandedProposalFile {
  binaryId: string;
  relativePath: string;
  assetUid: string;
  /** No copy was made: the world held these bytes already. */
  deduplicated: boolean;
}

/** Which revision of the owner's history a change was based on. */
export type BaseResolution =
  | { kind: "absent" | "unresolved" }
  | { kind: "current" | "historical"; revision: number };

export interface AcceptanceLineage {
  changesetUid: string;
  /** It had landed before, and nothing was written now. */
  replayed: boolean;
  members: { objectUid: string; baseFingerprint: string; base: BaseResolution }[];
}

/** What the caller believes it is writing. It is compared, and never written. */
export interface EchoedMember {
  objectUid: string;
  type: string;
  id: string;
  frontmatter: FrontMatter;
  body: string;
  expectedByteHash: ByteToken;
}

export interface CoupledSaveSuccess {
  ok: true;
  status: "saved" | "saved-cleanup-pending";
  touchedPaths: string[];
  results: LandedEntry[];
  appliedByObject: Record<string, string[]>;
  created?: {
    memberUid: string;
    objectUid: string;
    entryType: string;
    entryId: string;
    relativePath: string;
  }[];
  dispositionRecorded: boolean;
  dispositionNotice?: string;
  recoveryPending?: true;
  /** Words of the owner's gave way, and the Bin has a copy of what they had. */
  isOwnersInBin?: true;
  notice?: string;
  binaries?: LandedProposalFile[];
  lineage?: AcceptanceLineage;
}

export type CoupledSaveRefusal = ReviewRefusal & { touchedPaths?: string[] };
export type CoupledSaveResult = CoupledSaveSuccess | CoupledSaveRefusal;

export type UnreportedDecisionsAnswer =
  | { outcome: "no-world" | "none" }
  | { outcome: "unreadable"; detail: string }
  | {
      outcome: "unreported";
      decisions: {
        changesetUid: string;
        reason: "refused" | "abandoned";
        attempts: number;
        detail: string | null;
      }[];
    };

// ---- A proposed file ---------------------------------------------------------------------------------------

/** The only shape that the source of an inline preview may have. The page checks it again before it draws. */
export const SAFE_INLINE_PREVIEW_SRC = /^data:image\/(?:png|jpeg|gif|webp|avif);base64,[A-Za-z0-9+/]+={0,2}$/;

export type ProposalFilePreview =
  | { ok: false; reason: string }
  | ({ ok: true } & Omit<ProposalBinary, "binaryId"> &
      ({ previewPolicy: "metadata-only"; note: string } | { previewPolicy: "inline"; dataUrl: string }));
