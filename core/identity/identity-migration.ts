/*
 * Gives every object of an older world its identity, after the person has seen and approved exactly this plan.
 *
 * What the disk holds if the process dies or the power fails after each step:
 *
 *   1. The plan is made again under the world's lock and compared with the       The old world.
 *      approved one.
 *   2. Every file that will change is copied into a new backup folder, and       The old world, and a backup that may
 *      each copy is compared.                                                    not be whole.
 *   3. Every file is given its one line in memory, and the whole world is        The old world and its backup.
 *      read once more: would every object have an identity now?
 *   4. All files land together. If so, with them the manifest that says so.      The old world or the new one: an
 *                                                                                interrupted landing is finished when
 *                                                                                the world is next opened.
 *   5. One git commit takes in the files that landed.                            The new world.
 *
 * Files that another program changes meanwhile are left out, and then the manifest does not move. Nothing is ever rolled
 * back from the backup, which would also undo what others have written since.
 */

import { counted } from "../../common/display-words.ts";
import type {
  EntryIdentityMigrationResult,
  EntryIdentityPreflight,
  ObjectIdentityRecord,
} from "../../common/identity.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import type { PreparedWrite } from "../disk/persistence-types.ts";
import { unresolvedRecoveryState } from "../disk/recovery-records.ts";
import { readEntryFileBytes } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { commitPaths } from "../git/repository.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import { afterOneFileLanding } from "../saving/one-file-writers.ts";
import { worldFileText } from "../formats/world-identity-file.ts";
import type { WorldLocations } from "../world/world-locations.ts";
import {
  IDENTITY_MIGRATION_OBJECTS,
  type IdentityMigrationRecording,
  type ManifestExpectation,
  manifestPath,
  manifestWithMigration,
  recordIdentityMigration,
} from "../world/world-manifest.ts";
import { giveIdentity } from "../formats/identity-line.ts";
import {
  checkMigrationEligibility,
  describeSpace,
  preflightEntryIdentityMigration,
} from "./identity-preflight.ts";
import { inPortions } from "../base/in-portions.ts";
import { readPlainFile } from "../base/plain-files.ts";
import { scanObjectIdentity } from "../world/occupancy/identity-scan.ts";
import type { IdentityOccupancy } from "../world/occupancy/identity-occupancy.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { generateObjectUid, objectUidOfFile } from "../disk/object-uid.ts";
import { MANIFEST_RELATIVE_PATH } from "../world/occupancy/occupancy-places.ts";
import { landWatched, type MigrationWatcher, replacing, STOPPED, UNWATCHED } from "./migration-watch.ts";
import { createVerifiedBackup, stampOf } from "./verified-backup.ts";
import { byCodeUnits } from "../../common/text-order.ts";

/**
 * The stamp of the run's time follows it in the folder's name.
 */
export const BACKUP_PREFIX = "_entry-identity-backup-";
export const MIGRATION_COMMIT_MESSAGE = "Assign stable object identities";

export interface MigrationServices {
  /**
   * Asked twice in a run, by the plan and again by the completion check, so a second copy that
   * turns up in between still stops the mark.
   */
  locations: Pick<WorldLocations, "getWorldLocation">;
  /** Names the backup folder. */
  now?: Date;
  watcher?: MigrationWatcher;
}

/**
 * Fills in the defaults and holds the world's transaction around the whole run. The function below
 * takes no transaction itself, so whoever calls it directly must hold one.
 */
export function runEntryIdentityMigration(
  root: string,
  folderToType: FolderMap,
  approvedPlan: string,
  { locations, now = new Date(), watcher = UNWATCHED }: MigrationServices,
): Promise<EntryIdentityMigrationResult> {
  return withWorldTransaction(root, () =>
    runEntryIdentityMigrationLocked(root, folderToType, approvedPlan, { locations, now, watcher }),
  );
}

/**
 * Goes through every ground for refusal before anything is written to the world: permission, a
 * plan that differs, eligibility, an unfinished save, a stop. Only then does it branch, to
 * `recordCompletion` when no object needs a line and to `migrate` otherwise.
 */
