/*
 * The one road by which world content reaches the disk: all files of a save, or none.
 *
 * What the disk holds if the process dies or the power fails after each step:
 *
 *   1. Every new file is written and flushed under a temporary name     The old files, and inert temporary ones
 *      beside its destination.                                          that no scan of the world takes for an entry.
 *   2. A recovery record names every file with its bytes before and     The old files, and all that is needed to
 *      after, and is flushed together with its name.                    finish. From here on the save will be finished.
 *   3. New files are published; each fails if its path is taken.        Old and new files side by side, with the
 *   4. Existing files are replaced.                                     record: the next opening of the world finishes
 *   5. Files to remove are moved aside, checked, and deleted.           exactly this save before anything is shown.
 *   6. The folders' new names are flushed.
 *   7. Every destination is read back and compared.                     The new files, and the record.
 *   8. The record is removed, and its removal flushed.                  The new files.
 *
 * Between 2 and 3 every file to replace is compared once more, since flushing takes time in which another program may
 * have written it. The save is then refused whole. For a write that comes later still, the old file keeps a second name
 * from step 4 to the end of step 7: if it turns out changed, it is kept beside the new one. A rival that had opened it before
 * can write into it for some seconds more (`lookAgainLater`). Its own rename cannot be caught so. What is written after step 4
 * shows in step 7, and then the saved text is kept beside it.
 *
 * Creates come first because only they can lose a race to another program, and then no existing file has been
 * touched and the save can still be refused whole. The same goes for a file that another program holds open, as long as no
 * other was replaced before it. Removals come last, and only after what was published before them
 * is flushed: a move to the Bin lands the kept copy before the live file leaves.
 *
 * Flushes: one for each new file, two for the record, one for each folder that changed (once more before removals),
 * one for the record's removal. A file system writes the names of one folder in the order they were changed, so a
 * folder needs no flush of its own for each file.
 *
 * Steps that only look at a file or change names are made synchronously, with a pause for the core's other work every few milliseconds.
 *
 * The caller holds the world's transaction and has settled what may be written; nothing here judges that.
 */
