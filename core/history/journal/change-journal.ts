/*
 * `.halvek/<world uid>/change-journal.log`: every change set of a world that keeps a history. It only grows. A damaged
 * journal stays as it is, readable up to its damage, and takes no further record until a person decides to go on without
 * that end. Only a record that could not be written whole is taken back at once by its own writer.
 *
 * The disk is the only truth. What was proved of it stays in memory, and counts for as long as the file still begins with
 * those very bytes: each operation makes sure of that, and proves only what has come since. It answers once its records
 * are flushed. A new journal appears whole, with its header: a file of no bytes would count as lost history and close the
 * world for good.
 *
 * The journal's queue is the innermost of all locks.
 */
import { type BigIntStats, readSync, statSync } from "node:fs";
import { open, rm, truncate } from "node:fs/promises";
import { join, resolve } from "node:path";
import { crc32 } from "node:zlib";

import { isFilledText } from "../../../common/unknown-values.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { patiently } from "../../base/patient-rename.ts";
import { giveWay } from "../../base/quick-work.ts";
import { keepUnreadableAside, writeFileAtomically } from "../../base/state-files.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { publishExclusively } from "../../disk/landing.ts";
import { HALVEK_DIR_NAME_MIRROR, JOURNAL_FILE_NAME_MIRROR } from "../../disk/lineage-fence.ts";
import { syncDirectory, withOpenFile, writeFlushed } from "../../disk/recovery-records.ts";
import { prepareFileInWorld } from "../../disk/world-file-access.ts";
import {
  type ChangeSetHeader,
  isValidRevisionUid,
  type Operation,
  provenanceProblem,
  toJournalOperationRecord,
} from "../change-set-contract.ts";
import { validateChangeSetHeader, validateOperation } from "../change-set-validation.ts";
import { type CorruptTail, frameRecord, parseFrames } from "./journal-frames.ts";
import {
  deriveState,
  holdsCauseOf,
  holdsOperation,
  type InvalidSuffix,
  JOURNAL_FORMAT_VERSION,
  type JournalDerivation,
  type JournalProblem,
  type JournalRecord,
  type JournalSet,
  type TerminalRecord,
  validateRecordShape,
} from "./journal-records.ts";

export const HALVEK_DIR_NAME = HALVEK_DIR_NAME_MIRROR;
export const JOURNAL_FILE_NAME = JOURNAL_FILE_NAME_MIRROR;

/** Sets and problems come from the records before any damage. The lists, and the open sets in them, grow with the journal. */
export interface JournalReadResult {
  /** Both are null unless the first record is a journal header. */
  format_version: number | null;
  journal_world_uid: string | null;
  /** In the order in which they were opened. */
  sets: readonly JournalSet[];
  byUid: ReadonlyMap<string, JournalSet>;
  /** In the order of their commits. Revisions count in this one. */
  committed: readonly JournalSet[];
  problems: JournalProblem[];
  invalid_suffix: InvalidSuffix | null;
  corrupt_tail: CorruptTail | null;
}

export function journalDirectoryPath(worldRoot: string, worldUid: string): string {
  requireWorldUid(worldUid, "refusing to derive a journal path from it");
  return join(worldRoot, HALVEK_DIR_NAME, worldUid);
}

export function journalFilePath(worldRoot: string, worldUid: string): string {
  return join(journalDirectoryPath(worldRoot, worldUid), JOURNAL_FILE_NAME);
}

function requireWorldUid(worldUid: unknown, refusal = "refusing to touch any journal path"): void {
  if (isValidRevisionUid(worldUid)) return;
  throw new Error(`world_uid ${JSON.stringify(worldUid)} is not a UUIDv4; ${refusal}`);
}

/** What the queues of one world's history are told apart by. */
export function lineageKey(worldRoot: string, worldUid: string): string {
  return `${resolve(worldRoot)}\0${worldUid}`;
}

const journalQueue = createKeyedQueue();

function withJournalLock<Result>(worldRoot: string, worldUid: string, task: () => Promise<Result>) {
  return journalQueue.run(lineageKey(worldRoot, worldUid), task);
}

// ---- Reading -----------------------------------------------------------------------------------------------

/** Damage never fails the call; it is part of the answer. */
export async function readJournal(worldRoot: string, worldUid: string): Promise<JournalReadResult> {
  requireWorldUid(worldUid, "refusing to read outside the journal namespace");
  return withJournalLock(worldRoot, worldUid, () =>
    patiently(() => readJournalUnlocked(worldRoot, worldUid)),
  );
}