export async function runEntryIdentityMigrationLocked(
  root: string,
  folderToType: FolderMap,
  approvedPlan: string,
  { locations, now, watcher }: Required<MigrationServices>,
): Promise<EntryIdentityMigrationResult> {
  watcher.onProgress({ step: "checking" });
  signalIdentityFilesWritten(root, "the object-identity backfill ran");
  // The caller hands over only a fingerprint. The list of files to write comes from this plan,
  // never from outside.
  const plan = await preflightEntryIdentityMigration(root, folderToType, locations);
  const { eligibility, diskSpace, planFingerprint, toMigrate, blockers, scanProblems } = plan;
  // The result of a run that did nothing. Blockers and unreadable folders are reported even then,
  // so the person sees them with any refusal.
  const unchanged = {
    ok: false,
    eligibility,
    migrated: [],
    skippedStale: [],
    failed: [],
    blockers,
    scanProblems,
    markerAdvanced: false,
  };
  const permission = await systemWriteAllowed(root, "migration:entry-identity-backfill");
  if (!permission.allowed) return { ...unchanged, reason: "not-eligible", message: permission.reason };

  const refused = { ...unchanged, diskSpace, planFingerprint };
  // Compared before the eligibility is looked at, so the refusal after it always concerns a plan
  // that the person has seen.
  if (approvedPlan !== planFingerprint) {
    return {
      ...refused,
      reason: "plan-changed",
      message:
        "This world changed since you checked what would change, so nothing was written. Run the check again to see the current plan.",
    };
  }
  if (!eligibility.ok) return { ...refused, reason: "not-eligible", message: eligibility.message };
  // An interrupted save is finished when the world is next opened. Files written now would be in
  // its way, or it would be in theirs.
  if ((await unresolvedRecoveryState(root)).state !== "none") {
    return {
      ...refused,
      reason: "not-eligible",
      message:
        "An earlier save of this world was interrupted and is not finished yet, so nothing was written. Open the world again to finish it, then run the check again.",
    };
  }
  // `expect` keeps the world's identity and level as the plan found them. The completion check and
  // the writing of the manifest compare with it, so a manifest exchanged during the run is
  // noticed.
  const world: MigratingWorld = {
    root,
    folderToType,
    locations,
    now,
    watcher,
    expect: { world_uid: eligibility.worldUid, identity_migration: eligibility.identityMigration },
  };
  if (watcher.stop.aborted) return { ...refused, ...stopped() };
  const outcome = await (toMigrate.length === 0 ? recordCompletion(world, plan) : migrate(world, plan));
  // The outcome comes last and wins. What it leaves out keeps the value of a run that did nothing:
  // lack of space sets only `ok`, `reason` and `message`, so `migrated` stays empty and
  // `markerAdvanced` false.
  return { ...refused, ...outcome };
}

interface MigratingWorld extends Required<MigrationServices> {
  root: string;
  folderToType: FolderMap;
  /** The manifest as the plan found it. */
  expect: ManifestExpectation;
}

type Outcome = Pick<EntryIdentityMigrationResult, "ok" | "message"> & Partial<EntryIdentityMigrationResult>;

// ---- A world whose objects all have an identity ------------------------------------------------------------

