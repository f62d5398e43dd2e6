// The shapes that every party to a world's history shares. One change set records one intent of one user,
// with one operation for each object, settings file or asset it changed. The key names are part of the
// journal's file format, and every record has an exact set of them.
//
// No file's bytes are ever in here: an asset is known by its content hash.

import { randomUUID } from "node:crypto";

import { MAX_CANONICAL_CONTENT_DEPTH } from "../formats/canonical-hash.ts";

export const REVISION_CONTRACT_VERSION = 1;
/** The bound of the canonical hash, so that content which may be recorded always has one. */
export const MAX_REVISION_CONTENT_DEPTH = MAX_CANONICAL_CONTENT_DEPTH;

export const GENERATED_OBJECT_KINDS = [
  "entry",
  "vocabulary",
  "edge",
  "calendar",
  "schema",
  "enum_list",
] as const;
export const SINGLETON_OBJECT_KIND = "config-file";
export const ASSET_KINDS = ["image", "attachment"] as const;

export const OPERATION_TYPES = ["create", "update", "delete", "trash", "restore", "purge", "move"] as const;
/** Kept free for later; no operation may use them yet. */
export const RESERVED_OPERATION_TYPES = ["move"] as const;
export const OBJECT_CONTENT_OPERATION_TYPES = ["create", "update", "restore"] as const;
export const OBJECT_TOMBSTONE_OPERATION_TYPES = ["delete", "trash", "purge"] as const;
export const ASSET_CONTENT_OPERATION_TYPES = ["create", "update"] as const;
export const ASSET_OPERATION_TYPES = ["create", "update", "delete"] as const;

export const PRODUCED_BY_VALUES = ["human", "ai", "mechanical", "historical"] as const;
export const CHANGE_SET_SOURCE_CLASSES = ["user", "pack_import", "migration", "system"] as const;
export const PAYLOAD_RETENTION_NOT_LOCAL = "not-retained-local";

export type GeneratedObjectKind = (typeof GENERATED_OBJECT_KINDS)[number];
export type AssetKind = (typeof ASSET_KINDS)[number];
export type OperationType = (typeof OPERATION_TYPES)[number];
export type ObjectContentOperationType = (typeof OBJECT_CONTENT_OPERATION_TYPES)[number];
export type ObjectTombstoneOperationType = (typeof OBJECT_TOMBSTONE_OPERATION_TYPES)[number];
export type AssetContentOperationType = (typeof ASSET_CONTENT_OPERATION_TYPES)[number];
/** What produced the content that an operation lands; `historical` is an earlier version brought back. */
export type ContentProvenance = (typeof PRODUCED_BY_VALUES)[number];
export type ChangeSetSourceClass = (typeof CHANGE_SET_SOURCE_CLASSES)[number];

/** Says that there is nothing there: no predecessor, no bytes, no base. */
export type Absent = "absent";

// ---- Targets -----------------------------------------------------------------------------------------------

export interface ObjectRef {
  target_class: "object";
  object_kind: GeneratedObjectKind;
  object_uid: string;
  /** Readable, such as an entry's type and id. */
  logical_key: string;
  /** Where the file lay; never an identity. */
  location?: string;
}

/** A settings file: its reserved key is its identity. */
export interface SingletonTarget {
  target_class: "singleton";
  object_kind: typeof SINGLETON_OBJECT_KIND;
  logical_key: string;
  location?: string;
}

export interface AssetRef {
  target_class: "asset";
  asset_uid: string;
  asset_kind: AssetKind;
}

// ---- Operations --------------------------------------------------------------------------------------------

/** The whole content that an operation lands. */
export interface AfterStatePayload {
  payload_class: "after-state";
  frontmatter: Record<string, unknown>;
  body: string;
}

export interface TombstonePayload {
  payload_class: "tombstone";
}

export interface AssetDescriptor {
  payload_class: "asset-descriptor";
  content_hash: string;
  path: string;
  mime?: string;
  size?: number;
  source?: string;
}

/** An authored operation is what the intent asked for; a generated one names the authored one that caused it. */
export type OperationCause =
  | { derivation: "authored"; caused_by?: never }
  | { derivation: "generated"; caused_by: string };

