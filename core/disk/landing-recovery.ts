/*
 * Finishes a landing that a crash, a power cut or a failed rename cut short, from its recovery record and what the
 * disk holds now, or leaves it whole for a person to look at.
 *
 *   1. Every member is judged from the disk. Unless each is in place or ready, nothing is written at all: some
 *      members without the others would be a state no save asked for.
 *   2. What is ready is published in the landing's own order: new files, replacements, removals. An object on its
 *      way to or from the Bin is thus on the disk under one of its names at every moment.
 *   3. Every destination is read back and compared.
 *   4. The staged files that are left are removed, by the names in the record, and the folders are flushed.
 *   5. The record is removed.
 *
 * Whenever it is interrupted, the record is still there and names all that is left to do; the next run finds the
 * finished members in place and goes on. Once the record is gone, so is every temporary file.
 *
 * The caller holds the world's transaction.
 */
import { lstat } from "node:fs/promises";
import { basename, dirname } from "node:path";

import { ABSENT, type ByteToken } from "../../common/persistence.ts";
import { codeOrMessage, messageOf } from "../../common/unknown-values.ts";
import { isNothingThere } from "../base/file-presence.ts";
import { signalIdentityFilesWritten } from "./identity-write-signal.ts";
import { entryByteHash } from "./byte-token.ts";
import { hashFileContent } from "./file-content-hash.ts";
import { CREATE_CLAIMED_CODE, keepRivalVersion, publishExclusively } from "./landing.ts";
import {
  clearRecoveryIntent,
  listRecoveryIntentPaths,
  readRecoveryIntent,
  type RecoveryMember,
  syncDirectory,
} from "./recovery-records.ts";
import { confinedFullPath } from "./world-file-access.ts";
import { removePatiently, renamePatiently } from "../base/patient-rename.ts";
import { readPlainText } from "../base/plain-files.ts";
import { formerFilePathFor } from "./staged-temp-names.ts";

export type MemberRecoveryState =
  /** The destination holds what the landing was to leave there. */
  | { state: "already-landed" }
  /** The destination holds what the landing started from, and the staged file what it is to hold. */
  | { state: "ready"; tempFull: string; destFull: string }
  /** Somebody else changed the destination; it is never overwritten. */
  | { state: "third-state"; detail: string }
  /** Something needed to decide is gone or unreadable. */
  | { state: "evidence-missing"; detail: string };

/** A read failure is never taken for absence. */
export type FileState<Content> =
  | ({ state: "present" } & Content)
  | { state: "absent" }
  | { state: "unreadable"; detail: string };

export type RecoveryOutcome =
  /** The record is damaged or foreign; nothing was touched. */
  | { status: "unreadable"; detail: string; recordName: string }
  /** The landing cannot be finished safely; the record stays. */
  | { status: "blocked"; transactionUid: string; detail: string; landed: string[]; recordName: string }
  | { status: "completed"; transactionUid: string; rolledForward: string[]; alreadyLanded: string[] }
  /** Every file is right; only the record could not be removed. */
  | {
      status: "completed-cleanup-failed";
      transactionUid: string;
      rolledForward: string[];
      alreadyLanded: string[];
      detail: string;
    };

/** Attempts every record of the world, in the order of their names, whatever became of the ones before. */
export async function recoverInterruptedTransactions(root: string): Promise<RecoveryOutcome[]> {
  const records = await listRecoveryIntentPaths(root);
  const outcomes: RecoveryOutcome[] = [];
  for (const record of records) outcomes.push(await recoverTransaction(root, record));
  if (records.length > 0) signalIdentityFilesWritten(root, "interrupted saves were recovered");
  return outcomes;
}

export async function recoverTransaction(root: string, recordPath: string): Promise<RecoveryOutcome> {
  const reading = await readRecoveryIntent(root, recordPath);
  const recordName = basename(recordPath);
  if (!reading.ok) return { status: "unreadable", detail: reading.reason, recordName };
  const { transactionUid, members } = reading.intent;

  const judged: { member: RecoveryMember; judgement: MemberRecoveryState }[] = [];
  for (const member of members) judged.push({ member, judgement: await classifyMember(root, member) });

  const alreadyLanded = judged
    .filter(({ judgement }) => judgement.state === "already-landed")
    .map(({ member }) => member.relativePath);
  const finished = new Set<RecoveryMember>();
  const rolledForward = () =>
    members.filter((member) => finished.has(member)).map((member) => member.relativePath);
  const blocked = (detail: string): RecoveryOutcome => ({
    status: "blocked",
    transactionUid,
    detail,
    landed: [...alreadyLanded, ...rolledForward()],
    recordName,
  });

  for (const { judgement } of judged) {
    if (judgement.state === "third-state" || judgement.state === "evidence-missing")
      return blocked(judgement.detail);
  }
  for (const { member, judgement } of inLandingOrder(judged)) {
    if (judgement.state !== "ready") continue;
    const refusal = await finishMember(member, judgement.tempFull, judgement.destFull);
    if (refusal !== null) return blocked(refusal);
    finished.add(member);
  }
  for (const member of members) {
    if (!(await holdsIntendedBytes(root, member))) {
      return blocked(
        `${member.relativePath}: after finishing, the bytes on disk are still not the ones the save recorded`,
      );
    }
  }

  await removeStagedFiles(root, members);
  const result = { transactionUid, rolledForward: rolledForward(), alreadyLanded };
  try {
    await clearRecoveryIntent(root, transactionUid);
    return { status: "completed", ...result };
  } catch (error) {
    return {
      status: "completed-cleanup-failed",
      ...result,
      detail: `${messageOf(error)}. Every entry holds the bytes the save intended; only Tavro's own record of the interrupted save could not be removed.`,
    };
  }
}