async function recordCompletion(world: MigratingWorld, plan: EntryIdentityPreflight): Promise<Outcome> {
  const { root, expect } = world;
  const { blockers, scanProblems, diskSpace } = plan;
  const incomplete = (message: string): Outcome => ({ ok: false, reason: "incomplete", message });
  // Blockers and unreadable folders come before `alreadyComplete`. A world that was marked
  // complete and has since gained a broken file is therefore reported as incomplete.
  if (blockers.length > 0) {
    const objects = counted(blockers.length, "object");
    return incomplete(`${objects} could not be resolved, so migration is not complete. Nothing was changed.`);
  }
  if (scanProblems.length > 0) {
    const folders = counted(scanProblems.length, "folder");
    // Names three folders at most. With five, the sentence counts 5, lists the first three with
    // their reasons and ends in "…".
    const some = scanProblems.slice(0, 3).map(({ folder, reason }) => `${folder} (${reason})`);
    const more = scanProblems.length > 3 ? "…" : "";
    return incomplete(
      `${folders} could not be read, so Tavro cannot tell whether this world is complete. Nothing was changed. ${some.join(", ")}${more}`,
    );
  }
  // Leaves before the backup, so running again on a finished world makes neither a folder nor a
  // commit.
  if (plan.alreadyComplete) {
    const message = "Every world object already carries a stable identity.";
    return { ok: true, reason: "already-complete", message };
  }
  if (diskSpace.state !== "sufficient") return noSpace(plan);
  // No object will change, so the empty list leaves only the manifest to be copied.
  const backup = await backUp(world, []);
  if (!backup.ok) return backupFailed(backup);
  const { backupPath } = backup;

  // Time has passed since the plan while the backup was made, so the disk is read again before the
  // mark is set. No files are about to land here, so every object must already carry its identity
  // on the disk.
  const check = await verifyCompletionOnDisk(world);
  if (!check.complete) return { ...incomplete(describeUnfinished(check)), backupPath };
  // `expect` goes along so that a manifest which changed since the plan is refused and not
  // overwritten.
  const recorded = await recordIdentityMigration(root, IDENTITY_MIGRATION_OBJECTS, expect);
  if (!recorded.ok) {
    const message = `Could not record completion: ${sentence(describeRecordFailure(recorded))} Nothing else was changed.`;
    return { ...incomplete(message), backupPath };
  }
  return {
    ok: true,
    reason: "nothing-to-migrate",
    message: "Every world object already carried an identity; the world is now marked complete.",
    backupPath,
    markerAdvanced: true,
    git: await commit(root, [MANIFEST_RELATIVE_PATH]),
  };
}

function noSpace({ diskSpace }: EntryIdentityPreflight): Outcome {
  return { ok: false, reason: "insufficient-space", message: describeSpace(diskSpace) };
}

/**
 * `stoppedAt` is the backup folder of a run that the person stopped. That is reported as a stop
 * and not as a fault, and the path is passed on so that the folder can be found.
 */
function backupFailed({ message, stoppedAt }: { message: string; stoppedAt?: string }): Outcome {
  if (stoppedAt !== undefined) return stopped(stoppedAt);
  return { ok: false, reason: "backup-failed", message: `${message}. Nothing was changed.` };
}

/**
 * Spreading `false` adds nothing, so without a backup the key is absent and not present with
 * `undefined`.
 */
function stopped(backupPath?: string): Outcome {
  return { ok: false, reason: "stopped", message: STOPPED, ...(backupPath !== undefined && { backupPath }) };
}

/**
 * A commit that was not made is reported with its reason but does not change `ok`, because the
 * files have landed by then.
 */
async function commit(
  root: string,
  paths: readonly string[],
): Promise<NonNullable<EntryIdentityMigrationResult["git"]>> {
  const result = await commitPaths(root, paths, MIGRATION_COMMIT_MESSAGE);
  return result.committed
    ? { committed: true, commitHash: result.commitHash }
    : { committed: false, reason: result.reason };
}

// ---- A world with objects to write -------------------------------------------------------------------------

interface GivenIdentity {
  record: ObjectIdentityRecord;
  objectUid: string;
  /**
   * Holds the bytes that were read as well as the new ones, which is how the landing can tell that
   * somebody else saved the file in between.
   */
  write: PreparedWrite;
}

/**
 * Copies first, then prepares all texts in memory, then lands them in a loop that leaves out files
 * changed by others. Nothing but the backup is on the disk until `landWatched`, so a stop before
 * that leaves the objects as they were.
 */
