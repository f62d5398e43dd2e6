/*
 * Settles the change set that a crash left open, as its world is opened: committed when every file holds what the set
 * records, abandoned when every file is as it was before. On anything else nobody guesses; the set stays open and the
 * world closed until a person goes on without it. It serves both executors, whose sets hold the same kinds of operation.
 */
import { relative, sep } from "node:path";

import { ABSENT } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { SetAside } from "../../../common/world.ts";
import { withAssetManifestLock } from "../../disk/asset-manifest-lock.ts";
import { signalIdentityFilesWritten } from "../../disk/identity-write-signal.ts";
import { NEWER_HISTORY_FORMAT_MESSAGE } from "../../disk/lineage-fence.ts";
import { unresolvedRecoveryState } from "../../disk/recovery-records.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { recoverWorldBeforeLoad } from "../../world/recovery-before-load.ts";
import { restoreManifest } from "../../world/world-manifest.ts";
import { isHistoryReadOnly, mendHistoryFoldersLocked } from "../activation/mend-history-folders.ts";
import type { JournalOperationRecord } from "../change-set-contract.ts";
import {
  abandonChangeSet,
  commitChangeSet,
  dropDamagedEnd,
  isTrustedJournal,
  openSetsOf,
  provingFramesOnce,
  readJournal,
} from "../journal/change-journal.ts";
import type { JournalSet } from "../journal/journal-records.ts";
import { rebuildRevisionState } from "../journal/revision-catch-up.ts";
import { revisionStatePath } from "../journal/revision-state.ts";
import { RevisionStateError } from "../journal/revision-state-error.ts";
import {
  createAssetJudge,
  currentHashOf,
  type DiskState,
  isLifecycleRecord,
  lifecycleStateOnDisk,
  renameStateOnDisk,
  UNREADABLE,
} from "./disk-judges.ts";
import {
  attestRecordedOperations,
  claimOf,
  type RecordedOperationClaim,
} from "./recorded-operations-check.ts";
import { currentTrackedState, worldLineage } from "./tracked-state.ts";

type Obstacle = {
  status: "canonical-recovery-blocked" | "lineage-unhealthy" | "collaboration-ineligible";
  detail: string;
};

type SettledSet = { status: "committed" | "abandoned"; changesetUid: string; members: number };
type OpenSet = { status: "third-state"; changesetUid: string; detail: string };

export type TrackedRecoveryResult = { status: "nothing-to-recover" } | SettledSet | OpenSet | Obstacle;

/** Takes the world's lock itself. */
export function recoverInterruptedTrackedCrossFamily(
  root: string,
  historyUid: string,
): Promise<TrackedRecoveryResult> {
  signalIdentityFilesWritten(root, "tracked recovery ran");
  return provingFramesOnce(root, async () => {
    // Asked before the landing is finished too: no file may change whose change the journal could not take.
    const first = await withWorldTransaction(root, () => findOpenSet(root, historyUid));
    if ("status" in first) return first;
    const { state } = await recoverWorldBeforeLoad(root, "tracked-only");
    if (state === "blocked" || state === "unknown") {
      const detail = `the canonical landing could not be finished (${state}); the set stays OPEN until it can`;
      return { status: "canonical-recovery-blocked", detail };
    }
    return withWorldTransaction(root, () =>
      withAssetManifestLock(root, () => settleLocked(root, historyUid)),
    );
  });
}

async function findOpenSet(
  root: string,
  historyUid: string,
): Promise<{ worldUid: string; set: JournalSet | undefined } | Obstacle> {
  const lineage = await worldLineage(root);
  if (!lineage.ok)
    return { status: "collaboration-ineligible", detail: "the world has no trustworthy manifest" };
  const { worldUid } = lineage;
  if (worldUid !== historyUid) {
    return { status: "collaboration-ineligible", detail: "its identity file is another world's" };
  }
  if (await isHistoryReadOnly(root, worldUid)) return unhealthy("its files are read-only");
  try {
    const journal = await readJournal(root, worldUid);
    if (!isTrustedJournal(journal)) return unhealthy("the change journal is not healthy");
    const open = openSetsOf(journal);
    if (open.length > 1) return unhealthy(`${open.length} sets are open at once`);
    return { worldUid, set: open[0] };
  } catch (error) {
    return unhealthy(messageOf(error));
  }
}

const HISTORY_IS_OLDER =
  "a part of that history is missing; it may still be on its way from a backup or another computer";

function unhealthy(detail: string): Obstacle {
  return { status: "lineage-unhealthy", detail };
}

async function settleLocked(root: string, historyUid: string): Promise<TrackedRecoveryResult> {
  const found = await findOpenSet(root, historyUid);
  if ("status" in found) return found;
  const { worldUid, set } = found;
  const result: TrackedRecoveryResult = set
    ? await settleSetLocked(root, worldUid, set)
    : { status: "nothing-to-recover" };
  if (result.status === "third-state") return result;
  try {
    // A crash right after a commit leaves the state one set behind.
    await currentTrackedState(root, worldUid);
    return result;
  } catch (error) {
    if (error instanceof RevisionStateError && error.kind !== "unsupported-format-version") {
      return unhealthy(error.kind === "index-ahead-of-journal" ? HISTORY_IS_OLDER : error.message);
    }
    const { code, path } = error as NodeJS.ErrnoException;
    // As after a backup was brought back by another user of this computer.
    if (code === "EISDIR" || path === revisionStatePath(root, worldUid)) return unhealthy(messageOf(error));
    // A disk that refuses, or a newer version's file, stops saving, not reading.
    console.warn("[devadidov] the revision state could not catch up with the journal:", error);
    return result;
  }
}

