// The five kinds of record in a change journal, and the change sets that they add up to. Reader and writer use the same
// rules, so nothing is ever written at which a later reading would stop.

import { isFilledText } from "../../../common/unknown-values.ts";
import { isPlainObject } from "../../formats/canonical-hash.ts";
import {
  type ChangeSetHeader,
  isValidRevisionUid,
  type JournalOperationRecord,
  provenanceProblem,
} from "../change-set-contract.ts";
import {
  checkExactKeys,
  validateChangeSetHeader,
  validateJournalOperationRecord,
} from "../change-set-validation.ts";
import type { FramedRecord } from "./journal-frames.ts";

/**
 * Compared for equality in takeFirstRecord, so a journal with a higher or a lower number stops at
 * its first record.
 */
export const JOURNAL_FORMAT_VERSION = 1;

/**
 * The field `record` tells the kinds apart. A parsed value may be cast to this type only once
 * validateRecordShape has answered null for it. A new kind needs a case there and another in
 * takeRecord, whose switch has no default.
 */
export type JournalRecord =
  | { record: "journal-header"; format_version: number; world_uid: string }
  | { record: "open"; header: ChangeSetHeader }
  | { record: "op"; changeset_uid: string; op: JournalOperationRecord }
  | TerminalRecord;

export type TerminalRecord =
  | { record: "commit"; changeset_uid: string }
  | { record: "abandon"; changeset_uid: string; reason: string };

export interface JournalSet {
  header: ChangeSetHeader;
  operations: JournalOperationRecord[];
  /**
   * Moves once, from open to one of the other two, and takeTerminal is where that happens.
   * Operations are taken only while it is open.
   */
  state: "open" | "committed" | "abandoned";
  /** Of its commit or abandon record. */
  terminal_record_index?: number;
  /**
   * Present only on an abandoned set.
   */
  abandon_reason?: string;
}

export interface JournalProblem {
  kind: string;
  detail: string;
}

/** The first well-framed record that cannot be trusted. It and all after it count for nothing. */
export interface InvalidSuffix {
  /**
   * Counted from 0, and equal to the number of records accepted before it.
   */
  record_index: number;
  byte_offset: number;
  problem: JournalProblem;
}

// ---- One record --------------------------------------------------------------------------------------------

const HEADER_KEYS = new Set(["record", "format_version", "world_uid"]);
const OPEN_KEYS = new Set(["record", "header"]);
const OPERATION_KEYS = new Set(["record", "changeset_uid", "op"]);
const COMMIT_KEYS = new Set(["record", "changeset_uid"]);
const ABANDON_KEYS = new Set(["record", "changeset_uid", "reason"]);

/**
 * Judges one record by itself, without regard to those before it; what depends on the history is
 * left to takeRecord. Faults within one record are gathered in `found`, so that a single problem
 * can name several of them.
 */
export function validateRecordShape(value: unknown): JournalProblem | null {
  if (!isPlainObject(value) || typeof value.record !== "string") {
    return { kind: "invalid-record-shape", detail: "record is not an object with a string record type" };
  }
  const found: string[] = [];
  switch (value.record) {
    case "journal-header":
      checkExactKeys(value, HEADER_KEYS, "journal-header record", found);
      // An integer is enough here. Version 2 therefore passes the shape test and is refused by
      // takeFirstRecord as unsupported, not as a malformed header.
      if (!Number.isInteger(value.format_version) || !isValidRevisionUid(value.world_uid)) {
        found.push("journal-header requires an integer format_version and a world_uid");
      }
      return problemOf("invalid-journal-header", found);
    case "open":
      checkExactKeys(value, OPEN_KEYS, "open record", found);
      found.push(...validateChangeSetHeader(value.header));
      return problemOf("invalid-open", found, "open record is invalid: ");
    case "op":
      checkExactKeys(value, OPERATION_KEYS, "op record", found);
      if (!isValidRevisionUid(value.changeset_uid)) found.push("op record names no valid set");
      found.push(...validateJournalOperationRecord(value.op));
      return problemOf("invalid-op", found, "op record is invalid: ");
    case "commit":
      checkExactKeys(value, COMMIT_KEYS, "commit record", found);
      if (!isValidRevisionUid(value.changeset_uid)) found.push("commit record names no valid set");
      return problemOf("invalid-record-shape", found);
    case "abandon":
      checkExactKeys(value, ABANDON_KEYS, "abandon record", found);
      if (!isValidRevisionUid(value.changeset_uid)) found.push("abandon record names no valid set");
      if (!isFilledText(value.reason)) found.push("abandon record requires a non-empty reason string");
      return problemOf("invalid-record-shape", found);
    default:
      return {
        kind: "unknown-record-type",
        detail: `unknown record type '${value.record}', never silently ignored`,
      };
  }
}