async function migrate(world: MigratingWorld, plan: EntryIdentityPreflight): Promise<Outcome> {
  const { root, watcher } = world;
  const { toMigrate, blockers, scanProblems } = plan;
  if (plan.diskSpace.state !== "sufficient") return noSpace(plan);
  const backup = await backUp(world, toMigrate);
  if (!backup.ok) return backupFailed(backup);
  const { backupPath } = backup;

  watcher.onProgress({ step: "checking" });
  let given: GivenIdentity[] = [];
  const skippedStale: string[] = [];
  const failed: EntryIdentityMigrationResult["failed"] = [];
  // Read once, before any identity is given out, so that `newIdentityOf` can ask for each file
  // whether its identity is already in use.
  const occupancy = await occupancyForProof(root, world.folderToType);
  const prepared = await inPortions(toMigrate, (record) =>
    prepareIdentity(root, record, giveIdentity, newIdentityOf(record, world.expect.world_uid, occupancy)),
  );
  // The results stand in the order of `toMigrate`, which is what the index relies on. Stale files
  // are passed over, while a fault ends the loop. Of ready, stale, failed, ready, the first is
  // given its identity, the next two are reported, and the fourth appears in no list. The world
  // cannot be marked complete then, because `failed` is not empty.
  for (const [index, outcome] of prepared.entries()) {
    const record = toMigrate[index]!;
    if (outcome.status === "ready") given.push({ record, ...outcome });
    else if (outcome.status === "stale") skippedStale.push(record.relativePath);
    else {
      // As a run that stops at a fault: what lies behind it waits for the next one.
      failed.push({ relativePath: record.relativePath, message: outcome.message });
      break;
    }
  }

  // Each pass either returns or takes one file out of `given`, so the loop ends. With three files
  // of which one was changed, the first pass lands nothing and the second lands two.
  for (;;) {
    // Anything left over rules out completion, so the costly reading of the whole world is spared.
    // After a file went stale this is false on the next pass, and a manifest planned on the pass
    // before is dropped with it.
    const isResolved = [failed, skippedStale, blockers, scanProblems].every((left) => left.length === 0);
    const completion = isResolved ? await planCompletion(world, given) : null;
    const manifest = completion?.write ?? null;
    // The manifest goes into the same landing as the objects. Written apart, a crash between the
    // two could leave a mark without the identities that it vouches for.
    const writes = [...given.map(({ write }) => write), ...(manifest ? [manifest] : [])];
    const landing = await landWatched(root, writes, watcher);
    if (landing.outcome === "stopped") return stopped(backupPath);

    // A changed manifest is not passed over like an object. It falls through to the failure below,
    // since the plan was made for the manifest as it was.
    if (landing.outcome === "target-changed" && landing.relativePath !== MANIFEST_RELATIVE_PATH) {
      // Somebody saved it while the others were being written to the disk. It stays theirs.
      const { relativePath } = landing;
      skippedStale.push(relativePath);
      given = given.filter(({ record }) => record.relativePath !== relativePath);
      continue;
    }
    // The sort works on `skippedStale` itself. That does no harm, as the messages only count the
    // list.
    const left = { backupPath, skippedStale: skippedStale.sort(byCodeUnits) };
    if (landing.outcome !== "landed") {
      const relativePath = "relativePath" in landing ? landing.relativePath : ".";
      const message = "message" in landing ? landing.message : "the file does not hold what was written";
      // `failed` holds one entry at most, because the preparation ends at its first fault. The
      // landing's fault takes its place, or becomes the first entry of an empty list.
      failed.splice(0, 1, { relativePath, message });
      // With these two outcomes the whole change is on record and will be finished when the world
      // is next opened, so the message must not say that nothing was written. With the others it
      // counts 0 objects. Either way `migrated` stays empty, as nothing is known to have landed.
      const isRecorded = landing.outcome === "interrupted" || landing.outcome === "landed-bytes-differ";
      return {
        ok: false,
        reason: "incomplete",
        message: isRecorded
          ? "The migration was interrupted while its files were being replaced. Tavro recorded the whole change and will finish it when this world is next opened. The backup folder is untouched."
          : describeOutcome(0, skippedStale, failed, blockers),
        failed,
        ...left,
      };
    }

    const migrated = given.map(({ record, objectUid }) => ({ relativePath: record.relativePath, objectUid }));
    await afterOneFileLanding(
      root,
      migrated.map(({ relativePath }) => relativePath),
    );
    // `completion` is null when something was left over. A problem of null also covers a world
    // that was complete before and only repaired, so a run can be complete while `markerAdvanced`
    // is false.
    const isComplete = completion !== null && completion.problem === null;
    const changed = writes.map(({ relativePath }) => relativePath);
    // Stale files and blockers make a run incomplete but not a failure: one object written beside
    // four blockers gives `ok: true` with the reason `incomplete`. Only a fault, or a manifest
    // that refused the mark, makes `ok` false.
    return {
      ok: failed.length === 0 && !completion?.recordFailed,
      ...(!isComplete && { reason: "incomplete" as const }),
      message: completion?.problem ?? describeOutcome(migrated.length, skippedStale, failed, blockers),
      migrated,
      failed,
      markerAdvanced: manifest !== null,
      ...left,
      ...(changed.length > 0 && { git: await commit(root, changed) }),
    };
  }
}