import {
  accessSync,
  type BigIntStats,
  constants,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  statSync,
} from "node:fs";
import { chmod, copyFile, open, readFile, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";

import { ABSENT, AT_NEXT_OPENING, type ByteToken } from "../../common/persistence.ts";
import { diskProblemOf } from "../base/disk-problem.ts";
import { isNothingThere, isSomethingAt } from "../base/file-presence.ts";
import { noteWritten } from "../base/held-files.ts";
import { entryByteHash } from "./byte-token.ts";
import { hashFileContent, sha256OfBytes } from "./file-content-hash.ts";
import { tellLandingObserver } from "./landing-observer.ts";
import type { LandingOutcome, LandingProvenance, PreparedWrite, StagedWrite } from "./persistence-types.ts";
import {
  clearRecoveryIntent,
  newTransactionUid,
  RECORD_VERSION,
  type RecoveryIntent,
  type RecoveryMember,
  syncDirectory,
  syncFile,
  worldSignatureFor,
  writeFlushed,
  writeRecoveryIntent,
} from "./recovery-records.ts";
import { tellSaveNotice } from "../base/save-notices.ts";
import { formerFilePathFor, rivalVersionPathFor, stagedTempPathFor } from "./staged-temp-names.ts";
import { readEntryFile, requireWorldFolder, resolveInsideRoot } from "./world-file-access.ts";
import { isHeld, patiently, removePatiently, renamePatiently } from "../base/patient-rename.ts";
import { requireReadableAt } from "../base/plain-files.ts";
import { giveWay, LARGEST_SMALL_FILE, readIfSmall } from "../base/quick-work.ts";
import { inPortions } from "../base/in-portions.ts";

/** A new file's path was taken. The file system gives the same code when a link meets an existing path. */
export const CREATE_CLAIMED_CODE = "EEXIST";
/** The file to remove is no longer the one the removal was planned for. */
export const REMOVAL_STALE_CODE = "EHALVEKSTALE";

/** Enough to let the disk flush several files at once, few enough for any limit on open files. */
const STAGED_AT_ONCE = 16;

export interface WriteToStage {
  relativePath: string;
  bytes: string;
  exclusiveCreate?: boolean;
  /** Copies these bytes or this file instead of writing `bytes`. */
  copyFrom?: ({ bytes: Uint8Array } | { sourcePath: string }) & { expectedHash: ByteToken };
}

export type StagingResult =
  | { ok: true; staged: StagedWrite[] }
  | { ok: false; outcome: Extract<LandingOutcome, { outcome: "stage-failed" }> };

export type PublishResult =
  | { ok: true; replaced: string[] }
  | {
      ok: false;
      /** What is left published, in publish order. */
      replaced: string[];
      pending: StagedWrite[];
      failed: StagedWrite;
      error: NodeJS.ErrnoException;
    };

/** The whole landing, for a world without revision history. */
export async function commitPreparedWrites(root: string, prepared: PreparedWrite[]): Promise<LandingOutcome> {
  const staging = await stagePreparedWrites(root, prepared);
  if (!staging.ok) return staging.outcome;
  return publishStagedWrites(root, prepared, staging.staged, { executor: "ordinary" });
}

// ---- Step 1 ------------------------------------------------------------------------------------------------

/** Touches nothing that exists. The caller goes on with `publishStagedWrites` or `discardStaged`. */
export async function stagePreparedWrites(root: string, prepared: PreparedWrite[]): Promise<StagingResult> {
  const problem = prepared.map(removalProblem).find((found) => found !== null);
  if (problem) return stageFailed(problem);

  let written: StagedWrite[];
  try {
    for (const { remove, relativePath } of prepared) {
      if (remove) resolveInsideRoot(root, relativePath, { lastName: "not-followed" });
    }
    written = await stageWrites(root, prepared.filter((write) => !write.remove).map(toStage));
  } catch (error) {
    return stageFailed(diskProblemOf(error));
  }
  const inOrder = written.values();
  const staged = prepared.map((write): StagedWrite => {
    if (write.remove) return nameRemoval(root, write);
    const file = inOrder.next().value!;
    return file.exclusiveCreate ? file : { ...file, replaceExpected: write.currentByteHash };
  });
  return { ok: true, staged };
}

/** Stages each file flushed beside its destination. Throws after removing what it made. */
export async function stageWrites(root: string, items: WriteToStage[]): Promise<StagedWrite[]> {
  // Named before the first byte is written, so that a write that fails half-way is cleaned up too.
  const staged = items.map(({ relativePath, exclusiveCreate, copyFrom }): StagedWrite => {
    const full = join(resolve(root), relativePath);
    return {
      relativePath,
      full,
      temp: stagedTempPathFor(full),
      exclusiveCreate: exclusiveCreate ?? false,
      opaque: copyFrom !== undefined,
      removal: false,
    };
  });
  try {
    for (const { relativePath, bytes } of items) requireReadableAt(relativePath, bytes);
    await requireWorldFolder(root);
    for (let first = 0; first < items.length; first += STAGED_AT_ONCE) {
      const group = items.slice(first, first + STAGED_AT_ONCE);
      const results = await Promise.allSettled(
        group.map((item, index) => stageOne(root, item, staged[first + index]!)),
      );
      const failure = results.find((result) => result.status === "rejected");
      if (failure) throw failure.reason;
    }
    return staged;
  } catch (error) {
    await discardStaged(staged);
    throw error;
  }
}

async function stageOne(root: string, item: WriteToStage, staged: StagedWrite): Promise<void> {
  const { full, temp, relativePath, exclusiveCreate } = staged;
  mkdirSync(dirname(resolveInsideRoot(root, relativePath)), { recursive: true });
  if (exclusiveCreate) refuseTooLongName(full, relativePath);
  const mode = exclusiveCreate ? null : modeToKeep(full, relativePath);
  await writeStaged(item, temp);
  // Another program may have put a link in the place of the folder meanwhile, and the file would lie behind it.
  resolveInsideRoot(root, relativePath);
  // Not every disk has access rights to set.
  if (mode !== null && mode !== modeOf(temp)) await chmod(temp, mode).catch(() => {});
}

/** In letters. Many disks take fewer, none takes more. */
const LONGEST_NAME = 255;

/** The staged file's own name is shortened, so nothing else would notice before the file is published. */
function refuseTooLongName(full: string, relativePath: string): void {
  // Of such a name Windows only says that nothing is there.
  let isTooLong = basename(full).length > LONGEST_NAME;
  try {
    lstatSync(full, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENAMETOOLONG") throw error;
    isTooLong = true;
  }
  if (isTooLong) throw new Error(`${relativePath}: this name is too long for a file`);
}

/**
 * The access rights that the new content takes over from the file it replaces; null when there is none. A locked file
 * refuses the save here, where nothing has happened yet: only the rename would notice it otherwise, and an
 * interrupted save blocks the whole world.
 */
function modeToKeep(full: string, relativePath: string): number | null {
  try {
    accessSync(full, constants.W_OK);
    return modeOf(full);
  } catch (error) {
    if (isNothingThere(error)) return null;
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(`${relativePath} is locked or may only be read (${code})`, { cause: error });
  }
}

function modeOf(path: string): number {
  return statSync(path).mode & 0o777;
}

async function writeStaged({ relativePath, bytes, copyFrom }: WriteToStage, temp: string): Promise<void> {
  if (!copyFrom) {
    await writeFlushed(temp, bytes);
    return noteWritten(temp, { content: bytes });
  }

  if ("bytes" in copyFrom) {
    await writeFlushed(temp, copyFrom.bytes);
  } else {
    await copyFile(copyFrom.sourcePath, temp);
    // A copy keeps its source's mode, and a read-only file cannot be opened to flush it.
    const { mode } = await stat(temp);
    if (!(mode & constants.S_IWUSR)) await chmod(temp, (mode & 0o7777) | constants.S_IWUSR);
    await syncFile(temp);
  }
  const copy = await hashFileContent(temp);
  if (copy.state !== "present" || copy.hash !== copyFrom.expectedHash) {
    throw new Error(
      `${relativePath}: the source file changed after it was checked, so the bytes staged are not the bytes this change was planned from`,
    );
  }
  // An entry that goes to the Bin is copied too, and is read as a text there.
  const isSmall = "bytes" in copyFrom && copyFrom.bytes.length <= LARGEST_SMALL_FILE;
  noteWritten(temp, { copy, ...(isSmall && { content: copyFrom.bytes }) });
}

/** Tidies up. Its failures never mask the failure that led here. */
export async function discardStaged(staged: StagedWrite[]): Promise<void> {
  for (const { temp } of staged) await removePatiently(temp).catch(() => {});
}

function removalProblem(write: PreparedWrite): string | null {
  if (write.remove && (write.proposedByteHash !== ABSENT || write.currentByteHash === ABSENT)) {
    return `${write.relativePath}: a removal removes exact existing bytes and leaves nothing`;
  }
  if (write.rawBytes && !write.remove) {
    return `${write.relativePath}: only a removal is checked by raw bytes this way`;
  }
  return null;
}

function toStage(write: PreparedWrite): WriteToStage {
  const { relativePath, proposedBytes, proposedByteHash, opaqueSource } = write;
  const item: WriteToStage = {
    relativePath,
    bytes: proposedBytes,
    exclusiveCreate: write.currentByteHash === ABSENT,
  };
  if (opaqueSource === undefined) return item;
  const source = typeof opaqueSource === "string" ? { sourcePath: opaqueSource } : { bytes: opaqueSource };
  return { ...item, copyFrom: { ...source, expectedHash: proposedByteHash } };
}

/** A removal stages nothing, but the record must name where its file goes before anything moves. */
function nameRemoval(root: string, write: PreparedWrite): StagedWrite {
  const full = join(resolve(root), write.relativePath);
  return {
    relativePath: write.relativePath,
    full,
    temp: stagedTempPathFor(full),
    exclusiveCreate: false,
    opaque: write.opaqueSource !== undefined,
    removal: true,
    removeExpected: write.currentByteHash,
    removeRaw: write.rawBytes ?? false,
  };
}

function stageFailed(message: string): StagingResult {
  return { ok: false, outcome: { outcome: "stage-failed", message } };
}

// ---- Steps 2 to 8 ------------------------------------------------------------------------------------------

/** `prepared` and `staged` are the same files in the same order. */
export async function publishStagedWrites(
  root: string,
  prepared: PreparedWrite[],
  staged: StagedWrite[],
  provenance: LandingProvenance,
): Promise<LandingOutcome> {
  if (prepared.length === 0) return { outcome: "landed", touchedPaths: [], cleanupFailure: null };

  const intent = recoveryIntentFor(root, prepared, staged, provenance);
  try {
    await writeRecoveryIntent(root, intent);
  } catch (error) {
    await discardStaged(staged);
    return { outcome: "record-failed", message: diskProblemOf(error) };
  }

  /** Nothing landed, so the record would only block the world. While it stands, the save may still be finished. */
  const withdrawn = async (refusal: LandingOutcome & { message: string }): Promise<LandingOutcome> => {
    try {
      await clearRecoveryIntent(root, intent.transactionUid);
    } catch (error) {
      return {
        outcome: "interrupted",
        touchedPaths: [],
        message: `${refusal.message}. ${diskProblemOf(error)}`,
      };
    }
    await discardStaged(staged);
    return refusal;
  };
  const changed = await changedSincePlanned(root, prepared);
  if (changed !== null) {
    const message = `${changed} changed on disk while this change was being prepared`;
    return withdrawn({ outcome: "target-changed", relativePath: changed, message });
  }

  const formerFiles: FormerFile[] = [];
  const published = await publishAndTell(staged, formerFiles);
  if (!published.ok) {
    await settleFormerFiles(formerFiles);
    const { replaced, failed, error } = published;
    if (replaced.length > 0 || !isRefusal(failed, error)) {
      return { outcome: "interrupted", touchedPaths: replaced, message: diskProblemOf(error) };
    }
    const { relativePath } = failed;
    const message = diskProblemOf(error);
    if (isHeld(error)) return withdrawn({ outcome: "stage-failed", message: `${relativePath}: ${message}` });
    return withdrawn({
      outcome: failed.removal ? "target-changed" : "create-claimed",
      relativePath,
      message,
    });
  }

  const touchedPaths = published.replaced;
  const overwritten: PreparedWrite[] = [];
  for (const write of prepared) {
    if (!(await patiently(() => hasLanded(root, write)))) overwritten.push(write);
  }
  await settleFormerFiles(formerFiles);
  if (overwritten[0]) {
    const { relativePath } = overwritten[0];
    const said = [`${relativePath}: the bytes on disk after writing are not the bytes that were written.`];
    for (const write of overwritten) said.push(...(await keepOwnVersion(root, write)));
    said.push(`Tavro asks how to go on ${AT_NEXT_OPENING}.`);
    return { outcome: "landed-bytes-differ", touchedPaths, relativePath, message: said.join(" ") };
  }
  try {
    await clearRecoveryIntent(root, intent.transactionUid);
    return { outcome: "landed", touchedPaths, cleanupFailure: null };
  } catch (error) {
    const cleanupFailure = diskProblemOf(error);
    tellSaveNotice(
      `Your change is saved, but Tavro could not remove its own note about it (${cleanupFailure}). Open this world again before you go on: until then it takes no further changes.`,
    );
    return { outcome: "landed", touchedPaths, cleanupFailure };
  }
}

function recoveryIntentFor(
  root: string,
  prepared: PreparedWrite[],
  staged: StagedWrite[],
  provenance: LandingProvenance,
): RecoveryIntent {
  const members = prepared.map((write, index): RecoveryMember => {
    const { temp, opaque, removal } = staged[index]!;
    return {
      relativePath: write.relativePath,
      expectedBefore: write.currentByteHash,
      intendedAfter: write.proposedByteHash,
      tempRelativePath: relative(resolve(root), temp).split(sep).join("/"),
      ...(removal ? { content: "removal" } : opaque ? { content: "opaque" } : {}),
      ...(write.rawBytes ? { hashing: "raw" } : {}),
    };
  });
  return {
    recordVersion: RECORD_VERSION,
    transactionUid: newTransactionUid(),
    worldSignature: worldSignatureFor(root),
    createdAt: new Date().toISOString(),
    members,
    ...provenance,
  };
}

/**
 * The file to replace that another program has written since the plan compared it, if there is one. Flushing the new
 * files takes long enough for that, and unlike a create or a removal the coming rename cannot notice it.
 */
async function changedSincePlanned(root: string, prepared: PreparedWrite[]): Promise<string | null> {
  for (const write of prepared) {
    if (write.remove || write.currentByteHash === ABSENT) continue;
    const token = await patiently(() => tokenOnDisk(root, write)).catch(() => null);
    if (token !== write.currentByteHash) return write.relativePath;
  }
  return null;
}

async function hasLanded(root: string, write: PreparedWrite): Promise<boolean> {
  if (!write.remove) return (await tokenOnDisk(root, write)) === write.proposedByteHash;
  return (await hashFileContent(join(resolve(root), write.relativePath))).state === "absent";
}

/**
 * Another program wrote over a text that had just landed, and took the only copy on the disk. Answers the sentence that
 * tells where there is one again, if there is. A copied file still has its source.
 */
async function keepOwnVersion(root: string, write: PreparedWrite): Promise<string[]> {
  if (write.remove || write.opaqueSource !== undefined) return [];
  try {
    const kept = await writeBeside(root, write.relativePath, write.proposedBytes);
    return [`Your version of ${write.relativePath} is kept beside it as ${kept}.`];
  } catch {
    return [];
  }
}

/** Answers the new file's name. */
async function writeBeside(
  root: string,
  relativePath: string,
  content: string | Uint8Array,
): Promise<string> {
  // Its folder may be a link out of the world by now.
  const kept = rivalVersionPathFor(resolveInsideRoot(root, relativePath), new Date());
  await writeFile(kept, content, { flag: "wx", flush: true });
  return basename(kept);
}

/** Null when nothing can be read there. */
async function tokenOnDisk(
  root: string,
  { relativePath, opaqueSource }: PreparedWrite,
): Promise<ByteToken | null> {
  if (opaqueSource !== undefined) {
    const content = await hashFileContent(join(resolve(root), relativePath));
    return content.state === "present" ? content.hash : null;
  }
  const text = await readEntryFile(root, relativePath);
  return text === null ? null : entryByteHash(text);
}

// ---- Steps 3 to 6 ------------------------------------------------------------------------------------------

/** The publishing alone, without a record and without the proof. */
export async function finaliseStagedWrites(staged: StagedWrite[]): Promise<PublishResult> {
  const formerFiles: FormerFile[] = [];
  const result = await publishAndTell(staged, formerFiles);
  await settleFormerFiles(formerFiles);
  return result;
}

/** Adds the files that were replaced to `formerFiles`, which the caller settles as late as it can. */
async function publishAndTell(staged: StagedWrite[], formerFiles: FormerFile[]): Promise<PublishResult> {
  const result = await publishInOrder(staged, formerFiles);
  const first = staged[0];
  if (first) {
    const end = result.ok ? "landed" : result.replaced.length === 0 ? "refused" : "interrupted";
    const paths = staged.map(({ relativePath }) => relativePath);
    await tellLandingObserver(rootOf(first), paths, end);
  }
  return result;
}

async function publishInOrder(staged: StagedWrite[], formerFiles: FormerFile[]): Promise<PublishResult> {
  const order = [
    ...staged.filter((write) => write.exclusiveCreate),
    ...staged.filter((write) => !write.exclusiveCreate && !write.removal),
    ...staged.filter((write) => write.removal),
  ];
  const published: StagedWrite[] = [];
  const ownCreates: OwnCreate[] = [];
  const unflushed = new Set<string>();

  for (const [index, write] of order.entries()) {
    await giveWay();
    try {
      if (write.removal) {
        if (!order[index - 1]?.removal) await flushFolders(unflushed);
        await removeChecked(write);
      } else if (write.exclusiveCreate) {
        const identity = fileIdentity(write.temp);
        await publishExclusively(write.temp, write.full);
        ownCreates.push({ write, identity });
      } else {
        const former = await replaceWatchfully(write);
        if (former) formerFiles.push(former);
      }
    } catch (thrown) {
      const error = thrown as NodeJS.ErrnoException;
      const onlyCreates = ownCreates.length === published.length;
      if (isRefusal(write, error) && onlyCreates && (await withdraw(ownCreates))) {
        return { ok: false, replaced: [], pending: staged, failed: write, error };
      }
      await flushFolders(unflushed);
      return { ok: false, replaced: pathsOf(published), pending: order.slice(index), failed: write, error };
    }
    published.push(write);
    unflushed.add(dirname(write.full));
  }
  await flushFolders(unflushed);
  return { ok: true, replaced: pathsOf(published) };
}

/** A replaced file under its second name. */
interface FormerFile {
  path: string;
  write: StagedWrite;
}

/** Null when the old file is gone, for it could have no second name. */
async function replaceWatchfully(write: StagedWrite): Promise<FormerFile | null> {
  const { full, temp, replaceExpected } = write;
  const path = formerFilePathFor(temp);
  const isWatched = replaceExpected !== undefined && giveSecondName(full, path);
  try {
    await renamePatiently(temp, full);
  } catch (error) {
    if (isWatched) await removePatiently(path).catch(() => {});
    throw error;
  }
  return isWatched ? { path, write } : null;
}

/**
 * Keeps what another program wrote into the old files, which it may have had open. Flushing is what takes time in a save, so
 * the look comes after it.
 */
async function settleFormerFiles(formerFiles: readonly FormerFile[]): Promise<void> {
  for (const { path, write } of formerFiles) {
    const seen = lastWriteOf(path);
    const isAsPlanned = (await hashMovedAside(path, { raw: write.opaque })) === write.replaceExpected;
    // Nothing may come between this look and the removal of a file that is not looked at again. What may be left of it is inert.
    if (isAsPlanned && lastWriteOf(path) === seen) {
      await lookAgainLater(path, write, seen);
      await removePatiently(path).catch(() => {});
    } else await keepRivalVersion(path, write.full, write.relativePath);
  }
}

function lastWriteOf(path: string): string | null {
  try {
    return lastWriteIn(lstatSync(path, { bigint: true }));
  } catch {
    return null;
  }
}

const lastWriteIn = ({ mtimeNs, size }: BigIntStats): string => `${mtimeNs}:${size}`;

const LATE_WRITES_MS = 3000;
/** Who wrote a moment ago may be writing still, and slowly. An open file keeps its drive from being ejected, so only then. */
const SLOW_WRITES_MS = 30_000;
/** A change of thousands of entries would otherwise hold as many files open. */
const MOST_HELD_OPEN = 64;
let heldOpen = 0;

/**
 * Where an open file can be replaced, a program that had opened the old one may write into it only now, and the text would go
 * with the file. Held open, the file can still be read once its last name is gone, and a crash leaves nothing behind. Windows
 * replaces no open file, and one held open there would be in everybody's way.
 */
async function lookAgainLater(path: string, write: StagedWrite, seen: string | null): Promise<void> {
  if (process.platform === "win32" || heldOpen >= MOST_HELD_OPEN) return;
  const file = await open(path, "r").catch(() => null);
  if (!file) return;
  heldOpen++;
  const { mtimeMs } = await file.stat().catch(() => ({ mtimeMs: 0 }));
  const patienceMs = Date.now() - mtimeMs < SLOW_WRITES_MS ? SLOW_WRITES_MS : LATE_WRITES_MS;
  const look = async () => {
    if (lastWriteIn(await file.stat({ bigint: true })) === seen) return;
    const bytes = await file.readFile();
    if (sha256OfBytes(bytes) === write.replaceExpected) return;
    tellOfRival(write.relativePath, await writeBeside(rootOf(write), write.relativePath, bytes));
  };
  const close = () => {
    heldOpen--;
    return file.close();
  };
  setTimeout(() => {
    look()
      .finally(close)
      .catch((error: unknown) =>
        console.warn(`[devadidov] what another program wrote into ${write.relativePath} is lost:`, error),
      );
  }, patienceMs).unref();
}

/** Without one the file is replaced all the same. */
function giveSecondName(file: string, name: string): boolean {
  try {
    return hardLink(file, name);
  } catch {
    return false;
  }
}

/** Keeps what another program wrote into a file that was then replaced, and tells the person where. */
export async function keepRivalVersion(
  former: string,
  destination: string,
  relativePath: string,
): Promise<void> {
  const wanted = rivalVersionPathFor(destination, new Date());
  const kept = await publishExclusively(former, wanted).then(
    () => wanted,
    () => former,
  );
  tellOfRival(relativePath, basename(kept));
}

function tellOfRival(relativePath: string, kept: string): void {
  tellSaveNotice(
    `Another program changed ${relativePath} just as it was being saved. Your version is in place; the other one is kept beside it as ${kept}.`,
  );
}

interface OwnCreate {
  write: StagedWrite;
  /** Which file this landing published, or null when that could not be read. */
  identity: string | null;
}

/**
 * Takes back this landing's new files; none, unless every one of them provably still is the file it published. They become
 * staged files again: where a crash or another program stops this halfway, the landing can still be finished.
 */
async function withdraw(ownCreates: OwnCreate[]): Promise<boolean> {
  for (const { write, identity } of ownCreates) {
    if (identity === null || fileIdentity(write.full) !== identity) return false;
  }
  const changed = new Set<string>();
  try {
    for (const { write } of ownCreates) {
      // Between two names of one file a rename does nothing.
      await removePatiently(write.temp);
      await renamePatiently(write.full, write.temp);
      changed.add(dirname(write.full));
    }
  } catch {
    return false;
  }
  await flushFolders(changed);
  return true;
}

function isRefusal(write: StagedWrite, error: NodeJS.ErrnoException): boolean {
  // The person can save again in a moment. An interrupted save would close the whole world to them.
  if (isHeld(error)) return isUntouched(write);
  if (write.removal) return error.code === REMOVAL_STALE_CODE;
  return write.exclusiveCreate && error.code === CREATE_CLAIMED_CODE;
}

function isUntouched({ removal, full, temp }: StagedWrite): boolean {
  return removal ? existsSync(full) && !existsSync(temp) : existsSync(temp);
}

/** Moves the file aside first: from then on no other program can write the very path that is being removed. */
async function removeChecked(write: StagedWrite): Promise<void> {
  const { full, temp, relativePath, removeExpected, removeRaw } = write;
  try {
    await renamePatiently(full, temp);
  } catch (error) {
    if (isNothingThere(error)) return;
    throw error;
  }
  if ((await hashMovedAside(temp, { raw: removeRaw ?? false })) === removeExpected) {
    await removePatiently(temp);
    return;
  }
  await putBack(temp, full, relativePath);
  throw withCode(
    REMOVAL_STALE_CODE,
    `${relativePath} changed after this change was planned; it was put back and nothing was removed`,
  );
}

/** Throws an error without a code of a refusal when the path was taken, so that nobody tidies the moved file away. */
async function putBack(movedAside: string, destination: string, relativePath: string): Promise<void> {
  try {
    await publishExclusively(movedAside, destination);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== CREATE_CLAIMED_CODE) throw error;
    throw new Error(
      `${relativePath} changed after this change was planned, and something else has taken its place since; the changed file is kept beside it as ${basename(movedAside)}`,
      { cause: error },
    );
  }
}

async function hashMovedAside(path: string, { raw }: { raw: boolean }): Promise<ByteToken | null> {
  try {
    if (raw) {
      if (!lstatSync(path).isFile()) return null;
      const content = await hashFileContent(path);
      return content.state === "present" ? content.hash : null;
    }
    const bytes = await patiently(async () => (await readIfSmall(path)) ?? readFile(path));
    return entryByteHash(bytes.toString("utf8"));
  } catch {
    // What cannot be read is not proven to be the planned file, so it is put back.
    return null;
  }
}

/** What a disk without hard links answers. On Windows a volume in FAT or exFAT says EISDIR. */
export const WITHOUT_HARD_LINKS: ReadonlySet<string> = new Set([
  "EPERM",
  "ENOTSUP",
  "ENOSYS",
  "EXDEV",
  "EOPNOTSUPP",
  "EISDIR",
]);

/**
 * Gives a file its final name, or fails with `CREATE_CLAIMED_CODE` when anything stands there: a hard link cannot
 * replace what it meets. The two names of the file in between are harmless.
 */
export async function publishExclusively(from: string, to: string): Promise<void> {
  if (hardLink(from, to)) {
    // It has its final name, whatever becomes of the other one.
    await removePatiently(from).catch(() => {});
    return;
  }
  if (await isSomethingAt(to)) {
    throw withCode(
      CREATE_CLAIMED_CODE,
      `${to} was created by something else just before this save published it`,
    );
  }
  await renamePatiently(from, to);
}

/** False when this file, or its file system, cannot have a second name. */
function hardLink(from: string, to: string): boolean {
  // Some systems link to what a symbolic link points at instead of to the link itself.
  if (!lstatSync(from).isFile()) return false;
  try {
    linkSync(from, to);
    return true;
  } catch (error) {
    if (WITHOUT_HARD_LINKS.has((error as NodeJS.ErrnoException).code ?? "")) return false;
    throw error;
  }
}

/** Device and inode, in full precision: a file that replaced another never has the same. */
function fileIdentity(path: string): string | null {
  try {
    const { dev, ino } = lstatSync(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return null;
  }
}

async function flushFolders(folders: Set<string>): Promise<void> {
  await inPortions([...folders], syncDirectory);
  folders.clear();
}

function rootOf({ full, relativePath }: StagedWrite): string {
  const up = relativePath.split("/").filter((segment) => segment !== "");
  return join(full, ...up.map(() => ".."));
}

function pathsOf(writes: StagedWrite[]): string[] {
  return writes.map(({ relativePath }) => relativePath);
}

function withCode(code: string, message: string): NodeJS.ErrnoException {
  return Object.assign(new Error(message), { code });
}