// ---- Judging -----------------------------------------------------------------------------------------------

export async function classifyMember(root: string, member: RecoveryMember): Promise<MemberRecoveryState> {
  const { relativePath, expectedBefore, intendedAfter } = member;
  const destFull = confinedFullPath(root, relativePath);
  const tempFull = confinedFullPath(root, member.tempRelativePath);
  if (destFull === null || tempFull === null) return thirdState(`${relativePath} is outside this world`);
  if (member.content === "removal") return classifyRemoval(member, destFull, tempFull);

  const destination = await memberHashOf(member, destFull);
  if (destination.state === "unreadable") {
    return evidenceMissing(
      `${relativePath}: Tavro could not read your copy to check it (${destination.detail})`,
    );
  }
  const token = tokenOf(destination);
  if (token === intendedAfter) return { state: "already-landed" };
  if (token !== expectedBefore) {
    return thirdState(`${relativePath} is neither what the save started from nor what it was writing`);
  }

  const kind = await ordinaryFileAt(tempFull);
  if (kind === "other")
    return evidenceMissing(`${relativePath}: the prepared bytes are not an ordinary file`);
  if (kind === "absent") return evidenceMissing(`${relativePath}: the prepared bytes are gone`);
  if (kind !== "ordinary") {
    return evidenceMissing(`${relativePath}: the prepared bytes could not be checked (${kind.error})`);
  }
  const staged = await memberHashOf(member, tempFull);
  if (staged.state === "absent") return evidenceMissing(`${relativePath}: the prepared bytes are gone`);
  if (staged.state === "unreadable") {
    return evidenceMissing(`${relativePath}: the prepared bytes could not be read (${staged.detail})`);
  }
  if (staged.hash !== intendedAfter) {
    return evidenceMissing(`${relativePath}: the prepared bytes are not the ones the save recorded`);
  }
  return { state: "ready", tempFull, destFull };
}

/** A removal moves its file aside, looks at the moved copy, and deletes it: this tells how far it came. */
export async function classifyRemoval(
  member: RecoveryMember,
  destFull: string,
  tempFull: string,
): Promise<MemberRecoveryState> {
  const { relativePath, expectedBefore } = member;
  const destination = await memberHashOf(member, destFull);
  if (destination.state === "unreadable") {
    return evidenceMissing(
      `${relativePath}: Tavro could not read the file it was removing to check it (${destination.detail})`,
    );
  }
  if (destination.state === "present" && destination.hash !== expectedBefore) {
    return thirdState(
      `${relativePath} changed after it was due to be removed; it is kept for you to look at`,
    );
  }
  const movedAside = await memberHashOf(member, tempFull);
  if (movedAside.state === "unreadable") {
    return evidenceMissing(
      `${relativePath}: the copy moved aside for removal could not be checked (${movedAside.detail})`,
    );
  }
  if (movedAside.state === "present" && movedAside.hash !== expectedBefore) {
    return thirdState(
      `${relativePath}: the file moved aside for removal is not the one planned, so it is kept for you to look at`,
    );
  }
  return destination.state === "present"
    ? { state: "ready", tempFull, destFull }
    : { state: "already-landed" };
}

/** Hashes a file as the landing did for this member, so that both tokens mean the same. */
export async function memberHashOf(
  member: RecoveryMember,
  path: string,
): Promise<FileState<{ hash: ByteToken }>> {
  if (member.hashing === "raw") {
    const kind = await ordinaryFileAt(path);
    if (kind === "absent") return { state: "absent" };
    if (kind === "other") return { state: "unreadable", detail: "not an ordinary file" };
    if (kind !== "ordinary") return { state: "unreadable", detail: kind.error };
  }
  if (member.hashing === "raw" || member.content === "opaque") return hashFileContent(path);
  const text = await readFileState(path);
  return text.state === "present" ? { state: "present", hash: entryByteHash(text.text) } : text;
}