type PreparedIdentity =
  | { status: "ready"; objectUid: string; write: PreparedWrite }
  /** The file is no longer the one that the plan was made from. */
  | { status: "stale" }
  | { status: "failed"; message: string };

/**
 * Another computer that has the same file gives it the same identity. So a sync finds one entry there and not two, and a
 * collaborator's proposal finds the entry that it is for.
 */
export function newIdentityOf(
  { relativePath, contentHash }: ObjectIdentityRecord,
  worldUid: string,
  { holdersOf, reservedBy }: IdentityOccupancy,
): string {
  // The same world, path and content give the same identity wherever this runs, which is why the
  // content hash of the plan is used and no time or chance.
  const uid = objectUidOfFile(worldUid, relativePath, contentHash ?? "");
  // An identity that some object holds, or that is reserved, must not be given twice. Say
  // `untitled.md` got one and was renamed to `oak.md`: a new `untitled.md` with the old text
  // derives the same identity, finds it held and gets a generated one.
  return holdersOf(uid).length === 0 && !reservedBy(uid) ? uid : generateObjectUid();
}

/** Reads the file again and gives it its line. Writes nothing. */
export async function prepareIdentity(
  root: string,
  { relativePath, kind, contentHash }: ObjectIdentityRecord,
  give: typeof giveIdentity,
  objectUid: string,
): Promise<PreparedIdentity> {
  let bytes: Buffer | null;
  try {
    bytes = await readEntryFileBytes(root, relativePath);
  } catch (error) {
    // A file that cannot be read counts as a fault, which ends the preparation, and not as stale,
    // which would only pass it over.
    return { status: "failed", message: messageOf(error) };
  }
  // A file that is gone is treated like one that changed. The hash must be that of the plan,
  // because the identity was derived from it and the person approved that text.
  if (bytes === null || entryByteHash(bytes.toString("utf8")) !== contentHash) return { status: "stale" };
  const edit = give(bytes, kind, objectUid);
  return edit.ok
    ? { status: "ready", objectUid, write: replacing(relativePath, bytes, edit.bytes) }
    : { status: "failed", message: edit.detail };
}

interface Completion {
  /** The manifest that says so; null when it must not, or says so already. */
  write: PreparedWrite | null;
  /** Why the world cannot be marked complete, in words. */
  problem: string | null;
  /**
   * True only when the world was proven complete and the manifest still could not take the mark.
   * It turns `ok` to false although the objects landed.
   */
  recordFailed: boolean;
}