/**
 * For a save that meets a set which an earlier one could not end, as on a full disk. Answers whether it may be tried again.
 * The caller holds the world's lock and then the asset manifest's.
 */
export async function settleOpenSetLocked(root: string): Promise<boolean> {
  const lineage = await worldLineage(root);
  if (!lineage.ok || (await unresolvedRecoveryState(root)).state !== "none") return false;
  const { status } = await settleLocked(root, lineage.worldUid);
  return status === "committed" || status === "abandoned";
}

async function settleSetLocked(
  root: string,
  worldUid: string,
  set: JournalSet,
): Promise<SettledSet | OpenSet> {
  const changesetUid = set.header.changeset_uid;
  const members = set.operations.length;
  const verdict = members === 0 ? "before" : await standingOnDisk(root, set.operations);
  if (verdict === "after") {
    await commitChangeSet(root, worldUid, changesetUid);
    return { status: "committed", changesetUid, members };
  }
  if (verdict !== "before") return { status: "third-state", changesetUid, detail: verdict.doubt };
  const reason =
    members === 0
      ? "no operation was recorded, so nothing of this intent was published"
      : "interrupted before any member was published; recovery attested every file still holds its parent bytes";
  await abandonChangeSet(root, worldUid, changesetUid, reason);
  return { status: "abandoned", changesetUid, members };
}

/**
 * A person goes on with a world that its own history keeps shut. Its files stay as they are. Of the history stays all that
 * holds together, and the rest is kept beside it; what the files hold beyond it counts as another program's change. The
 * caller holds the world's lock, and has left no landing unfinished.
 */
export async function settleByHandLocked(root: string): Promise<SetAside> {
  const refused = (reason: string): SetAside => ({ ok: false, reason });
  const { worldUid, kept: otherHistories } = await mendHistoryFoldersLocked(root);
  if (worldUid === null) return { ok: true, keptFiles: [] };
  const identity = await restoreManifest(root, worldUid);
  if (!identity.ok) return refused(identity.reason);
  const { problems } = await readJournal(root, worldUid);
  if (problems.some(({ kind }) => kind === "unsupported-format-version")) {
    return refused(NEWER_HISTORY_FORMAT_MESSAGE);
  }

  const kept = await dropDamagedEnd(root, worldUid);
  for (const set of openSetsOf(await readJournal(root, worldUid))) {
    const { status, changesetUid } = await settleSetLocked(root, worldUid, set);
    if (status !== "third-state") continue;
    await abandonChangeSet(root, worldUid, changesetUid, "the owner went on with the files as they were");
  }
  try {
    await currentTrackedState(root, worldUid);
  } catch (error) {
    if (!(error instanceof RevisionStateError)) throw error;
    if (error.kind === "unsupported-format-version") return refused(NEWER_HISTORY_FORMAT_MESSAGE);
    await rebuildRevisionState(root, worldUid);
  }
  const keptFiles = [otherHistories, identity.kept, kept].flatMap((file) => file ?? []);
  return { ok: true, keptFiles: keptFiles.map((file) => relative(root, file).split(sep).join("/")) };
}

/** Where the whole set stands: nowhere in between, or nobody may say so. */
export async function standingOnDisk(
  root: string,
  records: readonly JournalOperationRecord[],
): Promise<"before" | "after" | { doubt: string }> {
  const assetStateOnDisk = createAssetJudge(root);
  const states = new Set<DiskState>();
  const claims: RecordedOperationClaim[] = [];
  for (const record of records) {
    const { paths } = record;
    if (record.record_class === "asset") {
      if (record.payload_class !== "tombstone" && paths.length !== 1) {
        return { doubt: "the open set holds an asset record this executor does not write" };
      }
      states.add(await assetStateOnDisk(record));
    } else if (isLifecycleRecord(record)) {
      states.add(await lifecycleStateOnDisk(root, record));
    } else if (paths.length === 2) {
      if (record.type !== "update")
        return { doubt: "the open set holds an operation this executor does not record" };
      states.add(await renameStateOnDisk(root, record));
      claims.push(claimOf(record));
    } else {
      const token = await currentHashOf(root, paths[0]!);
      if (token === UNREADABLE) return { doubt: `${paths[0]} is unreadable` };
      // A file may be made again after another program removed it.
      const isBefore = token === ABSENT || token === record.beforeByteHash;
      const isAfter = token === record.afterByteHash;
      // A save that changed no byte is both, and leaves the decision to the others.
      if (!isBefore || !isAfter) states.add(isAfter ? "after" : isBefore ? "before" : "other");
      claims.push(claimOf(record));
    }
  }

  if (states.size > 1 || states.has("other")) {
    return {
      doubt:
        "some members hold their after-bytes and some do not, and no recovery record remains to finish them. Nobody can say truthfully which history this is, so the set stays OPEN",
    };
  }
  if (states.has("before")) return "before";
  const isAttested =
    claims.length === 0 || (await attestRecordedOperations(root, claims)).status === "attested";
  return isAttested ? "after" : { doubt: "the after-bytes could not be attested" };
}