/**
 * No sentences means no problem. Two, say "a" and "b" with the lead "op record is invalid: ",
 * become "op record is invalid: a; b".
 */
function problemOf(kind: string, sentences: readonly string[], lead = ""): JournalProblem | null {
  return sentences.length === 0 ? null : { kind, detail: lead + sentences.join("; ") };
}

// ---- All records -------------------------------------------------------------------------------------------

/** What the first `recordCount` records of a journal add up to. */
export interface JournalDerivation {
  format_version: number | null;
  journal_world_uid: string | null;
  /** In the order in which they were opened. */
  sets: JournalSet[];
  /**
   * Holds the same objects as `sets` and `committed`, so a change of state made through one is
   * seen through the others. Closed sets stay in it, which is how a second opening or a late
   * operation is noticed.
   */
  byUid: Map<string, JournalSet>;
  /** In the order of their commits. */
  committed: JournalSet[];
  /**
   * Accepted records only. It is also the index of the next record, and 0 means that the journal
   * header is still to come.
   */
  recordCount: number;
  invalid_suffix: InvalidSuffix | null;
}

/** `earlier` is the derivation of the records before these, and grows into the new one. */
export function deriveState(
  records: readonly FramedRecord[],
  worldUid: string,
  earlier?: JournalDerivation,
): JournalDerivation {
  // No copy is made: `earlier` itself grows, even when a later record is refused. The refusal is
  // put on a shallow copy, which shares its lists and map with `earlier`.
  const state: JournalDerivation = earlier ?? {
    format_version: null,
    journal_world_uid: null,
    sets: [],
    byUid: new Map(),
    committed: [],
    recordCount: 0,
    invalid_suffix: null,
  };
  for (const { value, byte_offset } of records) {
    // takeRecord runs only when the shape is sound, which is what makes the cast hold. The first
    // problem ends the loop, since later records may build on the refused one.
    const problem = validateRecordShape(value) ?? takeRecord(state, value as JournalRecord, worldUid);
    if (problem)
      return { ...state, invalid_suffix: { record_index: state.recordCount, byte_offset, problem } };
    // Raised only after the record was taken, so while it is being taken the count is its own
    // index. With header, open, op and commit, the commit sees 3 and the count ends at 4.
    state.recordCount += 1;
  }
  return state;
}

function takeRecord(
  state: JournalDerivation,
  record: JournalRecord,
  worldUid: string,
): JournalProblem | null {
  // The header is bound to index 0: nothing else may stand there, and it may stand nowhere else.
  if (state.recordCount === 0) return takeFirstRecord(state, record, worldUid);
  switch (record.record) {
    case "journal-header":
      return { kind: "duplicate-journal-header", detail: "journal header appeared after the first record" };
    case "open":
      return takeOpening(state, record.header, worldUid);
    case "op":
      return takeOperation(state, record.changeset_uid, record.op);
    case "commit":
    case "abandon":
      return takeTerminal(state, record);
  }
}

function takeFirstRecord(
  state: JournalDerivation,
  record: JournalRecord,
  worldUid: string,
): JournalProblem | null {
  if (record.record !== "journal-header") {
    return { kind: "missing-journal-header", detail: "first record is not the journal header" };
  }
  // Noted before the checks, so a derivation that stops here still tells which format and world
  // the journal claims, with recordCount at 0.
  state.format_version = record.format_version;
  state.journal_world_uid = record.world_uid;
  if (record.format_version !== JOURNAL_FORMAT_VERSION) {
    return {
      kind: "unsupported-format-version",
      detail: `journal format ${record.format_version} is not the supported ${JOURNAL_FORMAT_VERSION}`,
    };
  }
  if (record.world_uid === worldUid) return null;
  return {
    kind: "foreign-lineage",
    detail: `journal describes world ${record.world_uid}, not ${worldUid}; a foreign lineage is never silently continued`,
  };
}