export function isTrustedJournal({ corrupt_tail, invalid_suffix, problems }: JournalReadResult): boolean {
  return corrupt_tail === null && invalid_suffix === null && problems.length === 0;
}

export function openSetsOf({ sets }: JournalReadResult): JournalSet[] {
  return sets.filter(({ state }) => state === "open");
}

/** Whether to trust the journal is the caller's question. */
export function committedChangeSetsInCommitOrder({ committed }: JournalReadResult): readonly JournalSet[] {
  return committed;
}

/** What a journal holds up to its first `size` bytes, and the checksum by which these are known again. */
interface Proved {
  lineage: string;
  size: number;
  /** It finds accidents. Whoever wants to forge a history can write sound frames as well. */
  checksum: number;
  derivation: JournalDerivation;
  /** Takes a portion of the file at a time. It is kept, as touching new memory costs more than reading into it. */
  room: Buffer;
}

/** Of the world that was read last. */
let provedLast: Proved | undefined;

/** By world root, while it is being saved in: the journal's inode, size and times when it last held what was proved. */
const stampsInSaves = new Map<string, string | undefined>();

/**
 * One save consults the journal some eight times. The first compares it whole. After that its times tell whether anybody
 * else wrote to it; but they may be too coarse to show what came right after a record of this save, so it is compared whole
 * once more before the set is closed.
 */
export async function provingFramesOnce<Result>(
  worldRoot: string,
  save: () => Promise<Result>,
): Promise<Result> {
  const key = resolve(worldRoot);
  stampsInSaves.set(key, undefined);
  try {
    return await save();
  } finally {
    stampsInSaves.delete(key);
  }
}

