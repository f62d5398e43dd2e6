/*
 * The one save of a world that keeps a history: whatever its members are, it lands as exactly one change set.
 *
 * What the next opening of the world finds if the process dies after each step, and makes of it:
 *
 *   1. Everything is read and proved (admission.ts).        The old world.
 *   2. The new files are staged.                            The old world, and inert temporary files.
 *   3. Objects new to history are enrolled at revision 0.   The old world; an enrolment is true of it.
 *   4. The set is opened and its operations recorded.       An open set over old files: abandoned.
 *   5. The files land under one recovery record.            The landing is finished, then the set committed.
 *   6. Each operation is proved against the disk.           An open set over new files: committed.
 *   7. The set is committed.                                The new world; the revision state catches up.
 *   8. The revision state advances.                         The new world.
 *
 * The caller holds the world's lock and then the asset manifest's.
 */
import { ABSENT } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { discardStaged, publishStagedWrites, stagePreparedWrites } from "../../disk/landing.ts";
import type { LandingOutcome } from "../../disk/persistence-types.ts";
import { unresolvedRecoveryState } from "../../disk/recovery-records.ts";
import { plannedWrites } from "../../entries/cross-family/cross-family-planning.ts";
import {
  crossFamilyMemberResults,
  pruneEmptyFolders,
  TRASH_LIFECYCLE_FAMILIES,
} from "../../entries/cross-family/cross-family-landing.ts";
import type { AttestationRefusal } from "../../identity/identity-attestation.ts";
import { NOTHING_REPLACED } from "../../saving/landing-answer.ts";
import { afterOneFileLanding } from "../../saving/one-file-writers.ts";
import type { IdentityAttestation } from "../../saving/tracked-persistence.ts";
import { notifyTrashChanged } from "../../world/bin/trash-announcements.ts";
import { type ChangeSetHeader, type Operation, toJournalOperationRecord } from "../change-set-contract.ts";
import { abandonChangeSet, commitChangeSet, provingFramesOnce } from "../journal/change-journal.ts";
import { applyNextCommittedChangeSet } from "../journal/revision-catch-up.ts";
import { type AdmittedIntent, admitIntent, type WorldMaps } from "./admission.ts";
import { enrol, newHeader, openWithOperations } from "./change-set-steps.ts";
import {
  createAssetJudge,
  currentHashOf,
  currentHashOfWrite,
  isLifecycleRecord,
  lifecycleStateOnDisk,
} from "./disk-judges.ts";
import { attestRecordedOperations, claimOf } from "./recorded-operations-check.ts";
import {
  notAsSaved,
  refusal,
  type TrackedCrossFamilyIntent,
  type TrackedCrossFamilyResult,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";

export function persistTrackedCrossFamilyIntentLocked(
  root: string,
  intent: TrackedCrossFamilyIntent,
  maps: WorldMaps,
  attestation: IdentityAttestation | AttestationRefusal,
): Promise<TrackedCrossFamilyResult> {
  return provingFramesOnce(root, async () => {
    const admitted = await admitIntent(root, intent, maps, attestation);
    if ("status" in admitted) return admitted;
    const { state, source } = admitted;
    return land(root, admitted, await newHeader(root, state, { ...intent, source }));
  });
}

async function land(
  root: string,
  admitted: AdmittedIntent,
  header: ChangeSetHeader,
): Promise<TrackedCrossFamilyResult> {
  const { members, facts, operations, writes } = admitted;
  const { world_uid: worldUid, changeset_uid: changesetUid } = header;
  // Files without an identity go to the Bin and back outside history, and the journal commits no empty set.
  const isRecorded = operations.length > 0;

  const staging = await stagePreparedWrites(root, writes);
  if (!staging.ok) {
    return refusal("write-failed", `${staging.outcome.message}. ${NOTHING_REPLACED}`);
  }
  let isAnnounced = false;
  try {
    const refused = isRecorded ? await announce(root, admitted, header) : null;
    if (refused) return refused;
    isAnnounced = true;
  } finally {
    if (!isAnnounced) await discardStaged(staging.staged);
  }

  const landing = await publishStagedWrites(root, writes, staging.staged, {
    executor: "tracked",
    changesetUid,
  });
  if (landing.outcome !== "landed") {
    const withdrawn = await provenWithdrawal(root, admitted, landing);
    if (!withdrawn) {
      return { status: "interrupted-write", changesetUid, detail: landing.message };
    }
    const reason = `nothing was published (${landing.outcome}); every member is attested at its parent bytes`;
    if (isRecorded) await abandonChangeSet(root, worldUid, changesetUid, reason);
    return withdrawn;
  }

  await pruneEmptyFolders(root, members);
  await afterOneFileLanding(root, landing.touchedPaths);
  if (isRecorded) {
    const detail = await unprovenOperation(root, operations);
    if (detail !== null) return { status: "interrupted-write", changesetUid, detail };
    await commitChangeSet(root, worldUid, changesetUid);
  }
  if (members.some(({ family }) => TRASH_LIFECYCLE_FAMILIES.includes(family))) notifyTrashChanged("world");

  const { cleanupFailure } = landing;
  const returned = facts.flatMap((member) => member.returned ?? []);
  const landed = { changesetUid, results: crossFamilyMemberResults(members), cleanupFailure, returned };
  let { state } = admitted;
  try {
    if (isRecorded) state = await applyNextCommittedChangeSet(root, worldUid, changesetUid);
  } catch (error) {
    const detail = `committed and landed, but the revision sidecar could not advance: ${messageOf(error)}`;
    return { status: "saved-sidecar-lagging", ...landed, detail };
  }
  return {
    status: "saved",
    ...landed,
    canonicalRevision: state.canonicalRevision,
    members: members.map(({ index, relativePath, proposedByteHash }) => ({
      relativePath,
      entityRevision: facts[index]!.entityRevision,
      byteHash: proposedByteHash,
    })),
  };
}

/** Tells history what is about to happen. Only now, so that no refusal and no failed staging ever touches it. */
async function announce(
  root: string,
  { members, facts, operations }: AdmittedIntent,
  header: ChangeSetHeader,
): Promise<TrackedSaveRefusal | null> {
  const newcomers = members.filter(({ index }) => facts[index]!.enrolment);
  const failure = await enrol(
    root,
    header.world_uid,
    newcomers.map(({ index }) => facts[index]!.enrolment!),
  );
  if (!failure) return openWithOperations(root, header, operations);
  const { relativePath, index } = newcomers[failure.position]!;
  return refusal("lineage-unhealthy", `${relativePath}: ${failure.problem}`, index);
}

/** The refusal, when nothing of this save is on disk and no record is left that could put it there later. */
async function provenWithdrawal(
  root: string,
  { members, writes }: AdmittedIntent,
  landing: Exclude<LandingOutcome, { outcome: "landed" }>,
): Promise<TrackedSaveRefusal | null> {
  const { outcome } = landing;
  if (outcome === "interrupted" || outcome === "landed-bytes-differ") return null;
  if ((await unresolvedRecoveryState(root)).state !== "none") return null;

  // The file that another program was quicker with holds that program's bytes, as it should.
  const lost = "relativePath" in landing ? landing.relativePath : null;
  for (const write of writes) {
    const found = await currentHashOfWrite(root, write);
    if (found === write.currentByteHash) continue;
    if (write.relativePath !== lost || found === write.proposedByteHash) return null;
  }
  const loser = members.find((member) => plannedWrites(member).some((one) => one.relativePath === lost));
  switch (outcome) {
    case "target-changed":
      return refusal("editor-stale", `${landing.message}. Nothing was written`, loser?.index);
    case "create-claimed":
      return refusal(
        "target-exists",
        `Another program made ${lost} just before this save. Nothing was written`,
        loser?.index,
      );
    case "stage-failed":
    case "record-failed":
      return refusal("write-failed", `${landing.message}. ${NOTHING_REPLACED}`);
  }
}

/** Why the set must not be committed; null when the disk holds all that it records. */
async function unprovenOperation(root: string, operations: readonly Operation[]): Promise<string | null> {
  const records = operations.map(toJournalOperationRecord);
  const objects = records.filter((record) => record.record_class === "object");
  const written = objects.filter((record) => !isLifecycleRecord(record));

  for (const record of objects.filter(isLifecycleRecord)) {
    if ((await lifecycleStateOnDisk(root, record)) === "after") continue;
    return notAsSaved(record.paths[0]!);
  }
  for (const { paths } of written) {
    if (paths.length === 1 || (await currentHashOf(root, paths[0]!)) === ABSENT) continue;
    return notAsSaved(paths[0]!);
  }
  if (written.length > 0) {
    const proof = await attestRecordedOperations(root, written.map(claimOf));
    if (proof.status !== "attested") return notAsSaved(proof.failures[0]!.relativePath);
  }
  const assetStateOnDisk = createAssetJudge(root);
  for (const record of records.filter((one) => one.record_class === "asset")) {
    if ((await assetStateOnDisk(record)) === "after") continue;
    return notAsSaved(record.paths[0]!);
  }
  return null;
}
