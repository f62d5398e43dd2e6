/*
 * Settles the change set that a crash left open, as its world is opened: committed when every file holds what the set
 * records, abandoned when every file is as it was before. On anything else nobody guesses; the set stays open and the
 * world closed. It serves both executors, whose sets hold the same kinds of operation.
 */
import { messageOf } from "../../../common/unknown-values.ts";
import { withAssetManifestLock } from "../../disk/asset-manifest-lock.ts";
import { signalIdentityFilesWritten } from "../../disk/identity-write-signal.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { recoverWorldBeforeLoad } from "../../world/recovery-before-load.ts";
import type { JournalOperationRecord } from "../change-set-contract.ts";
import {
  abandonChangeSet,
  commitChangeSet,
  isTrustedJournal,
  openSetsOf,
  provingFramesOnce,
  readJournal,
} from "../journal/change-journal.ts";
import type { JournalSet } from "../journal/journal-records.ts";
import { catchUpFromJournal } from "../journal/revision-catch-up.ts";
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

export type TrackedRecoveryResult =
  | { status: "nothing-to-recover" }
  | { status: "committed" | "abandoned"; changesetUid: string; members: number }
  | { status: "third-state"; changesetUid: string; detail: string }
  | Obstacle;

/** Takes the world's lock itself. */
export function recoverInterruptedTrackedCrossFamily(root: string): Promise<TrackedRecoveryResult> {
  signalIdentityFilesWritten(root, "tracked recovery ran");
  return provingFramesOnce(root, async () => {
    // Asked before the landing is finished too: no file may change whose change the journal could not take.
    const first = await withWorldTransaction(root, () => findOpenSet(root));
    if ("status" in first) return first;
    const { state } = await recoverWorldBeforeLoad(root, "tracked-only");
    if (state === "blocked" || state === "unknown") {
      const detail = `the canonical landing could not be finished (${state}); the set stays OPEN until it can`;
      return { status: "canonical-recovery-blocked", detail };
    }
    return withWorldTransaction(root, () => withAssetManifestLock(root, () => settleLocked(root)));
  });
}

async function findOpenSet(
  root: string,
): Promise<{ worldUid: string; set: JournalSet | undefined } | Obstacle> {
  const lineage = await worldLineage(root);
  if (!lineage.ok)
    return { status: "collaboration-ineligible", detail: "the world has no trustworthy manifest" };
  const unhealthy = (detail: string): Obstacle => ({ status: "lineage-unhealthy", detail });
  try {
    const journal = await readJournal(root, lineage.worldUid);
    if (!isTrustedJournal(journal)) return unhealthy("the change journal is not healthy");
    const open = openSetsOf(journal);
    if (open.length > 1) return unhealthy(`${open.length} sets are open at once`);
    return { worldUid: lineage.worldUid, set: open[0] };
  } catch (error) {
    return unhealthy(messageOf(error));
  }
}

async function settleLocked(root: string): Promise<TrackedRecoveryResult> {
  const found = await findOpenSet(root);
  if ("status" in found) return found;
  const { worldUid, set } = found;
  if (!set) {
    // A crash right after a commit leaves the state one set behind. One that cannot catch up stops saving, not reading.
    await currentTrackedState(root, worldUid).catch((error: unknown) =>
      console.warn("[devadidov] the revision state could not catch up with the journal:", error),
    );
    return { status: "nothing-to-recover" };
  }

  const changesetUid = set.header.changeset_uid;
  const members = set.operations.length;
  const verdict = members === 0 ? "before" : await judge(root, set.operations);
  if (verdict === "after") {
    await commitChangeSet(root, worldUid, changesetUid);
    await catchUpFromJournal(root, worldUid);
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

async function judge(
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
      const isBefore = token === record.beforeByteHash;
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
