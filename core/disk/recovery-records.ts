/*
 * The durable note of a landing in progress: `.halvek-recovery-<transaction uid>.json` at the world root.
 *
 * It is written once every new file lies flushed beside its destination and before the first destination is
 * touched, and it is removed once every destination is proven. Recovery finishes an interrupted landing from this
 * record alone. While any record is present, every writer of the world refuses to write: a write over a recorded
 * destination would make the interrupted save impossible to finish.
 *
 * Whoever can write the file can also write a matching checksum. So the checksum guards against damage only, and
 * every name and path in a record is proven on its own.
 */
import { randomUUID } from "node:crypto";
import { closeSync, fsync, openSync, writeFileSync } from "node:fs";
import { readdir, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as after } from "node:timers/promises";
import { promisify } from "node:util";

import { ABSENT, type ByteToken } from "../../common/persistence.ts";
import { codeOrMessage, isMapping, messageOf, shown } from "../../common/unknown-values.ts";
import type { RecoveryRecordCounts } from "../../common/world.ts";
import { isNothingThere } from "../base/file-presence.ts";
import { LARGEST_SMALL_FILE } from "../base/quick-work.ts";
import { entryByteHash } from "./byte-token.ts";
import { persistenceRouteOf, readLineageActivation } from "./lineage-fence.ts";
import { isStagedTempFor, stagedTempPathFor } from "./staged-temp-names.ts";
import { confinedFullPath } from "./world-file-access.ts";
import { removePatiently, renamePatiently } from "../base/patient-rename.ts";
import { readPlainText, requireReadableAt } from "../base/plain-files.ts";

export const RECOVERY_PREFIX = ".halvek-recovery-";
export const RECOVERY_SUFFIX = ".json";
export const RECORD_VERSION = 1;

const TRANSACTION_UID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export interface RecoveryMember {
  /** The destination, relative to the world root. */
  relativePath: string;
  /** What it held when the landing was planned; `absent` for a create. */
  expectedBefore: ByteToken;
  /** What it must hold when the landing is done; `absent` exactly for a removal. */
  intendedAfter: ByteToken;
  /** The staged file or, for a removal, the name its destination is moved aside to. */
  tempRelativePath: string;
  /** `opaque`: copied bytes, never decoded. Absent for a text file. */
  content?: "opaque" | "removal";
  /** Only on a removal: it is judged by the file's raw bytes. */
  hashing?: "raw";
}

export interface RecoveryIntent {
  recordVersion: number;
  transactionUid: string;
  worldSignature: string;
  createdAt: string;
  /** In the landing's plan order; never empty. */
  members: RecoveryMember[];
  /** Absent only in records written before the engine was recorded. */
  executor?: "ordinary" | "tracked";
  /** Present exactly when the executor is `tracked`. */
  changesetUid?: string;
}

export type RecoveryRecordReading = { ok: true; intent: RecoveryIntent } | { ok: false; reason: string };

/** `legacy` records were written by the ordinary engine, before it said so. */
export type RecoveryProvenance = "ordinary" | "tracked" | "legacy";

export type RecoveryListing = { state: "known"; paths: string[] } | { state: "unknown"; detail: string };

export type UnresolvedRecoveryState =
  | { state: "none" }
  | { state: "pending"; count: number }
  | { state: "unknown"; detail: string };

// ---- Names -------------------------------------------------------------------------------------------------

export function newTransactionUid(): string {
  return randomUUID();
}

export function isRecoveryTransactionUid(value: unknown): value is string {
  return typeof value === "string" && TRANSACTION_UID.test(value);
}

export function recoveryFileNameFor(transactionUid: string): string | null {
  return isRecoveryTransactionUid(transactionUid) ? RECOVERY_PREFIX + transactionUid + RECOVERY_SUFFIX : null;
}

/** Every write and removal of a record takes its path from here, so no unproven identifier can name a path. */
export function intentPathFor(root: string, transactionUid: string): string | null {
  const name = recoveryFileNameFor(transactionUid);
  if (name === null) return null;
  const path = join(resolve(root), name);
  return dirname(path) === resolve(root) ? path : null;
}