/** Proves that the world is complete once these files have landed, and then plans the record of it. */
async function planCompletion(world: MigratingWorld, given: readonly GivenIdentity[]): Promise<Completion> {
  const { root, expect } = world;
  // Nothing has landed yet, so the files in `given` still lack their line on the disk. Their paths
  // and hashes go along so that the check can count them as done.
  const check = await verifyCompletionOnDisk(
    world,
    new Map(given.map(({ record }) => [record.relativePath, record.contentHash])),
  );
  if (!check.complete) return { write: null, problem: describeUnfinished(check), recordFailed: false };

  // When it cannot be read here, it cannot be read on the next line either, which says so.
  const before = await readPlainFile(manifestPath(root)).catch(() => Buffer.alloc(0));
  const next = await manifestWithMigration(root, IDENTITY_MIGRATION_OBJECTS, expect);
  if (next.ok) {
    const after = Buffer.from(worldFileText(next.manifest));
    // The manifest is only planned here and lands with the objects. The old bytes go along so that
    // a save by somebody else in between is noticed.
    return { write: replacing(MANIFEST_RELATIVE_PATH, before, after), problem: null, recordFailed: false };
  }
  // A world that was complete once and was only repaired.
  if (next.reason === "would-lower" && next.current >= IDENTITY_MIGRATION_OBJECTS) {
    // The level is already recorded, so there is nothing to raise. With no problem given either,
    // the run counts as complete.
    return { write: null, problem: null, recordFailed: false };
  }
  // Put together before the landing but shown only after it succeeded, which is why it can speak
  // of identities already written. The refusal keeps back the manifest alone, and the objects land
  // all the same.
  const problem = `Every object was given an identity, but this world could not be marked complete: ${sentence(describeRecordFailure(next))} The identities already written are valid and nothing was rolled back. The backup folder is untouched. Check what would change and run it again to record completion.`;
  return { write: null, problem, recordFailed: true };
}

// ---- The backup --------------------------------------------------------------------------------------------

function backUp({ root, now, watcher }: MigratingWorld, records: readonly ObjectIdentityRecord[]) {
  // The manifest is copied in every case, also when it turns out later that it will not be
  // written, because that is not known until the texts are prepared.
  const paths = [MANIFEST_RELATIVE_PATH, ...records.map(({ relativePath }) => relativePath)];
  return createVerifiedBackup(root, BACKUP_PREFIX + stampOf(now), paths, watcher);
}

// ---- The last check ----------------------------------------------------------------------------------------

export type CompletionCheck =
  | { complete: true; unresolved: [] }
  | {
      complete: false;
      reason: "not-eligible" | "world-changed" | "scan-problem" | "entries-unresolved";
      /**
       * What it holds depends on the reason: a whole sentence for `not-eligible`, a phrase for
       * `world-changed`, a folder with its fault for `scan-problem`, and relative paths for
       * `entries-unresolved`.
       */
      unresolved: string[];
    };

/** `landing` are the files that are about to get their identity, each with the text it was given to. */
export async function verifyCompletionOnDisk(
  { root, folderToType, locations, expect }: Omit<MigratingWorld, "now" | "watcher">,
  landing: ReadonlyMap<string, string | undefined> = new Map(),
): Promise<CompletionCheck> {
  // The answer in the plan may be out of date by now, as copying and preparing take time in which
  // other programs can act.
  const eligibility = await checkMigrationEligibility(root, locations);
  if (!eligibility.ok) {
    return { complete: false, reason: "not-eligible", unresolved: [eligibility.message] };
  }
  if (eligibility.worldUid !== expect.world_uid) {
    const unresolved = ["the world was given a different identity"];
    return { complete: false, reason: "world-changed", unresolved };
  }
  // Scans the whole world and not just the planned files, so an object that was added since the
  // plan without an identity is found too.
  const { records, scanProblems } = await scanObjectIdentity(root, folderToType);
  // A folder that could not be read may hold objects without an identity, so nothing can be proven
  // about the world.
  if (scanProblems.length > 0) {
    const unresolved = scanProblems.map(({ folder, reason }) => `${folder} could not be read (${reason})`);
    return { complete: false, reason: "scan-problem", unresolved };
  }
  // An object is settled if it has its identity on the disk, or if the text found there is exactly
  // the one that is about to get it. A file saved since then has another hash and stays
  // unresolved. The test for `undefined` is needed because `landing.get` gives `undefined` for a
  // path that is not landing, which would equal a missing hash and let the object pass.
  const unresolved = records
    .filter(
      ({ state, relativePath, contentHash }) =>
        state !== "identified" && (contentHash === undefined || landing.get(relativePath) !== contentHash),
    )
    .map(({ relativePath }) => relativePath)
    .sort(byCodeUnits);
  return unresolved.length > 0
    ? { complete: false, reason: "entries-unresolved", unresolved }
    : { complete: true, unresolved: [] };
}