type OperationBase = OperationCause & {
  operation_uid: string;
  produced_by?: ContentProvenance;
  /** One file, or two for a rename or a move to or from the Bin. */
  paths: readonly string[];
};

export type ObjectContentOperation = OperationBase & {
  type: ObjectContentOperationType;
  target: ObjectRef | SingletonTarget;
  payload: AfterStatePayload;
  /** The revision that this one supersedes; absent for a create. */
  parentEntityRevision: number | Absent;
  /** Absent for a create and a restore. */
  beforeByteHash: string;
  afterByteHash: string;
  canonicalHash: string;
};

export type ObjectTombstoneOperation = OperationBase & {
  type: ObjectTombstoneOperationType;
  target: ObjectRef | SingletonTarget;
  payload: TombstonePayload;
  parentEntityRevision: number;
  beforeByteHash: string;
  afterByteHash: Absent;
};

export type AssetContentOperation = OperationBase & {
  type: AssetContentOperationType;
  target: AssetRef;
  payload: AssetDescriptor;
  /** The version replaced; absent for a create. */
  beforeContentHash: string;
};

export type AssetTombstoneOperation = OperationBase & {
  type: "delete";
  target: AssetRef;
  payload: TombstonePayload;
  beforeContentHash: string;
};

export type ObjectOperation = ObjectContentOperation | ObjectTombstoneOperation;
export type AssetOperation = AssetContentOperation | AssetTombstoneOperation;
export type Operation = ObjectOperation | AssetOperation;

// ---- Change sets -------------------------------------------------------------------------------------------

export type ProposalBaseResolution = "current" | "historical" | "unresolved" | Absent;

export interface ChangeSetProposalMember {
  object_uid: string;
  base_fingerprint: string;
  base_resolution: ProposalBaseResolution;
  base_entity_revision: number | "unresolved" | Absent;
}

/** Which collaborator's proposal a set accepted, and what each accepted object was based on. */
export interface ChangeSetProposal {
  proposal_uid: string;
  proposal_attestation: string;
  proposed_by: string;
  protocol_version: 1 | 2;
  members: ChangeSetProposalMember[];
}

export interface ChangeSetHeader {
  changeset_uid: string;
  schema_version: typeof REVISION_CONTRACT_VERSION;
  world_uid: string;
  intent: string;
  source: { class: ChangeSetSourceClass; subsystem: string };
  author: string;
  timestamp: string;
  /** How many sets the world had committed when this one was built. */
  baseCanonicalRevision: number;
  proposal?: ChangeSetProposal;
}

/** Its operations stand in causal order. */
export interface ChangeSet extends ChangeSetHeader {
  operations: Operation[];
}

/** The tracked revision of one target. A tombstone keeps the hashes of the content that it removed. */
export interface EntityRevision {
  counter: number;
  byteHash: string;
  canonicalHash: string;
  tombstone?: ObjectTombstoneOperationType;
}

// ---- What the journal keeps of an operation ----------------------------------------------------------------

type RecordBase = OperationCause & {
  operation_uid: string;
  produced_by?: ContentProvenance;
  paths: readonly string[];
};

type ObjectRecordBase = RecordBase & {
  record_class: "object";
  target: ObjectRef | SingletonTarget;
  payload_retention: typeof PAYLOAD_RETENTION_NOT_LOCAL;
};

export type ObjectContentRecord = ObjectRecordBase &
  Pick<
    ObjectContentOperation,
    "type" | "parentEntityRevision" | "beforeByteHash" | "afterByteHash" | "canonicalHash"
  > & { payload_class: "after-state" };

export type ObjectTombstoneRecord = ObjectRecordBase &
  Pick<ObjectTombstoneOperation, "type" | "parentEntityRevision" | "beforeByteHash" | "afterByteHash"> & {
    payload_class: "tombstone";
  };

type AssetRecordBase = RecordBase & { record_class: "asset"; target: AssetRef; beforeContentHash: string };

export type AssetContentRecord = AssetRecordBase & {
  type: AssetContentOperationType;
  payload_class: "asset-descriptor";
  descriptor: AssetDescriptor;
};

export type AssetTombstoneRecord = AssetRecordBase & { type: "delete"; payload_class: "tombstone" };

