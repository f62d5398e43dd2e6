/** The envelope in which a collaborator proposes changes. The builder, the service and the owner all agree on it. */
import { isMapping, isText } from "../unknown-values.ts";
import type { WorldRole } from "./roles.ts";

export const MAX_OBJECTS_PER_CHANGE_SET = 500;
export const MAX_FIELDS_PER_OBJECT = 500;
export const MAX_BODY_CHARS = 2_000_000;
export const MAX_UID_CHARS = 200;
export const MAX_TEXT_CHARS = 10_000;
export const MAX_PROPOSAL_BINARIES = 10;
export const MAX_PROPOSAL_BINARY_BYTES = 25 * 1024 * 1024;

export const PROPOSAL_PROTOCOL_V2 = 2;
/** The uid is the one member that an older relay keeps, so it marks the format too. */
export const PROPOSAL_V2_UID_PREFIX = "pv2-";
export const BASE_FINGERPRINT_ABSENT = "absent";
export const PROPOSAL_BINARY_REF_PREFIX = "wr-binary:";
export const PROPOSAL_IMAGE_EXTS = [
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".avif",
  ".svg",
  ".pdf",
] as const;
/** The service takes these from the verified request. An envelope never states them. */
export const SERVER_BOUND_FIELDS = ["worldUid", "world_uid", "author", "authorRole", "role"] as const;

export interface ObjectState {
  frontmatter: Record<string, unknown>;
  body: string;
}

export function isObjectState(value: unknown): value is ObjectState {
  return isMapping(value) && isMapping(value["frontmatter"]) && isText(value["body"]);
}

export interface ProposedObject {
  /** For a new entry only a handle within the proposal: the owner gives it its identity. */
  objectUid: string;
  objectKind: string;
  label: string;
  /** Null for a new entry. */
  base: ObjectState | null;
  /** Null for a deletion. */
  proposed: ObjectState | null;
  descendants?: string;
  /** The earlier object of the same set that this knock-on change follows from. */
  causedByObjectUid?: string;
  baseFingerprint?: string;
}

export type ProposalBinaryKind = "image" | "attachment";

/** A declared file. Its bytes travel apart. */
export interface ProposalBinary {
  binaryId: string;
  kind: ProposalBinaryKind;
  /** A name to show, never a path. */
  filename: string;
  byteSize: number;
  sha256: string;
}

/** A proposal that passed the delivery boundary. */
export interface ProposedChangeSet {
  changesetUid: string;
  author: string;
  authorRole: WorldRole;
  intent: string;
  timestamp: string;
  objects: ProposedObject[];
  protocolVersion?: typeof PROPOSAL_PROTOCOL_V2;
  binaries?: ProposalBinary[];
  note?: string;
  aiAssisted?: boolean;
  /** Set from the service's listing, never from the envelope. */
  authorErased?: true;
  /** From the listing too, where it has one. */
  authorName?: string;
  /** Why its files are not on this computer, where the owner would look at them. Added here, never sent. */
  filesProblem?: string;
}

/** Who is asking, as verified. Never built from a payload. */
export interface DeliveryContext {
  worldUid: string;
  accountId: string;
  /** Null without a membership. */
  role: WorldRole | null;
}

export type DeliveryRefusalCode =
  | "not-a-member"
  | "role-may-not-propose"
  | "world-mismatch"
  | "author-mismatch"
  | "role-claim-in-payload"
  | "duplicate-delivery"
  | "too-large"
  | "malformed-envelope";

export interface DeliveryRefusal {
  outcome: "refused";
  code: DeliveryRefusalCode;
  reason: string;
}

export type DeliveryOutcome = { outcome: "accepted"; changeSet: ProposedChangeSet } | DeliveryRefusal;

const LOWER_CASE_UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export function isLowerCaseUuid(value: unknown): value is string {
  return typeof value === "string" && LOWER_CASE_UUID.test(value);
}

export function isSha256Hex(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

/** A text of at least one character and at most `limit`. */
export function isTextUpTo(limit: number, value: unknown): value is string {
  return typeof value === "string" && value.length >= 1 && value.length <= limit;
}