export async function readFileState(path: string): Promise<FileState<{ text: string }>> {
  try {
    return { state: "present", text: await readPlainText(path) };
  } catch (error) {
    return isNothingThere(error)
      ? { state: "absent" }
      : { state: "unreadable", detail: codeOrMessage(error) };
  }
}

export async function isOrdinaryFile(path: string): Promise<boolean> {
  return (await ordinaryFileAt(path)) === "ordinary";
}

async function ordinaryFileAt(path: string): Promise<"ordinary" | "other" | "absent" | { error: string }> {
  try {
    return (await lstat(path)).isFile() ? "ordinary" : "other";
  } catch (error) {
    return isNothingThere(error) ? "absent" : { error: codeOrMessage(error) };
  }
}

// ---- Finishing ---------------------------------------------------------------------------------------------

function inLandingOrder<Judged extends { member: RecoveryMember }>(judged: Judged[]): Judged[] {
  const rank = ({ member }: Judged) => {
    if (member.content === "removal") return 2;
    return member.expectedBefore === ABSENT ? 0 : 1;
  };
  return judged.toSorted((a, b) => rank(a) - rank(b));
}

/** Null when the member is in place, or a sentence that says why it was left as it is. */
async function finishMember(
  member: RecoveryMember,
  tempFull: string,
  destFull: string,
): Promise<string | null> {
  if (member.content === "removal") return finishRemoval(member, tempFull, destFull);
  if (member.expectedBefore !== ABSENT) {
    await renamePatiently(tempFull, destFull);
  } else if (!(await publishedUnlessTaken(tempFull, destFull))) {
    return `${member.relativePath}: something else created this file while Tavro was finishing the interrupted save; it is kept for you to look at`;
  }
  await syncDirectory(dirname(destFull));
  return null;
}

export async function finishRemoval(
  member: RecoveryMember,
  tempFull: string,
  destFull: string,
): Promise<string | null> {
  // One that was put back can still have both names, and between those a rename does nothing.
  await removePatiently(tempFull);
  await renamePatiently(destFull, tempFull);
  const movedAside = await memberHashOf(member, tempFull);
  if (movedAside.state === "present" && movedAside.hash === member.expectedBefore) {
    await removePatiently(tempFull);
    await syncDirectory(dirname(destFull));
    return null;
  }
  if (await publishedUnlessTaken(tempFull, destFull)) {
    return `${member.relativePath} changed while it was being removed; it was put back`;
  }
  return `${member.relativePath} changed while it was being removed, and something else has taken its place since; the changed file is kept beside it as ${basename(tempFull)}`;
}

/** False, with both files as they were, when something stands at the destination. */
async function publishedUnlessTaken(from: string, to: string): Promise<boolean> {
  try {
    await publishExclusively(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === CREATE_CLAIMED_CODE) return false;
    throw error;
  }
}

async function holdsIntendedBytes(root: string, member: RecoveryMember): Promise<boolean> {
  const destination = await memberHashOf(member, confinedFullPath(root, member.relativePath)!);
  return destination.state !== "unreadable" && tokenOf(destination) === member.intendedAfter;
}

/**
 * Second names of files that landed, and moved-aside copies of removed ones. Only the record's own names: whatever
 * else looks staged may belong to someone. The flush also covers members that landed before the interruption.
 */
async function removeStagedFiles(root: string, members: RecoveryMember[]): Promise<void> {
  const folders = new Set<string>();
  for (const member of members) {
    const staged = confinedFullPath(root, member.tempRelativePath)!;
    await removePatiently(staged).catch(() => {});
    await settleFormerFile(root, member, formerFilePathFor(staged));
    folders.add(dirname(staged));
  }
  for (const folder of folders) await syncDirectory(folder);
}

/** The landing died while a replaced file had its second name, before it could see whether a rival had written it. */
async function settleFormerFile(root: string, member: RecoveryMember, former: string): Promise<void> {
  if (!(await isOrdinaryFile(former))) return;
  const found = await memberHashOf(member, former);
  if (found.state === "present" && found.hash === member.expectedBefore) {
    return removePatiently(former).catch(() => {});
  }
  const { relativePath } = member;
  await keepRivalVersion(former, confinedFullPath(root, relativePath)!, relativePath);
}

function tokenOf(file: { state: "present"; hash: ByteToken } | { state: "absent" }): ByteToken {
  return file.state === "present" ? file.hash : ABSENT;
}

function thirdState(detail: string): MemberRecoveryState {
  return { state: "third-state", detail };
}

function evidenceMissing(detail: string): MemberRecoveryState {
  return { state: "evidence-missing", detail };
}