/** Ties a record to the folder it was written in: a copied or moved world must not act on it. */
export function worldSignatureFor(root: string): string {
  return entryByteHash(resolve(root));
}

export function recoveryProvenanceOf(intent: RecoveryIntent): RecoveryProvenance {
  return intent.executor ?? "legacy";
}

// ---- Flushing ----------------------------------------------------------------------------------------------

// Only a flush waits for the disk, so only a flush is sent through Node's few threads. Every other step would queue
// there behind the flushes of other files, and take several times as long as it does on the spot.
const flush = promisify(fsync);

/** Flushes a file's contents to the disk. */
export function syncFile(path: string): Promise<void> {
  return withOpenFile(path, "r+", flush);
}

/** Writes a file, and answers once its contents are on the disk. */
export async function writeFlushed(path: string, content: string | Uint8Array): Promise<void> {
  if (content.length > LARGEST_SMALL_FILE) {
    await writeFile(path, content);
    return syncFile(path);
  }
  return withOpenFile(path, "w", (file) => {
    writeFileSync(file, content);
    return flush(file);
  });
}

/** Flushes a folder's names. Some systems cannot: false then, and no save may fail for it. */
export function syncDirectory(path: string): Promise<boolean> {
  return withOpenFile(path, "r", flush).then(
    () => true,
    () => false,
  );
}

export async function withOpenFile<Result>(
  path: string,
  flags: string,
  work: (file: number) => Promise<Result>,
): Promise<Result> {
  const file = openSync(path, flags);
  try {
    return await work(file);
  } finally {
    closeSync(file);
  }
}

// ---- Writing and clearing ----------------------------------------------------------------------------------