function takeOpening(
  { sets, byUid }: JournalDerivation,
  header: ChangeSetHeader,
  worldUid: string,
): JournalProblem | null {
  const { changeset_uid: uid, world_uid } = header;
  if (world_uid !== worldUid) {
    return { kind: "foreign-open", detail: `set ${uid} names world ${world_uid}, foreign to this lineage` };
  }
  // Also true for a set that was committed or abandoned: a uid is used once in a journal.
  if (byUid.has(uid)) return { kind: "duplicate-open", detail: `set ${uid} opened twice` };
  const set: JournalSet = { header, operations: [], state: "open" };
  sets.push(set);
  byUid.set(uid, set);
  return null;
}

function takeOperation(
  { byUid }: JournalDerivation,
  uid: string,
  operation: JournalOperationRecord,
): JournalProblem | null {
  // Found by uid and not taken as the latest one opened, so several sets may be open at once with
  // their operations interleaved.
  const set = byUid.get(uid);
  if (!set) return { kind: "op-for-unknown-set", detail: `operation for unknown set ${uid}` };
  if (set.state !== "open") {
    return { kind: "op-after-terminal", detail: `operation appended after terminal on set ${uid}` };
  }
  const { operation_uid } = operation;
  // Looks within this set alone; the same operation_uid in another set is not noticed here.
  if (holdsOperation(set, operation_uid)) {
    return { kind: "duplicate-operation", detail: `operation ${operation_uid} recorded twice in set ${uid}` };
  }
  // Runs before the push, so an operation can name neither itself nor a later one as its cause.
  if (!holdsCauseOf(set, operation)) {
    return {
      kind: "caused-by-violation",
      detail: `generated operation ${operation_uid} does not name a preceding AUTHORED operation of its set`,
    };
  }
  // What may have produced an operation depends on the source class in the set's header, so the
  // opening must have been taken first.
  const provenance = provenanceProblem(set.header.source.class, operation.produced_by);
  if (provenance !== null) {
    return { kind: "provenance-violation", detail: `operation ${operation_uid}: ${provenance}` };
  }
  set.operations.push(operation);
  return null;
}

export function holdsOperation({ operations }: JournalSet, operationUid: string): boolean {
  return operations.some(({ operation_uid }) => operation_uid === operationUid);
}

/** An authored operation needs no cause. */
export function holdsCauseOf({ operations }: JournalSet, operation: JournalOperationRecord): boolean {
  if (operation.derivation === "authored") return true;
  // The cause must itself be authored, so causes are one step deep. If B is generated from the
  // authored A, then C may name A but not B.
  return operations.some(
    ({ operation_uid, derivation }) => operation_uid === operation.caused_by && derivation === "authored",
  );
}

function takeTerminal(
  { byUid, committed, recordCount }: JournalDerivation,
  record: TerminalRecord,
): JournalProblem | null {
  const uid = record.changeset_uid;
  const set = byUid.get(uid);
  if (!set) return { kind: "terminal-for-unknown-set", detail: `${record.record} for unknown set ${uid}` };
  if (set.state !== "open") {
    return {
      kind: "second-terminal",
      detail: `second terminal (${record.record}) on set ${uid}, already ${set.state}`,
    };
  }
  // Only a commit needs operations; a set without any can still be abandoned.
  if (record.record === "commit" && set.operations.length === 0) {
    return {
      kind: "empty-commit",
      detail: `commit on set ${uid} with zero recorded operations; a completed ChangeSet carries at least one mutation, so this history could not have been written by the V1 writer`,
    };
  }
  // All refusals lie above this line, so a refused record leaves the set as it was.
  set.state = record.record === "commit" ? "committed" : "abandoned";
  set.terminal_record_index = recordCount;
  // Sets opened as A, B and committed as B, A stand as A, B in `sets` but as B, A here. Revisions
  // are applied in this second order.
  if (record.record === "abandon") set.abandon_reason = record.reason;
  else committed.push(set);
  return null;
}
