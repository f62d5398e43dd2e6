/**
 * After the copy in the account was deleted, whichever computer comes first fills it again, however far behind it is. Nothing
 * is left then that says who changed what. So the text that was changed last stays, and what the Bin holds stays removed.
 */
import { isUtf8 } from "node:buffer";

import { readAllTombstones } from "../formats/tombstone-store.ts";
import { labelOfCopies } from "../world/bin/copies-label.ts";
import { keepCopies } from "../world/bin/kept-copies.ts";
import { sendJoined, takeJoined } from "./joined-files.ts";
import { hiddenAsIn } from "./kept-hiding.ts";
import { isBinPath, isSyncablePath, type SyncAction } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { changedAt, WITNESS_PATH } from "./unseen-texts.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

/** Answers how many of this computer's texts replaced another one. */
export async function keepLaterTexts(run: SyncRun): Promise<number> {
  const { root, plan, base, arrived, isNewCopy } = run;
  const undecided = plan.actions.flatMap(({ kind, path }) =>
    kind === "conflict" && (isNewCopy || !base.has(path)) ? path : [],
  );
  const later = new Map<string, { ours: Buffer; theirs: Buffer }>();
  for (const path of [...undecided, ...(isNewCopy ? run.unseen : [])]) {
    const theirs = arrived.get(path)?.content;
    const ours = theirs && path.endsWith(".md") ? await readSyncable(resolveInside(root, path)) : null;
    if (!theirs || !ours || !isUtf8(ours) || isBinPath(path)) continue;
    // Files of other programs say no time, and hardly anybody has written in them here.
    if (changedAt(ours) > (changedAt(theirs) || 0)) later.set(path, { ours, theirs });
  }
  const paths = [...later.keys()];
  const label = await labelOfCopies(root, paths, run.local.keys(), { stayed: true });
  await keepCopies(run, label, paths, (path) => later.get(path)!.theirs);
  for (const [path, { ours, theirs }] of later) {
    const content = await sendJoined(run, path, hiddenAsIn(ours, theirs) ?? ours.toString());
    if (content) takeJoined(run, path, content);
    else run.leftAlone.set(path, "");
  }
  return later.size;
}

/**
 * Of the files that are replaced here, those that say a later time than what arrives, and those that arrive empty. Nobody
 * edits a text into an older one: elsewhere the world came back from a backup, or lost the text in a power cut, and this may
 * be the last copy.
 */
export async function replacedByOlder({ root, plan, local, arrived, unseen }: SyncRun): Promise<string[]> {
  const newer: string[] = [];
  for (const { kind, path } of plan.actions) {
    const theirs = arrived.get(path)?.content;
    if (kind !== "pull" || !theirs || !local.has(path) || isBinPath(path) || unseen.includes(path)) continue;
    const isEmptied = holdsNothing(theirs);
    const ours = isEmptied || path.endsWith(".md") ? await readSyncable(resolveInside(root, path)) : null;
    if (!ours) continue;
    const isNewer = changedAt(ours) > (changedAt(theirs) || 0);
    if (isNewer || (isEmptied && !holdsNothing(ours))) newer.push(path);
  }
  return newer;
}

/** With history, also an emptied file has an identity. Some disks fill a file that lost its text with zeros. */
const holdsNothing = (file: Buffer): boolean =>
  /^[\s\0]*(?:---\s+object_uid:.*\s+---\s*)?$/.test(file.toString());

/** Without a base, what was removed on one side would come back from the other. The Bin and the account remember some of it. */
export async function recallRemovals(run: SyncRun): Promise<void> {
  const { root, remote, worldUid, local, account, removed, base } = run;
  if (base.size > 0) return;
  const isNewCopy = account.size === 0;
  for (const [path, hash] of removed) if (local.get(path) === hash) base.set(path, hash);
  const inBin = (await readAllTombstones(root)).records.flatMap(({ record }) => {
    const { state, family, original_path: path, content_hash: hash, history } = record;
    const isGone = state !== "restored" && family !== "list-item" && !local.has(path) && isSyncablePath(path);
    return isGone && (isNewCopy || account.get(path) === hash) ? { path, hash, at: history.at(-1)?.at } : [];
  });
  // The other computers have them still, and hear of it as if the copy had had them.
  if (isNewCopy) for (const { path, hash } of inBin) account.set(path, hash);
  const paths = isNewCopy ? [] : inBin.map(({ path }) => path);
  const rows = paths.length > 0 ? await remote.lookAtRows(worldUid, [WITNESS_PATH, ...paths]) : null;
  const sentAt = (path: string) => Date.parse(rows?.get(path)?.sentAt ?? "");
  for (const { path, hash, at = "" } of inBin) {
    // The Bin of a backup does not know what came back from it since. A copy that began since has each file anew.
    const cameBack = sentAt(path) > Date.parse(at) && Date.parse(at) > sentAt(WITNESS_PATH);
    if (!cameBack) base.set(path, hash);
  }
}

/** A backup brings back what was removed since. Unless somebody wrote in it after that, it goes again. */
export async function keepRemoved(run: SyncRun): Promise<void> {
  const { root, remote, worldUid, plan, removed, backupUntil } = run;
  const isBack = ({ kind, path }: SyncAction) => kind === "push" && removed.has(path) && path.endsWith(".md");
  const back = plan.actions.filter(isBack).map(({ path }) => path);
  const rows = back.length > 0 ? await remote.lookAtRows(worldUid, back) : null;
  const older = new Set<string>();
  for (const path of back) {
    const changed = changedAt((await readSyncable(resolveInside(root, path))) ?? undefined);
    if (changed < Math.min(backupUntil, Date.parse(rows?.get(path)?.sentAt ?? ""))) older.add(path);
  }
  plan.actions = plan.actions.map((action) =>
    older.has(action.path) ? { kind: "pull-delete", path: action.path } : action,
  );
}