/** Makes a record durable. Only a complete, flushed file ever receives a record's name. */
export async function writeRecoveryIntent(root: string, intent: RecoveryIntent): Promise<string> {
  const path = intentPathFor(root, intent.transactionUid);
  if (path === null) {
    throw new Error(
      "refusing to write a recovery record under an identifier this writer could not have produced",
    );
  }
  const text = JSON.stringify({ intent, checksum: checksumOf(intent) }, null, 2);
  requireReadableAt(path, text);
  const temporary = stagedTempPathFor(path);
  try {
    await writeFlushed(temporary, text);
    await renamePatiently(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await syncDirectory(resolve(root));
  return path;
}

export async function clearRecoveryIntent(root: string, transactionUid: string): Promise<void> {
  const path = intentPathFor(root, transactionUid);
  if (path === null) {
    throw new Error(
      "refusing to remove a recovery record named by an identifier this writer could not have produced",
    );
  }
  await removePatiently(path);
  // Without this flush a power cut could bring the record back after someone had changed the files it names.
  await syncDirectory(resolve(root));
}

/** Built in a fixed order, never from the order of an object's keys. */
function checksumOf(intent: RecoveryIntent): string {
  const canonical: unknown[] = [
    intent.recordVersion,
    intent.transactionUid,
    intent.worldSignature,
    intent.createdAt,
    intent.members.map((member) => {
      const row = [member.relativePath, member.expectedBefore, member.intendedAfter, member.tempRelativePath];
      if (member.content === "opaque") return [...row, "opaque"];
      return member.hashing === "raw" ? [...row, "raw"] : row;
    }),
  ];
  if (intent.executor !== undefined) canonical.push([intent.executor, intent.changesetUid ?? null]);
  return entryByteHash(JSON.stringify(canonical));
}

// ---- Reading -----------------------------------------------------------------------------------------------

/**
 * Reads a record whole or refuses it whole; it is never repaired or partly used. `evenIfMoved` also reads one that was
 * written before its world's folder was moved or copied, for a caller that does not act on it.
 */
export async function readRecoveryIntent(
  root: string,
  recordPath: string,
  { evenIfMoved = false } = {},
): Promise<RecoveryRecordReading> {
  let text: string;
  try {
    text = await readPlainText(recordPath);
  } catch (error) {
    return refused(`the recovery record could not be read (${messageOf(error)})`);
  }
  let record: unknown;
  try {
    record = JSON.parse(text);
  } catch {
    return refused("the recovery record is not readable JSON");
  }
  const reason = recordProblem(resolve(root), recordPath, record, evenIfMoved);
  return reason === null
    ? { ok: true, intent: (record as { intent: RecoveryIntent }).intent }
    : refused(reason);
}

function refused(reason: string): RecoveryRecordReading {
  return { ok: false, reason };
}

function recordProblem(
  root: string,
  recordPath: string,
  record: unknown,
  evenIfMoved: boolean,
): string | null {
  if (!isMapping(record)) return "the recovery record is not a record";
  const intent = record["intent"];
  if (!isMapping(intent)) return "the recovery record carries no intent";
  if (intent["recordVersion"] !== RECORD_VERSION) {
    return `the recovery record is version ${shown(intent["recordVersion"])}, which this version of Tavro cannot read`;
  }
  const uid = intent["transactionUid"];
  if (!isRecoveryTransactionUid(uid)) {
    return "the recovery record has no transaction identity this writer could have produced";
  }
  if (basename(recordPath) !== recoveryFileNameFor(uid)) {
    return "the recovery record is not stored under the name its own transaction identity gives it";
  }
  if (resolve(dirname(recordPath)) !== root) return "the recovery record is not in this world root";

  const members = intent["members"];
  if (!Array.isArray(members) || members.length === 0) return "the recovery record lists no entries";
  for (const member of members as unknown[]) {
    const problem = memberProblem(member);
    if (problem !== null) return problem;
  }

  const executor = intent["executor"];
  const changesetUid = intent["changesetUid"];
  if (executor !== undefined && executor !== "ordinary" && executor !== "tracked") {
    return "the recovery record was written by an engine this version of Tavro does not know";
  }
  const namesChangeSet = typeof changesetUid === "string" && changesetUid !== "";
  if (executor === "tracked" ? !namesChangeSet : changesetUid !== undefined) {
    return "the recovery record's engine and its change set disagree";
  }

  // Every field the checksum covers has its type by now.
  const proven = intent as unknown as RecoveryIntent;
  if (record["checksum"] !== checksumOf(proven)) {
    return "the recovery record does not match its own checksum, so it is damaged or was altered";
  }
  if (!evenIfMoved && proven.worldSignature !== worldSignatureFor(root)) {
    return "the recovery record belongs to a different world";
  }
  return pathProblem(root, proven.members);
}

function memberProblem(member: unknown): string | null {
  if (!isMapping(member)) return "the recovery record has a malformed entry";
  const { relativePath, tempRelativePath, expectedBefore, intendedAfter, content, hashing } = member;
  if (typeof relativePath !== "string" || typeof tempRelativePath !== "string") {
    return "the recovery record has an entry with no file";
  }
  if (typeof intendedAfter !== "string" || intendedAfter === "") {
    return "the recovery record has an entry with no intended result";
  }
  const isRemoval = content === "removal";
  if (isRemoval !== (intendedAfter === ABSENT)) {
    return "the recovery record has an entry whose removal and intended result disagree";
  }
  if (isRemoval && expectedBefore === ABSENT)
    return "the recovery record removes a file that was never there";
  if (typeof expectedBefore !== "string" || expectedBefore === "") {
    return "the recovery record has an entry with no expected previous state";
  }
  if (hashing !== undefined && !(hashing === "raw" && isRemoval)) {
    return "the recovery record has an entry whose byte check this version of Tavro does not know";
  }
  if (content !== undefined && content !== "opaque" && !isRemoval) {
    return "the recovery record has an entry of a content class this version of Tavro does not know";
  }
  return null;
}

/**
 * Staying inside the world is not enough: a record could still name some other file of the world as the prepared
 * bytes of an entry, and recovery would move that file away.
 */
function pathProblem(root: string, members: RecoveryMember[]): string | null {
  const destinations = new Set<string>();
  const stagedFiles = new Set<string>();
  for (const member of members) {
    const destination = confinedFullPath(root, member.relativePath);
    const staged = confinedFullPath(root, member.tempRelativePath);
    if (destination === null || staged === null) return "the recovery record names a file outside this world";
    if (destinations.has(destination)) return "the recovery record names the same entry twice";
    if (stagedFiles.has(staged)) return "the recovery record uses the same prepared file for two entries";
    if (!isStagedTempFor(destination, staged)) {
      return "the recovery record points at a file that was never prepared for that entry";
    }
    destinations.add(destination);
    stagedFiles.add(staged);
  }
  for (const staged of stagedFiles) {
    if (destinations.has(staged)) {
      return "the recovery record uses one entry's file as another entry's prepared bytes";
    }
  }
  return null;
}

// ---- Listing and pending questions -------------------------------------------------------------------------

/** Names are not judged here: a file named like a record counts as pending and is refused when it is read. */
export async function listRecoveryIntents(root: string): Promise<RecoveryListing> {
  const base = resolve(root);
  try {
    const names = await readdir(base);
    const records = names.filter(
      (name) => name.startsWith(RECOVERY_PREFIX) && name.endsWith(RECOVERY_SUFFIX),
    );
    return { state: "known", paths: records.sort().map((name) => join(base, name)) };
  } catch (error) {
    if (isNothingThere(error)) return { state: "known", paths: [] };
    return { state: "unknown", detail: codeOrMessage(error) };
  }
}

export async function listRecoveryIntentPaths(root: string): Promise<string[]> {
  const listing = await listRecoveryIntents(root);
  if (listing.state === "known") return listing.paths;
  throw new Error(`the recovery records in this world could not be listed (${listing.detail})`);
}

/** How often each record was found standing. */
const looks = new Map<string, number>();
const [LOOKS, LOOK_AGAIN_MS] = [30, 25];

/**
 * What every writer asks inside the world's transaction before it prepares anything; only `none` lets it write. Another
 * Tavro, in a shared folder or with a data folder of its own, may be in the middle of a save: its record goes soon.
 */
export async function unresolvedRecoveryState(root: string): Promise<UnresolvedRecoveryState> {
  for (;;) {
    const listing = await listRecoveryIntents(root);
    if (listing.state === "unknown") return listing;
    if (listing.paths.length === 0) return { state: "none" };
    const fresh = listing.paths.filter((path) => (looks.get(path) ?? 0) < LOOKS);
    // With a history, whoever holds the world's transaction knows that nobody else is writing.
    const isLeftOver = fresh.length === 0 || (await readLineageActivation(root)).state !== "not-activated";
    if (isLeftOver) return { state: "pending", count: listing.paths.length };
    for (const path of fresh) looks.set(path, (looks.get(path) ?? 0) + 1);
    await after(LOOK_AGAIN_MS);
  }
}

/** The sentence that refuses a save; null when nothing is left to finish. */
export async function unfinishedLandingProblem(
  root: string,
  what: "files" | "entries" = "files",
): Promise<string | null> {
  const recovery = await unresolvedRecoveryState(root);
  switch (recovery.state) {
    case "none":
      return null;
    case "pending":
      return `a previous save was interrupted before it finished, and Tavro has not been able to complete it yet. It will not write over those ${what} until that is resolved. Open this world again, and Tavro finishes that save first.`;
    case "unknown":
      return `Tavro could not check whether a previous save was left unfinished (${recovery.detail}), so it will not write until it can.`;
  }
}

/**
 * Why no file may be changed past the landing now, as by a repair; null when one may. Such a change could be taken for that
 * of another program by whoever finishes an interrupted save. The caller holds the world's lock.
 */
export async function repairProblemLocked(root: string): Promise<string | null> {
  const route = persistenceRouteOf(await readLineageActivation(root));
  return route.route === "refused" ? route.message : unfinishedLandingProblem(root);
}

export async function classifyPendingRecovery(
  root: string,
): Promise<{ state: "known"; counts: RecoveryRecordCounts } | { state: "unknown"; detail: string }> {
  const listing = await listRecoveryIntents(root);
  if (listing.state === "unknown") return listing;
  const counts: RecoveryRecordCounts = { ordinary: 0, legacy: 0, tracked: 0, unreadable: 0 };
  for (const path of listing.paths) {
    const reading = await readRecoveryIntent(root, path);
    counts[reading.ok ? recoveryProvenanceOf(reading.intent) : "unreadable"] += 1;
  }
  return { state: "known", counts };
}