export type JournalOperationRecord =
  | ObjectContentRecord
  | ObjectTombstoneRecord
  | AssetContentRecord
  | AssetTombstoneRecord;

// ---- Exact key sets ----------------------------------------------------------------------------------------

const keys = (...names: string[]): ReadonlySet<string> => new Set(names);

export const CHANGE_SET_HEADER_KEYS = keys(
  "changeset_uid",
  "schema_version",
  "world_uid",
  "intent",
  "source",
  "author",
  "timestamp",
  "baseCanonicalRevision",
  "proposal",
);
export const CHANGE_SET_KEYS = keys(...CHANGE_SET_HEADER_KEYS, "operations");
export const CHANGE_SET_SOURCE_KEYS = keys("class", "subsystem");
export const CHANGE_SET_PROPOSAL_KEYS = keys(
  "proposal_uid",
  "proposal_attestation",
  "proposed_by",
  "protocol_version",
  "members",
);
export const CHANGE_SET_PROPOSAL_MEMBER_KEYS = keys(
  "object_uid",
  "base_fingerprint",
  "base_resolution",
  "base_entity_revision",
);

export const SINGLETON_TARGET_KEYS = keys("target_class", "object_kind", "logical_key", "location");
export const GENERATED_OBJECT_TARGET_KEYS = keys(...SINGLETON_TARGET_KEYS, "object_uid");
export const ASSET_REF_KEYS = keys("target_class", "asset_uid", "asset_kind");

const OPERATION_KEYS = [
  "operation_uid",
  "type",
  "derivation",
  "caused_by",
  "produced_by",
  "target",
  "payload",
  "paths",
];
const OBJECT_LEG_KEYS = ["parentEntityRevision", "beforeByteHash", "afterByteHash", "canonicalHash"];
export const OBJECT_OPERATION_KEYS = keys(...OPERATION_KEYS, ...OBJECT_LEG_KEYS);
export const ASSET_OPERATION_ENVELOPE_KEYS = keys(...OPERATION_KEYS, "beforeContentHash");

export const AFTER_STATE_PAYLOAD_KEYS = keys("payload_class", "frontmatter", "body");
export const TOMBSTONE_PAYLOAD_KEYS = keys("payload_class");
export const ASSET_DESCRIPTOR_KEYS = keys("payload_class", "content_hash", "path", "mime", "size", "source");

export const ENTITY_REVISION_KEYS = keys("counter", "byteHash", "canonicalHash", "tombstone");

const RECORD_KEYS = [
  "record_class",
  "operation_uid",
  "target",
  "derivation",
  "paths",
  "type",
  "payload_class",
  "caused_by",
  "produced_by",
];
export const OBJECT_RECORD_KEYS = keys(...RECORD_KEYS, "payload_retention", ...OBJECT_LEG_KEYS);
export const ASSET_RECORD_KEYS = keys(...RECORD_KEYS, "beforeContentHash", "descriptor");

// ---- Value forms -------------------------------------------------------------------------------------------

const REVISION_UID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const SHA256_HEX = /^[0-9a-f]{64}$/;
const TIMESTAMP = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2}):(\d{2})(?:\.\d+)?(?:Z|[+-](\d{2}):(\d{2}))$/;

export function mintChangesetUid(): string {
  return randomUUID();
}

export function mintOperationUid(): string {
  return randomUUID();
}

export function isValidRevisionUid(value: unknown): value is string {
  return typeof value === "string" && REVISION_UID.test(value);
}

export function isSha256Hex(value: unknown): value is string {
  return typeof value === "string" && SHA256_HEX.test(value);
}

export function isCounter(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 0;
}

/** An instant with a time zone. `Date` would carry an impossible day over into the next month. */
export function isValidRevisionTimestamp(value: unknown): value is string {
  const parts = typeof value === "string" ? TIMESTAMP.exec(value) : null;
  if (!parts) return false;
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, zoneHour = 0, zoneMinute = 0] = parts
    .slice(1)
    .map((part) => Number(part ?? 0));
  return (
    month >= 1 &&
    month <= 12 &&
    day >= 1 &&
    day <= daysInMonth(year, month) &&
    hour <= 23 &&
    minute <= 59 &&
    second <= 59 &&
    zoneHour <= 23 &&
    zoneMinute <= 59
  );
}