// ---- Sentences ---------------------------------------------------------------------------------------------

function sentence(phrase: string): string {
  // Some refusals end in a full stop and some do not, and this keeps the stop from being doubled
  // or missing.
  return phrase.endsWith(".") ? phrase : `${phrase}.`;
}

export function describeUnfinished({
  reason,
  unresolved,
}: Extract<CompletionCheck, { complete: false }>): string {
  const firstThree = unresolved.slice(0, 3);
  switch (reason) {
    case "not-eligible":
      // The first item is itself the sentence that explains the refusal, so no punctuation follows
      // it here.
      return `The entries that were written keep their identities, but this world can no longer be marked complete: ${unresolved[0]} Nothing was rolled back. Check what would change and run it again.`;
    case "scan-problem":
      return `Part of this world could not be read, so Tavro cannot verify it is finished: ${firstThree.join("; ")}. Everything already written keeps its identity and nothing was rolled back. Fix the folder problem, then check what would change and run it again.`;
    case "world-changed":
      return "The entries that were written keep their identities, but the world was given a different identity while migration was running, so completion was not recorded. Check what would change and run it again.";
    case "entries-unresolved": {
      // Five unresolved files give three names and "and 2 more"; three or fewer give the names
      // alone. The verb goes by the whole number and not by the names shown.
      const others = unresolved.length - firstThree.length;
      const more = others > 0 ? ` and ${others} more` : "";
      const have = unresolved.length === 1 ? "still has" : "still have";
      return `The world changed while migration was running, so it was not marked complete: ${firstThree.join(", ")}${more} ${have} no valid identity. Everything already written keeps its identity and nothing was rolled back. Check what would change and run it again to finish.`;
    }
  }
}

/**
 * Gives phrases that start in lower case, to be set behind a colon. Callers pass them through
 * `sentence`, because only some bring their own full stop.
 */
export function describeRecordFailure(refusal: Extract<IdentityMigrationRecording, { ok: false }>): string {
  switch (refusal.reason) {
    case "not-identified":
      return `the world identity file is ${refusal.load.state}`;
    case "would-lower":
      return `already recorded at level ${refusal.current}`;
    case "changed-since-preflight": {
      const { expected, found } = refusal;
      return `the world identity file changed while migration was running (expected world ${expected.world_uid} at level ${expected.identity_migration}, found ${found.world_uid} at level ${found.identity_migration}). Run it again.`;
    }
    case "write-failed":
      return refusal.message;
  }
}

/**
 * Joins only the parts that apply. One written and one stale give "1 object given an identity; 1
 * skipped because it changed while migration was running." The count of written objects is there
 * even when it is 0.
 */
export function describeOutcome(
  written: number,
  stale: readonly string[],
  failed: readonly unknown[],
  blockers: readonly unknown[],
): string {
  const parts = [`${counted(written, "object")} given an identity`];
  if (stale.length > 0) {
    const they = stale.length === 1 ? "it" : "they";
    parts.push(`${stale.length} skipped because ${they} changed while migration was running`);
  }
  if (failed.length > 0) parts.push(`${failed.length} could not be written`);
  if (blockers.length > 0) parts.push(`${blockers.length} need attention before this world is complete`);
  return `${parts.join("; ")}.`;
}