function stampOf({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [ino, size, mtimeNs, ctimeNs].join();
}

async function readJournalUnlocked(
  worldRoot: string,
  worldUid: string,
  { comparesWhole = false } = {},
): Promise<JournalReadResult> {
  const path = journalFilePath(worldRoot, worldUid);
  const facts = statSync(path, { bigint: true, throwIfNoEntry: false });
  const derivation = deriveState([], worldUid);
  if (!facts) return resultOf(derivation, null);
  const size = Number(facts.size);
  if (size === 0) {
    return resultOf(derivation, {
      byte_offset: 0,
      reason:
        "journal file exists but holds zero bytes; a lineage journal is never empty (its header lands with the first open), so this history is missing or truncated",
    });
  }

  const save = resolve(worldRoot);
  const stamp = stampOf(facts);
  const isUntouched = !comparesWhole && stampsInSaves.get(save) === stamp;
  const lineage = lineageKey(worldRoot, worldUid);
  const earlier = provedLast?.lineage === lineage ? provedLast : undefined;
  // It grows into the next one. When that cannot be trusted, the reading after it begins anew.
  provedLast = undefined;
  return withOpenFile(path, "r", async (file) => {
    const isContinued = earlier && (isUntouched || (await beginsWith(file, earlier)));
    const proved = isContinued
      ? earlier
      : { lineage, size: 0, checksum: 0, derivation, room: Buffer.allocUnsafeSlow(PORTION) };
    const corrupt_tail = await proveRest(file, size, proved, worldUid);
    const journal = resultOf(proved.derivation, corrupt_tail);
    if (isTrustedJournal(journal)) {
      provedLast = proved;
      if (stampsInSaves.has(save)) stampsInSaves.set(save, stamp);
    }
    return journal;
  });
}

/** In bytes: the core has time for others in between, and no long journal fills the memory. */
const PORTION = 1024 * 1024;

async function readPortion(file: number, room: Buffer, from: number, to: number): Promise<Buffer> {
  await giveWay();
  return room.subarray(0, readSync(file, room, 0, Math.min(room.length, to - from), from));
}

async function beginsWith(file: number, { size, checksum, room }: Proved): Promise<boolean> {
  let found = 0;
  for (let offset = 0; offset < size;) {
    const bytes = await readPortion(file, room, offset, size);
    if (bytes.length === 0) return false;
    found = crc32(bytes, found);
    offset += bytes.length;
  }
  return found === checksum;
}

/** Adds to `proved` all that the file holds beyond it, up to the first damage. */
async function proveRest(
  file: number,
  size: number,
  proved: Proved,
  worldUid: string,
): Promise<CorruptTail | null> {
  while (proved.size < size) {
    const bytes = await readPortion(file, proved.room, proved.size, size);
    if (bytes.length === 0) return null;
    const { records, length, corrupt_tail } = parseFrames(bytes, proved.size, {
      isEnd: bytes.length < proved.room.length,
    });
    if (!proved.derivation.invalid_suffix) {
      proved.derivation = deriveState(records, worldUid, proved.derivation);
    }
    proved.checksum = crc32(bytes.subarray(0, length), proved.checksum);
    proved.size += length;
    if (corrupt_tail) return corrupt_tail;
    // One frame is longer than the room for it.
    if (length === 0) proved.room = Buffer.allocUnsafeSlow(2 * proved.room.length);
  }
  return null;
}

function resultOf(derivation: JournalDerivation, corrupt_tail: CorruptTail | null): JournalReadResult {
  const { invalid_suffix } = derivation;
  return { ...derivation, problems: invalid_suffix ? [invalid_suffix.problem] : [], corrupt_tail };
}

// ---- Going on after damage ---------------------------------------------------------------------------------

/**
 * Ends the journal where its damage begins, so that it takes records again: for a person who decided so. The damaged file
 * is kept beside it; answers its path, or null for a sound journal.
 */
export function dropDamagedEnd(worldRoot: string, worldUid: string): Promise<string | null> {
  requireWorldUid(worldUid);
  return withJournalLock(worldRoot, worldUid, async () => {
    const journal = await readJournalUnlocked(worldRoot, worldUid);
    if (isTrustedJournal(journal)) return null;
    const { invalid_suffix, corrupt_tail } = journal;
    const end = (invalid_suffix ?? corrupt_tail)!.byte_offset;
    const file = journalFilePath(worldRoot, worldUid);
    const bytes = await readPlainFile(file);
    const kept = await keepUnreadableAside(file);
    if (end > 0) await writeFileAtomically(file, bytes.subarray(0, end));
    else await rm(file, { force: true });
    return kept;
  });
}

// ---- Appending ---------------------------------------------------------------------------------------------

export async function openChangeSet(worldRoot: string, header: ChangeSetHeader): Promise<void> {
  const problems = validateChangeSetHeader(header);
  if (problems.length > 0) throw new Error(`invalid change-set header: ${problems.join("; ")}`);
  const { world_uid: worldUid, changeset_uid: uid } = header;
  return withJournalLock(worldRoot, worldUid, async () => {
    const journal = await readAppendable(worldRoot, worldUid);
    if (journal.byUid.has(uid)) throw new Error(`set ${uid} already exists in the journal`);
    if (journal.format_version === null) await startJournal(worldRoot, worldUid);
    await appendRecords(worldRoot, worldUid, [{ record: "open", header }]);
  });
}

/** Records the operations in their order, or none of them when one is refused. No text of a file enters the journal. */
export async function appendOperations(
  worldRoot: string,
  worldUid: string,
  changesetUid: string,
  operations: readonly Operation[],
): Promise<void> {
  requireWorldUid(worldUid);
  return withJournalLock(worldRoot, worldUid, async () => {
    const problems = operations.flatMap(validateOperation);
    if (problems.length > 0) throw new Error(`invalid operation: ${problems.join("; ")}`);
    const found = requireSet(await readAppendable(worldRoot, worldUid), changesetUid);
    if (found.state !== "open") throw new Error(`set ${changesetUid} is ${found.state}; terminals are final`);

    const set = { ...found, operations: [...found.operations] };
    const records: JournalRecord[] = [];
    for (const op of operations.map(toJournalOperationRecord)) {
      const { operation_uid: uid } = op;
      if (holdsOperation(set, uid)) throw new Error(`operation ${uid} already recorded`);
      if (!holdsCauseOf(set, op)) {
        throw new Error(
          `generated operation ${uid} must name a previously recorded AUTHORED operation of set ${changesetUid}`,
        );
      }
      const provenance = provenanceProblem(set.header.source.class, op.produced_by);
      if (provenance !== null) throw new Error(`operation ${uid}: ${provenance}`);
      set.operations.push(op);
      records.push({ record: "op", changeset_uid: changesetUid, op });
    }
    await appendRecords(worldRoot, worldUid, records);
  });
}

export function commitChangeSet(worldRoot: string, worldUid: string, changesetUid: string): Promise<void> {
  return appendTerminal(worldRoot, worldUid, { record: "commit", changeset_uid: changesetUid });
}

export async function abandonChangeSet(
  worldRoot: string,
  worldUid: string,
  changesetUid: string,
  reason: string,
): Promise<void> {
  if (!isFilledText(reason)) {
    throw new Error(
      "abandon requires a non-empty reason string, because the journal records why an intent was not completed",
    );
  }
  return appendTerminal(worldRoot, worldUid, { record: "abandon", changeset_uid: changesetUid, reason });
}

async function appendTerminal(worldRoot: string, worldUid: string, record: TerminalRecord): Promise<void> {
  requireWorldUid(worldUid);
  const uid = record.changeset_uid;
  return withJournalLock(worldRoot, worldUid, async () => {
    if (!isValidRevisionUid(record.changeset_uid)) throw new Error("changeset_uid is not a UUIDv4");
    const journal = await readAppendable(worldRoot, worldUid, { comparesWhole: true });
    const { state, operations } = requireSet(journal, uid);
    if (state !== "open") throw new Error(`set ${uid} is already ${state}; a second terminal is refused`);
    if (record.record === "commit" && operations.length === 0) {
      throw new Error(
        `set ${uid} has no recorded operations; a ChangeSet is one intent with actual mutations (Slice 1), so an empty set cannot COMMIT; abandon it instead`,
      );
    }
    await appendRecords(worldRoot, worldUid, [record]);
  });
}

async function readAppendable(...asked: Parameters<typeof readJournalUnlocked>): Promise<JournalReadResult> {
  const journal = await patiently(() => readJournalUnlocked(...asked));
  const { corrupt_tail, invalid_suffix } = journal;
  if (corrupt_tail) {
    throw new Error(
      `change journal has a corrupt tail at byte ${corrupt_tail.byte_offset} (${corrupt_tail.reason}); appending is refused, and recovery is an explicit operation, never automatic`,
    );
  }
  if (invalid_suffix) {
    const { record_index, problem } = invalid_suffix;
    throw new Error(
      `change journal is not appendable: invalid record at index ${record_index} (${problem.kind}: ${problem.detail})`,
    );
  }
  return journal;
}

function requireSet({ byUid }: JournalReadResult, uid: string): JournalSet {
  const set = byUid.get(uid);
  if (!set) throw new Error(`set ${uid} is not in the journal`);
  return set;
}

async function startJournal(worldRoot: string, worldUid: string): Promise<void> {
  const folder = journalDirectoryPath(worldRoot, worldUid);
  const file = journalFilePath(worldRoot, worldUid);
  const temporary = `${file}.${process.pid}.tmp`;
  const header = {
    record: "journal-header",
    format_version: JOURNAL_FORMAT_VERSION,
    world_uid: worldUid,
  } as const;
  await prepareFileInWorld(worldRoot, join(HALVEK_DIR_NAME, worldUid, JOURNAL_FILE_NAME));
  try {
    await writeFlushed(temporary, writableFrame(header));
    await publishExclusively(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await syncDirectory(folder);
}

/** Each frame is written in one call, and flushed before the next one begins. */
async function appendRecords(
  worldRoot: string,
  worldUid: string,
  records: readonly JournalRecord[],
): Promise<void> {
  const frames = records.map(writableFrame);
  const path = journalFilePath(worldRoot, worldUid);
  const save = resolve(worldRoot);
  const file = await patiently(() => open(path, "a"));
  try {
    const isUntouched = stampsInSaves.get(save) === stampOf(await file.stat({ bigint: true }));
    for (const frame of frames) {
      const { size } = await file.stat();
      try {
        await file.appendFile(frame);
        await file.sync();
      } catch (error) {
        // A full disk cuts a frame short. Left there, its beginning would close the world for good.
        await truncate(path, size).catch(() => {});
        throw error;
      }
    }
    if (isUntouched) stampsInSaves.set(save, stampOf(await file.stat({ bigint: true })));
  } finally {
    await file.close();
  }
}

function writableFrame(record: JournalRecord): Buffer {
  const problem = validateRecordShape(record);
  if (!problem) return frameRecord(record);
  throw new Error(
    `refusing to append a record the journal's own reader would reject (${problem.kind}: ${problem.detail})`,
  );
}
