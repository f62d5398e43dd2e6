/*
 * `.halvek/<world uid>/change-journal.log`: every change set of a world that keeps a history. It only grows. A damaged
 * journal stays as it is, readable up to its damage, and takes no further record until a person decides to go on without
 * that end. Only a record that could not be written whole is taken back at once by its own writer.
 *
 * Each operation reads the file anew, so the disk is the only truth, and answers once its records are flushed. A new
 * journal appears whole, with its header: a file of no bytes would count as lost history and close the world for good.
 *
 * The journal's queue is the innermost of all locks.
 */
import { open, readFile, rm, truncate } from "node:fs/promises";
import { join, resolve } from "node:path";

import { isFilledText } from "../../../common/unknown-values.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { keepUnreadableAside, writeFileAtomically } from "../../base/state-files.ts";
import { publishExclusively } from "../../disk/landing.ts";
import { HALVEK_DIR_NAME_MIRROR, JOURNAL_FILE_NAME_MIRROR } from "../../disk/lineage-fence.ts";
import { syncDirectory, writeFlushed } from "../../disk/recovery-records.ts";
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

/** Sets and problems come from the records before any damage. */
export interface JournalReadResult {
  /** Both are null unless the first record is a journal header. */
  format_version: number | null;
  journal_world_uid: string | null;
  /** In the order in which they were opened. */
  sets: JournalSet[];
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
  return withJournalLock(worldRoot, worldUid, () => readJournalUnlocked(worldRoot, worldUid));
}

export function isTrustedJournal({ corrupt_tail, invalid_suffix, problems }: JournalReadResult): boolean {
  return corrupt_tail === null && invalid_suffix === null && problems.length === 0;
}

export function openSetsOf({ sets }: JournalReadResult): JournalSet[] {
  return sets.filter(({ state }) => state === "open");
}

/** Revisions count in this order, whichever set was opened first. Whether to trust the journal is the caller's question. */
export function committedChangeSetsInCommitOrder({ sets }: Pick<JournalReadResult, "sets">): JournalSet[] {
  const committed = sets.filter(({ state }) => state === "committed");
  const unplaced = committed.find((set) => typeof set.terminal_record_index !== "number");
  if (unplaced) {
    throw new Error(
      `committed set ${unplaced.header.changeset_uid} carries no terminal record index, so commit order cannot be derived`,
    );
  }
  return committed.sort((a, b) => a.terminal_record_index! - b.terminal_record_index!);
}

interface Proved {
  worldUid: string;
  bytes: Buffer;
  derivation: JournalDerivation;
  /** Takes the next reading: touching new memory costs more than reading a large journal into it. */
  room: Buffer | undefined;
}

/** By world root, while saves follow one another. */
const provedLately = new Map<string, { latest?: Proved }>();
const KEPT_AFTER_SAVE_MS = 60_000;
let forgetting: NodeJS.Timeout | undefined;

/**
 * One save consults the journal some eight times, and the next save soon follows. Each of these still reads the whole
 * file, but frames that are byte for byte the ones proved before are not hashed and parsed again.
 */
export async function provingFramesOnce<Result>(
  worldRoot: string,
  save: () => Promise<Result>,
): Promise<Result> {
  const key = resolve(worldRoot);
  if (!provedLately.has(key)) provedLately.set(key, {});
  try {
    return await save();
  } finally {
    clearTimeout(forgetting);
    forgetting = setTimeout(() => provedLately.clear(), KEPT_AFTER_SAVE_MS).unref();
  }
}

async function readJournalUnlocked(worldRoot: string, worldUid: string): Promise<JournalReadResult> {
  const save = provedLately.get(resolve(worldRoot));
  const latest = save?.latest;
  // It grows into the next one. When that cannot be trusted, the reading after it begins anew.
  delete save?.latest;
  let bytes: Buffer;
  try {
    bytes = await readInto(latest?.room, journalFilePath(worldRoot, worldUid));
  } catch (error) {
    if (!isNotFound(error)) throw error;
    return resultOf(deriveState([], worldUid), null);
  }
  if (bytes.length === 0) {
    return resultOf(deriveState([], worldUid), {
      byte_offset: 0,
      reason:
        "journal file exists but holds zero bytes; a lineage journal is never empty (its header lands with the first open), so this history is missing or truncated",
    });
  }

  const isContinued =
    latest?.worldUid === worldUid && latest.bytes.equals(bytes.subarray(0, latest.bytes.length));
  const earlier = isContinued ? latest : undefined;
  const { records, corrupt_tail } = parseFrames(bytes, earlier?.bytes.length);
  const derivation = deriveState(records, worldUid, earlier?.derivation);
  const journal = resultOf(derivation, corrupt_tail);
  if (save && isTrustedJournal(journal)) {
    save.latest = { worldUid, bytes, derivation, room: latest && Buffer.from(latest.bytes.buffer) };
  }
  return journal;
}

async function readInto(room: Buffer | undefined, path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    // With some space to spare, as the journal grows by every save.
    const bytes = room && room.length >= size ? room : Buffer.allocUnsafeSlow(Math.ceil(size * 1.1));
    let end = 0;
    for (let count = 1; count > 0 && end < size; end += count) {
      count = (await file.read(bytes, end, size - end, end)).bytesRead;
    }
    return bytes.subarray(0, end);
  } finally {
    await file.close();
  }
}

function resultOf(derivation: JournalDerivation, corrupt_tail: CorruptTail | null): JournalReadResult {
  const { format_version, journal_world_uid, sets, invalid_suffix } = derivation;
  const problems = invalid_suffix ? [invalid_suffix.problem] : [];
  return {
    format_version,
    journal_world_uid,
    sets: [...sets.values()],
    problems,
    invalid_suffix,
    corrupt_tail,
  };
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
    const bytes = await readFile(file);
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
    if (setNamed(journal, uid)) throw new Error(`set ${uid} already exists in the journal`);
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
    const { state, operations } = requireSet(await readAppendable(worldRoot, worldUid), uid);
    if (state !== "open") throw new Error(`set ${uid} is already ${state}; a second terminal is refused`);
    if (record.record === "commit" && operations.length === 0) {
      throw new Error(
        `set ${uid} has no recorded operations; a ChangeSet is one intent with actual mutations (Slice 1), so an empty set cannot COMMIT; abandon it instead`,
      );
    }
    await appendRecords(worldRoot, worldUid, [record]);
  });
}

async function readAppendable(worldRoot: string, worldUid: string): Promise<JournalReadResult> {
  const journal = await readJournalUnlocked(worldRoot, worldUid);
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

function setNamed({ sets }: JournalReadResult, uid: string): JournalSet | undefined {
  return sets.findLast(({ header }) => header.changeset_uid === uid);
}

function requireSet(journal: JournalReadResult, uid: string): JournalSet {
  const set = setNamed(journal, uid);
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
  const file = await open(path, "a");
  try {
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
