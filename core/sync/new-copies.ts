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
import { isBinPath, isSyncablePath } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { changedAt } from "./unseen-texts.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

/** Answers how many of this computer's texts replaced another one. */
export async function keepLaterTexts(run: SyncRun): Promise<number> {
  const { root, plan, base, arrived, isNewCopy } = run;
  const undecided = plan.actions.flatMap(({ kind, path }) =>
    kind === "conflict" && !base.has(path) ? path : [],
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
  const { root, local, account, removed, base } = run;
  if (base.size > 0) return;
  const isNewCopy = account.size === 0;
  for (const [path, hash] of removed) if (local.get(path) === hash) base.set(path, hash);
  for (const { record } of (await readAllTombstones(root)).records) {
    const { state, family, original_path: path, content_hash: hash } = record;
    if (state === "restored" || family === "list-item" || local.has(path) || !isSyncablePath(path)) continue;
    // The other computers have it still, and hear of it as if the copy had had it.
    if (isNewCopy) account.set(path, hash);
    if (account.get(path) === hash) base.set(path, hash);
  }
}
