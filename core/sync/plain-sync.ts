/** The sync of a world without history: what arrives is written byte for byte, and the world's Bin travels as files. */
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";

import type { SyncSummary } from "../../common/sync/sync-results.ts";
import { isSomethingAt } from "../base/file-presence.ts";
import { inPortions } from "../base/in-portions.ts";
import { withAssetManifestLock } from "../disk/asset-manifest-lock.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { syncDirectory, unfinishedLandingProblem } from "../disk/recovery-records.ts";
import { writeEntryFileBytes } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { invalidateVocabularyIndexCache } from "../formats/vocabulary-index-cache.ts";
import { rememberJoined } from "./joined-files.ts";
import { joinArrivingPictureList } from "./picture-list.ts";
import { settledRun } from "./settled-run.ts";
import { isBinPath, type SyncAction, takesAccountFile } from "./sync-plan.ts";
import {
  beginToBringIn,
  changedMeanwhile,
  keepConflictCopies,
  nextBase,
  sendOwnChanges,
  summaryOf,
  type SyncRun,
  type SyncSetting,
} from "./sync-steps.ts";
import { identityOf, readSyncable, resolveInside } from "./world-listing.ts";

export const PLAIN_SYNC_WRITER = "personalsync:desktop-apply";

export async function syncPlainWorld(setting: SyncSetting, worldUid: string): Promise<SyncSummary> {
  const { root } = setting;
  const { run, later } = await settledRun(setting, worldUid, { makesWay: true, keepsBytes: true });
  await joinArrivingPictureList(run);
  run.unseen = [...run.unseen, ...(await lastCopies(run))];
  await keepConflictCopies(run);
  const pushed = later + (await sendOwnChanges(run));

  const arrivals = run.plan.actions
    .filter(
      (action) =>
        (action.kind === "pull-delete" || takesAccountFile(action)) && !run.leftAlone.has(action.path),
    )
    .sort((one, other) => (turnOf(one) < turnOf(other) ? -1 : 1));
  if (arrivals.length > 0) {
    await beginToBringIn(run);
    await withWorldTransaction(root, () => withAssetManifestLock(root, () => bringInLocked(run, arrivals)));
  }
  const base = nextBase(run);
  await rememberJoined(run, base);
  await run.store.write(base);

  const done = (kind: SyncAction["kind"]) =>
    arrivals.filter((action) => action.kind === kind && !run.leftAlone.has(action.path));
  // What came back from the world's Bin is gone only there.
  const deleted = done("pull-delete").filter(({ path }) => !isBinPath(path));
  return summaryOf(run, { pushed, pulled: done("pull").length, deleted: deleted.length });
}

/** On many disks `Mill.md` and `mill.md` are one file. The one that leaves goes first, or it would take the new one along. */
function turnOf(action: SyncAction): string {
  return `${action.path.toLowerCase()}/${action.kind === "pull-delete" ? 0 : 1}`;
}

/**
 * What is to be removed here and is left nowhere else, as when another program deleted it there. Tavro itself moves a file
 * to the world's Bin or gives it a new name, and then its bytes, or newer ones of the same object, are in the account.
 */
async function lastCopies({ root, plan, local, account, arrived }: SyncRun): Promise<string[]> {
  const removed = plan.actions.filter(({ kind, path }) => kind === "pull-delete" && !isBinPath(path));
  if (removed.length === 0) return [];
  const elsewhere = new Set(account.values());
  const gone = removed.filter(({ path }) => !elsewhere.has(local.get(path) ?? ""));
  const arriving = new Set([...arrived].map(([path, { content }]) => identityOf(path, content)));
  const last: string[] = [];
  for (const { path } of gone) {
    const identity = identityOf(path, await readSyncable(resolveInside(root, path)));
    if (identity === null || !arriving.has(identity)) last.push(path);
  }
  return last;
}

/** The files of a save that stopped halfway are neither fit to be sent nor to be replaced. */
export async function requireNoUnfinishedSaveLocked(root: string): Promise<void> {
  if (await unfinishedLandingProblem(root)) {
    throw new Error("an earlier save in this world is not finished, so the world must be opened again first");
  }
}

async function bringInLocked(run: SyncRun, arrivals: readonly SyncAction[]): Promise<void> {
  await requireNoUnfinishedSaveLocked(run.root);
  const folders = new Set<string>();
  try {
    for (const { path } of arrivals) {
      const file = resolveInside(run.root, path);
      const content = run.arrived.get(path)?.content;
      if (!(await isAsListed(file, run.local.get(path)))) run.leftAlone.set(path, changedMeanwhile(path));
      else if (content) await writeEntryFileBytes(run.root, path, content);
      else await rm(file, { force: true });
      for (let folder = dirname(path); !folders.has(folder); folder = dirname(folder)) folders.add(folder);
    }
    // They are noted as received next. One that a power cut took back would then pass for removed by the person.
    await inPortions([...folders], (folder) => syncDirectory(join(run.root, folder)));
  } finally {
    signalIdentityFilesWritten(run.root, PLAIN_SYNC_WRITER);
    invalidateVocabularyIndexCache(run.root);
  }
}

async function isAsListed(file: string, listedHash: string | undefined): Promise<boolean> {
  if (listedHash === undefined) return !(await isSomethingAt(file));
  const bytes = await readSyncable(file);
  return bytes !== null && sha256OfBytes(bytes) === listedHash;
}