function daysInMonth(year: number, month: number): number {
  const isLeapYear = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0;
  if (month === 2) return isLeapYear ? 29 : 28;
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}

/** A path inside the world folder, whichever separator it was written with. */
export function isRootRelativePath(value: unknown): value is string {
  if (typeof value !== "string" || value.includes("\0") || /^[A-Za-z]:/.test(value)) return false;
  return value.split(/[/\\]/).every((segment) => segment !== "" && segment !== "." && segment !== "..");
}

// ---- Provenance --------------------------------------------------------------------------------------------

/** What to record as an operation's provenance. A declared value is not checked against the set here. */
export function producedByFor(
  derivation: OperationCause["derivation"],
  sourceClass: ChangeSetSourceClass,
  declared?: ContentProvenance,
): ContentProvenance {
  const isMechanical = derivation === "generated" || sourceClass === "system" || sourceClass === "migration";
  return isMechanical ? "mechanical" : (declared ?? "human");
}

/** Ties what produced an operation's content to who started the set; null when the two agree. */
export function provenanceProblem(sourceClass: unknown, producedBy: unknown): string | null {
  if (producedBy === undefined) return null;
  if ((sourceClass === "system" || sourceClass === "migration") && producedBy !== "mechanical") {
    return `a ${sourceClass} ChangeSet carries only mechanically produced content, never '${inWords(producedBy)}'`;
  }
  if (producedBy === "ai" && sourceClass !== "user") {
    return "AI-produced content lands only in a set the user started (source class 'user')";
  }
  if (producedBy === "historical" && sourceClass !== "user") {
    return "restored historical content lands only in a set the user started (source class 'user')";
  }
  return null;
}

/** A value inside a sentence. Unlike a template string it takes any value without throwing. */
export function inWords(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return "a list";
  if (typeof value === "symbol" || typeof value === "function") return `a ${typeof value}`;
  return typeof value === "object" && value !== null ? "an object" : String(value);
}

// ---- Projection --------------------------------------------------------------------------------------------

export function isAssetOperation(operation: Operation): operation is AssetOperation {
  return operation.target.target_class === "asset";
}

/**
 * The operation as the journal stores it, without the text it lands. Only for an operation that passed its
 * validation. The order of the keys is their order in the file.
 */
export function toJournalOperationRecord(operation: Operation): JournalOperationRecord {
  const cause: OperationCause =
    operation.derivation === "generated"
      ? { derivation: "generated", caused_by: operation.caused_by }
      : { derivation: "authored" };
  const { operation_uid, paths, produced_by } = operation;
  // `derivation` keeps its place near the beginning: spread again at the end, only `caused_by` is new.
  const ending = { ...cause, ...(produced_by !== undefined && { produced_by }) };
  const { derivation } = cause;

  if (isAssetOperation(operation)) {
    const { target, beforeContentHash } = operation;
    const beginning = { record_class: "asset", operation_uid, target, derivation, paths } as const;
    return operation.type === "delete"
      ? { ...beginning, type: "delete", payload_class: "tombstone", beforeContentHash, ...ending }
      : {
          ...beginning,
          type: operation.type,
          payload_class: "asset-descriptor",
          beforeContentHash,
          descriptor: operation.payload,
          ...ending,
        };
  }

  const beginning = {
    record_class: "object",
    operation_uid,
    target: operation.target,
    derivation,
    paths,
    payload_retention: PAYLOAD_RETENTION_NOT_LOCAL,
  } as const;
  return "canonicalHash" in operation
    ? {
        ...beginning,
        type: operation.type,
        payload_class: "after-state",
        parentEntityRevision: operation.parentEntityRevision,
        beforeByteHash: operation.beforeByteHash,
        afterByteHash: operation.afterByteHash,
        canonicalHash: operation.canonicalHash,
        ...ending,
      }
    : {
        ...beginning,
        type: operation.type,
        payload_class: "tombstone",
        parentEntityRevision: operation.parentEntityRevision,
        beforeByteHash: operation.beforeByteHash,
        afterByteHash: operation.afterByteHash,
        ...ending,
      };
}
