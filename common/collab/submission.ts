/** What the page asks when it proposes a change, and what it is told of proposals that wait. */
import type { ComparedObject } from "./change-review.ts";
import type { ObjectState, ProposalBinary } from "./proposals.ts";

export interface RequestedEntry extends ObjectState {
  entryType: string;
  entryId: string;
  /** The world does not have this entry yet. */
  create?: boolean;
  /** What the owner has by now, where that is more than the copy on this computer: see `EarlierEdit`. */
  base?: ObjectState;
}

/** It names no world, account, role or identifier: the core knows those itself. */
export interface ProposalSubmissionRequest {
  intent: string;
  entries: RequestedEntry[];
  aiAssisted?: boolean;
}

/** A reason on this computer: nothing was sent. */
export interface NotSubmitted {
  outcome: "not-submitted";
  code: string;
  reason: string;
}

export type HostedSubmitOutcome =
  | { outcome: "delivered"; changesetUid: string }
  /** The service decided. The work is never offered again. */
  | { outcome: "refused"; code: string; reason: string }
  /** Nothing was decided. */
  | { outcome: "unreachable"; reason: string };

export type ProposalSubmissionOutcome =
  | HostedSubmitOutcome
  | NotSubmitted
  /** It is on this computer's disk, and will be sent. `isOffline`: the reason says that already. */
  | { outcome: "queued"; changesetUid: string; reason: string; isOffline?: true };

export type AttachedFile = Omit<ProposalBinary, "sha256">;

export interface StagingRefusal {
  ok: false;
  code:
    | "bad-name"
    | "cancelled"
    | "no-world"
    | "signed-out"
    | "not-a-file"
    | "unreadable"
    | "too-large"
    | "empty"
    | "not-a-picture"
    | "write-failed";
  reason: string;
}

export type StagingAnswer = ({ ok: true; reference: string } & AttachedFile) | StagingRefusal;

/** None of these ever changes again. */
export const SETTLED_STATES = [
  "delivered",
  "refused",
  "not-submitted",
  "exhausted",
  "expired",
  "unsendable",
] as const;
export const OWED_STANDINGS = [
  "ready",
  "waiting-backoff",
  "held-other-world",
  "held-other-account",
  "standing-unknown",
] as const;
export const OUTBOX_STANDINGS = [...OWED_STANDINGS, ...SETTLED_STATES] as const;
export type OutboxStanding = (typeof OUTBOX_STANDINGS)[number];

export interface OutboxItemView {
  changesetUid: string;
  intent: string;
  standing: OutboxStanding;
  attempts: number;
  /** Empty when the stored number is no time. */
  queuedAt: string;
  /** Null once it is settled. */
  nextAttemptAt: string | null;
  lastFailure: string | null;
  entryCount: number;
  /** Written in another world than the one that is open, or under another account than this one. */
  isFromElsewhere?: true;
  /** Its first send is under way, or delivered it. It is listed only so that the page can find out what became of it. */
  neverWaited?: true;
}

export type OutboxAnswer =
  | { outcome: "ok"; sessionKnown: boolean; items: OutboxItemView[] }
  | { outcome: "damaged"; detail: string };

/**
 * An entry in a proposal that is being written: only what was changed. A draft may lie for days, and a whole copy of the
 * entry would propose to undo whatever reached the disk in the meantime.
 */
export interface DraftEntry {
  entryType: string;
  entryId: string;
  /** By which the entry is found again under another file name. */
  objectUid?: string;
  /** Null takes a field away. */
  fields: Record<string, unknown>;
  /** The lists on this computer over which those in `fields` were written. */
  listsBefore?: Record<string, readonly unknown[]>;
  body?: string;
  /** The text on this computer over which `body` was written. */
  bodyBefore?: string;
  attachments: AttachedFile[];
  /** The owner's world does not have it yet. */
  create: boolean;
}

/** One field that an earlier proposal from this computer changed. A copy receives nothing of what the owner accepts. */
export interface EarlierEdit {
  objectUid: string;
  /** As `fieldNameOf` says it. */
  field: string;
  /** Absent where the entry had no such field. */
  before?: unknown;
  after?: unknown;
  /** The owner has taken it. Otherwise they have not decided. */
  isTaken: boolean;
  /** They had taken it when they made this copy. It says only what the others were written on. */
  isInCopy?: true;
}

/** What became of the earlier proposals about some entries. */
export interface EarlierProposals {
  /** Oldest first. */
  edits: EarlierEdit[];
  /** Of entries that were proposed as new, by their identities here: those that they have in the owner's world. */
  ownersUids: Record<string, readonly string[]>;
  /** Those that were proposed as new, and that the owner has not decided on. */
  waitingAsNew: string[];
}

/** A proposal for its author to read. */
export interface SentText {
  objects: ComparedObject[];
  files: ProposalBinary[];
}

/** All or a part of an earlier proposal. */
export interface DraftToWriteOn {
  intent: string;
  /** Null when nobody was asked. */
  aiAssisted: boolean | null;
  entries: DraftEntry[];
}

/** A proposal that will never leave as it is, to be written on. */
export type ReturnedProposal =
  | ({ outcome: "ok" } & DraftToWriteOn)
  | { outcome: "unavailable"; reason: string };

export type DiscardAnswer = { outcome: "discarded" | "not-found" } | { outcome: "failed"; reason: string };
