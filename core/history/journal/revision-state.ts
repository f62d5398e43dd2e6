/*
 * `.halvek/<world uid>/revision-state.json`: what the committed sets of the journal add up to. It is only ever replaced
 * whole, by a state derived from the one before and the journal. A file with any defect is refused and left as it is.
 *
 * Lock order: this file's queue, then the journal's.
 */
import { isUtf8 } from "node:buffer";
import { writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { crc32 } from "node:zlib";

import { isOneOf } from "../../../common/unknown-values.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { isHeldVersion, versionAt } from "../../base/held-files.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { parseEditedJson } from "../../base/utf8-text.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { REVISION_STATE_FILE_NAME_MIRROR } from "../../disk/lineage-fence.ts";
import { syncDirectory, syncFile, withOpenFile } from "../../disk/recovery-records.ts";
import { prepareFileInWorld } from "../../disk/world-file-access.ts";
import { isPlainObject } from "../../formats/canonical-hash.ts";
import {
  ENTITY_REVISION_KEYS,
  type EntityRevision,
  inWords,
  isCounter,
  isSha256Hex,
  isValidRevisionUid,
  OBJECT_TOMBSTONE_OPERATION_TYPES,
  type ObjectRef,
  type SingletonTarget,
} from "../change-set-contract.ts";
import { HALVEK_DIR_NAME, journalDirectoryPath, lineageKey } from "./change-journal.ts";
import { isRevisionTargetKey, revisionTargetKey } from "./revision-keys.ts";
import { RevisionStateError } from "./revision-state-error.ts";

/**
 * The name is taken from the lineage fence, so both modules look for the same file.
 */
export const REVISION_STATE_FILE_NAME = REVISION_STATE_FILE_NAME_MIRROR;
export const REVISION_STATE_FORMAT_VERSION = 1;

export type RevisionTarget = ObjectRef | SingletonTarget;

/** Never changed once it is made: what advances a state builds a new one. */
export interface RevisionState {
  format_version: typeof REVISION_STATE_FORMAT_VERSION;
  world_uid: string;
  /** How many committed sets are applied. */
  canonicalRevision: number;
  /**
   * `committed_sets` repeats `canonicalRevision`, and `last_changeset_uid` is null exactly when
   * that count is 0. `lastAppliedSet` refuses a stored file that breaks either rule.
   */
  journal_checkpoint: { committed_sets: number; last_changeset_uid: string | null };
  objects: ReadonlyMap<string, EntityRevision>;
}

export function freshState(worldUid: string): RevisionState {
  return stateAt(worldUid, 0, null, new Map());
}

/**
 * Fills both counters from the one `revision`, so a state built here cannot disagree with itself.
 * The map is kept, not copied: a caller hands it over and must not change it afterwards.
 */
export function stateAt(
  worldUid: string,
  revision: number,
  lastChangesetUid: string | null,
  objects: ReadonlyMap<string, EntityRevision>,
): RevisionState {
  return {
    format_version: REVISION_STATE_FORMAT_VERSION,
    world_uid: worldUid,
    canonicalRevision: revision,
    journal_checkpoint: { committed_sets: revision, last_changeset_uid: lastChangesetUid },
    objects,
  };
}

/** Null for a target that history does not know yet. */
export function getEntityRevision(state: RevisionState, target: RevisionTarget): EntityRevision | null {
  const known = state.objects.get(revisionTargetKey(target));
  // A copy, because the record itself belongs to a state that `latest` may be sharing with other
  // callers.
  return known ? { ...known } : null;
}

// ---- The file ----------------------------------------------------------------------------------------------

export function requireLineageUid(worldUid: unknown, refusal = ""): void {
  if (isValidRevisionUid(worldUid)) return;
  const message = `world_uid ${JSON.stringify(worldUid)} is not a UUIDv4${refusal}`;
  throw new RevisionStateError("invalid-world-uid", message);
}

/**
 * The uid becomes a folder name, so it is checked before any path is built from it.
 */
export function revisionStateDirectoryPath(worldRoot: string, worldUid: string): string {
  requireLineageUid(worldUid, "; refusing to derive a revision-state path from it");
  return journalDirectoryPath(worldRoot, worldUid);
}

export function revisionStatePath(worldRoot: string, worldUid: string): string {
  return join(revisionStateDirectoryPath(worldRoot, worldUid), REVISION_STATE_FILE_NAME);
}

/**
 * Tasks are queued by lineage. A task that called `withStateLock` for its own lineage would wait
 * for a turn that comes only once it has ended itself.
 */
const stateQueue = createKeyedQueue();

/** Not re-entrant: a task uses only what ends in `Unlocked`. */
export function withStateLock<Result>(worldRoot: string, worldUid: string, task: () => Promise<Result>) {
  return stateQueue.run(lineageKey(worldRoot, worldUid), task);
}

/** As stored, so perhaps behind the journal. Null when there is no file. */
export async function readRevisionState(worldRoot: string, worldUid: string): Promise<RevisionState | null> {
  // Checked before queueing, so a bad uid is refused without waiting for other tasks.
  requireLineageUid(worldUid);
  return withStateLock(worldRoot, worldUid, () => readUnlocked(worldRoot, worldUid));
}

/** The state that was read or written last. A file that is still the same needs no parsing. */
let latest: { file: string; checksum: number; state: RevisionState; written: string | null } | undefined;

/**
 * The caller must hold the state lock. The state handed back is the very object kept in `latest`,
 * so it is shared and must be treated as read-only.
 */
export async function readUnlocked(worldRoot: string, worldUid: string): Promise<RevisionState | null> {
  const file = revisionStatePath(worldRoot, worldUid);
  let bytes: Buffer;
  try {
    bytes = await readPlainFile(file);
  } catch (error) {
    // Only a missing file means that there is no state. A file of zero bytes is a different case,
    // and `jsonOf` refuses it.
    if (isNotFound(error)) return null;
    // Every save replaces this file, and the next one must not wait until a virus scanner has seen it.
    if (latest?.file === file && isHeldVersion(file, error, latest.written)) return latest.state;
    throw error;
  }
  // From here to the return nothing is awaited, so a task for another world cannot exchange
  // `latest` in between. The path is compared as well as the checksum, because one slot serves
  // every world.
  const checksum = crc32(bytes);
  if (latest?.file !== file || latest.checksum !== checksum) {
    // Parsing comes before the assignment, so a refused file throws and leaves the earlier entry
    // standing. `written` is null because this state was read, not saved, by this process.
    latest = { file, checksum, state: parseRevisionState(bytes, worldUid), written: null };
  }
  return latest.state;
}

/** The new text is flushed before it takes the name, so a crash leaves the state before or this one. */
export async function writeUnlocked(
  worldRoot: string,
  worldUid: string,
  state: RevisionState,
): Promise<void> {
  const folder = revisionStateDirectoryPath(worldRoot, worldUid);
  const file = revisionStatePath(worldRoot, worldUid);
  // In the same folder as the target, so the rename stays within one file system. The process id
  // keeps two processes from writing into the same temporary file.
  const temporary = `${file}.${process.pid}.tmp`;
  let checksum = 0;
  await prepareFileInWorld(worldRoot, join(HALVEK_DIR_NAME, worldUid, REVISION_STATE_FILE_NAME));
  try {
    await withOpenFile(temporary, "w", async (open) => {
      for (const piece of serialiseRevisionState(state)) {
        const bytes = Buffer.from(piece);
        writeFileSync(open, bytes);
        // Each piece continues from the checksum of the pieces before it. The result equals
        // `crc32` over the whole file, which is what `readUnlocked` compares, so the next read of
        // an unchanged file skips parsing.
        checksum = crc32(bytes, checksum);
      }
    });
    await syncFile(temporary);
    // Noted before the rename and kept in `latest`, for a read that finds the new file held by
    // another program.
    const written = versionAt(temporary);
    await renamePatiently(temporary, file);
    // Set only after the rename has succeeded. Were it set earlier, a failed rename would leave a
    // remembered state that never reached the file.
    latest = { file, checksum, state, written };
  } catch (error) {
    // A failure to tidy up is swallowed so that the caller sees the error that stopped the save.
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  // Flushes the rename itself. This stands outside the `try`: if it fails the call rejects,
  // although the file is already replaced and `latest` already describes the new state.
  await syncDirectory(folder);
}

/**
 * With 120 objects the text comes in a head, pieces of 50, 50 and 20 objects, and a tail.
 */
const OBJECTS_IN_A_PIECE = 50;

/** In pieces: finding room for one large text takes several times as long as writing it. */
function* serialiseRevisionState({ objects, ...head }: RevisionState): Generator<string> {
  // Sorted, so the order in which objects entered the map does not change the text.
  const keys = [...objects.keys()].sort();
  // The head ends in an empty `objects` map, whose closing braces are cut off so that the pieces
  // can follow. This works only while `objects` is the last field.
  yield JSON.stringify({ ...head, objects: {} }, null, 2).slice(0, -"}\n}".length);
  for (let first = 0; first < keys.length; first += OBJECTS_IN_A_PIECE) {
    const piece = keys.slice(first, first + OBJECTS_IN_A_PIECE).map((key) => [key, objects.get(key)]);
    const text = JSON.stringify({ objects: Object.fromEntries(piece) }, null, 2);
    // Each piece is laid out inside a wrapper of its own to get the right indentation, then the
    // wrapper is cut away at both ends. The cut lengths depend on the indent of 2, and every piece
    // but the first brings the comma that separates it from the one before.
    yield (first > 0 ? "," : "") + text.slice('{\n  "objects": {'.length, -"\n  }\n}".length);
  }
  // Closes what the head left open. An empty map needs its brace on the same line, giving `{}` as
  // `JSON.stringify` would.
  yield keys.length > 0 ? "\n  }\n}\n" : "}\n}\n";
}

// ---- Strict reading ----------------------------------------------------------------------------------------

const STATE_KEYS = new Set([
  "format_version",
  "world_uid",
  "canonicalRevision",
  "journal_checkpoint",
  "objects",
]);
const CHECKPOINT_KEYS = new Set(["committed_sets", "last_changeset_uid"]);

/**
 * Goes from the outside in, and the first defect throws, so no partly read state gets out.
 * `requireOnlyKeys` finds only surplus fields; a missing one arrives as undefined and is left to
 * the check of its own value.
 */
export function parseRevisionState(bytes: Buffer, worldUid: string): RevisionState {
  const file = jsonOf(bytes);
  if (!isPlainObject(file)) throw malformed("revision state must be an object");
  requireOnlyKeys(file, STATE_KEYS, "revision state");
  const { format_version: version, world_uid, canonicalRevision, journal_checkpoint, objects } = file;

  if (typeof version !== "number" || !Number.isInteger(version)) {
    throw malformed("revision state needs an integer format_version");
  }
  if (version !== REVISION_STATE_FORMAT_VERSION) {
    const newer = version > REVISION_STATE_FORMAT_VERSION ? "; refusing to read a newer format" : "";
    throw new RevisionStateError(
      "unsupported-format-version",
      `revision state format ${version} is not the supported ${REVISION_STATE_FORMAT_VERSION}${newer}`,
    );
  }
  // The file must name the world whose folder it lies in, so a state copied over from another
  // world is refused.
  if (world_uid !== worldUid) {
    throw new RevisionStateError(
      "foreign-lineage",
      `revision state describes world ${inWords(world_uid)}, not ${worldUid}; a foreign lineage is never silently continued`,
    );
  }
  if (!isCounter(canonicalRevision)) throw malformed("canonicalRevision must be a non-negative counter");
  const lastUid = lastAppliedSet(journal_checkpoint, canonicalRevision);

  if (!isPlainObject(objects)) throw malformed("objects must be a map");
  const revisions = new Map<string, EntityRevision>();
  for (const key of Object.keys(objects))
    revisions.set(key, revisionOf(key, objects[key], canonicalRevision));
  return stateAt(worldUid, canonicalRevision, lastUid, revisions);
}

function jsonOf(bytes: Buffer): unknown {
  // Zero bytes count as valid UTF-8, so this case needs its own check ahead of the next one.
  if (bytes.length === 0) {
    throw new RevisionStateError(
      "empty-state-file",
      "revision state file exists but holds zero bytes; an existing lineage is never empty, so this state is missing or truncated; it is NOT a fresh empty state",
    );
  }
  // Must come before `toString`, which would quietly put replacement characters in place of broken
  // bytes.
  if (!isUtf8(bytes)) {
    throw new RevisionStateError(
      "malformed-utf8",
      "revision state file is not valid UTF-8; malformed bytes are never replacement-decoded into trusted state",
    );
  }
  try {
    return parseEditedJson(bytes.toString());
  } catch {
    throw malformed(
      "revision state file is not valid JSON; refusing to reset a lineage that already had state",
    );
  }
}

function lastAppliedSet(checkpoint: unknown, canonicalRevision: number): string | null {
  if (!isPlainObject(checkpoint)) throw malformed("journal_checkpoint must be an object");
  requireOnlyKeys(checkpoint, CHECKPOINT_KEYS, "journal_checkpoint");
  const { committed_sets: count, last_changeset_uid: uid } = checkpoint;
  if (!isCounter(count)) throw malformed("committed_sets must be a non-negative counter");
  if (count !== canonicalRevision) {
    throw inconsistent(
      `canonicalRevision ${canonicalRevision} does not equal committed_sets ${count}, which no V1 writer could emit`,
    );
  }
  // A count of 0 with a uid is refused, and so is a count of 3 with null.
  if (count === 0) {
    if (uid !== null) throw inconsistent("no committed sets applied, but a last_changeset_uid is recorded");
    return null;
  }
  if (!isValidRevisionUid(uid)) {
    throw inconsistent("committed sets were applied, so last_changeset_uid must be a UUIDv4");
  }
  return uid;
}

function revisionOf(key: string, stored: unknown, canonicalRevision: number): EntityRevision {
  if (!isRevisionTargetKey(key)) {
    throw new RevisionStateError(
      "invalid-target-key",
      `'${key}' is not a key this writer could produce; every key is 'object:<uuidv4>' or 'singleton:<reserved key>'`,
    );
  }
  const label = `object record '${key}'`;
  if (!isPlainObject(stored)) throw malformed(`${label} must be an object`);
  requireOnlyKeys(stored, ENTITY_REVISION_KEYS, label);
  const { counter, byteHash, canonicalHash, tombstone } = stored;
  if (!isCounter(counter) || !isSha256Hex(byteHash) || !isSha256Hex(canonicalHash)) {
    throw malformed(`${label} is malformed (no silent repair)`);
  }
  // A live object has no `tombstone` field at all. Only its absence passes as live, since JSON
  // cannot hold undefined.
  if (tombstone !== undefined && !isOneOf(OBJECT_TOMBSTONE_OPERATION_TYPES, tombstone)) {
    throw malformed(`${label} carries an unknown tombstone kind (no silent repair)`);
  }
  // A set may touch a target only once and moves its counter by one, so after 4 sets no object can
  // stand at revision 5.
  if (counter > canonicalRevision) {
    throw inconsistent(
      `${label} claims revision ${counter} but the world lineage is only at ${canonicalRevision}`,
    );
  }
  // The field is left out rather than set to undefined, so a live record has the same shape
  // however it was made.
  return tombstone ? { counter, byteHash, canonicalHash, tombstone } : { counter, byteHash, canonicalHash };
}

function requireOnlyKeys(record: object, allowed: ReadonlySet<string>, label: string): void {
  const foreign = Object.keys(record).find((name) => !allowed.has(name));
  if (foreign === undefined) return;
  throw malformed(
    `${label} carries field '${foreign}' outside the exact V1 shape, which this writer could never emit`,
  );
}

/**
 * For a wrong shape or type. Values that are well formed but contradict each other go to
 * `inconsistent`.
 */
function malformed(message: string): RevisionStateError {
  return new RevisionStateError("malformed-state-file", message);
}

function inconsistent(message: string): RevisionStateError {
  return new RevisionStateError("inconsistent-state", message);
}
