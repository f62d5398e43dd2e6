/*
 * Carries out the faction migration, after the person has seen and approved its preview.
 *
 * What the disk holds if the process dies or the power fails after each step:
 *
 *   1. The plan is made again under the world's lock and compared with the approved one.   The old world.
 *   2. Every file that will change is copied into a new folder, and each copy compared.    The old world and a backup.
 *   3. Every new text is proved, then written and flushed beside its file.                 The same, and inert files.
 *   4. All files land together.                                                            The old world or the new one: an
 *                                                                                          interrupted landing is finished
 *                                                                                          when the world is next opened.
 *   5. The report, the marker, one git commit.                                             The new world.
 *
 * When a file cannot be replaced in step 4 while we still run, the landing is called off and the others are put back from
 * the backup.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { counted } from "../../common/display-words.ts";
import type {
  FactionMigrationOutcome,
  FactionMigrationRunResult,
  PlannedFile,
} from "../../common/history/faction-migration.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { inPortions } from "../base/in-portions.ts";
import { removePatiently } from "../base/patient-rename.ts";
import { giveWay } from "../base/quick-work.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import type { PreparedWrite } from "../disk/persistence-types.ts";
import {
  clearRecoveryIntent,
  listRecoveryIntentPaths,
  readRecoveryIntent,
  unresolvedRecoveryState,
} from "../disk/recovery-records.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import {
  readEntryFile,
  readEntryFileBytes,
  resolveInsideRoot,
  writeEntryFile,
  writeEntryFileBytes,
} from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { commitPaths } from "../git/repository.ts";
import {
  buildReport,
  type CompletedRun,
  MARKER_PATH,
  markerText,
  reportPathAt,
} from "./faction-migration-records.ts";
import { checkPlanInvariants, checkPlannedOrganisationIsWellFormed } from "./faction-plan.ts";
import { type PreviewOptions, previewWithFiles } from "./faction-preview.ts";
import { rewriteEntry } from "./faction-rewrite.ts";
import { landWatched, type MigrationWatcher, replacing, STOPPED, UNWATCHED } from "./migration-watch.ts";
import { createVerifiedBackup, stampOf } from "./verified-backup.ts";

/**
 * The stamp of the run follows. The folder lies in the world's root, beside the entries it was
 * copied from.
 */
export const BACKUP_PREFIX = "_faction-organisation-backup-";
export const MIGRATION_COMMIT_MESSAGE = "Migrate faction organisation history";

/**
 * Both fields may be left out. Without expectedFileHashes the run compares its plan with nothing
 * and goes ahead, so a caller that needs an approval has to insist on it before calling.
 */
export interface RunOptions extends PreviewOptions {
  /** The files of the preview that was approved. */
  expectedFileHashes?: readonly PlannedFile[];
  watcher?: MigrationWatcher;
}

/**
 * What a step has to say about how the run ended. Only the outcome and the message are required,
 * and runFactionOrganisationMigration fills in the rest.
 */
type Ending = Partial<FactionMigrationRunResult> & { outcome: FactionMigrationOutcome; message: string };

export function runFactionOrganisationMigration(
  root: string,
  folderToType: FolderMap,
  options: RunOptions = {},
): Promise<FactionMigrationRunResult> {
  // The lock is held from the reading to the commit, so the plan that is checked is also the one
  // that is carried out. The functions below that write rely on being called inside it.
  return withWorldTransaction(root, async () => {
    // Sent before the outcome is known, so it also goes out for a run that changes nothing.
    signalIdentityFilesWritten(root, "the faction/organisation migration ran");
    // One time for the whole run: the names of the backup and the report, and the date in the
    // marker, all come from it.
    const time = new Date();
    const { watcher = UNWATCHED } = options;
    watcher.onProgress({ step: "checking" });
    const reading = await previewWithFiles(root, folderToType, options);
    // migrateLocked starts only when obstacleOf has answered null. Until then nothing in the
    // world's entries has been written.
    const ending =
      (await obstacleOf(root, reading, options)) ?? (await migrateLocked(root, reading, time, watcher));
    const { plan } = reading.preview;
    const ok = ending.outcome === "ok" || ending.outcome === "nothing-to-migrate";
    // The ending is spread last, so whatever it carries replaces these defaults. A blocked run
    // thus reports no changed files, and a stale one brings its own list.
    return {
      ok,
      plan,
      blockers: plan.blockers,
      changedFiles: [],
      staleFiles: [],
      markerWritten: false,
      ...ending,
    };
  });
}

/**
 * The preview with the plan, together with the world and the file texts it was made from. The
 * rewriting uses these same texts and does not read the files a second time.
 */
type Reading = Awaited<ReturnType<typeof previewWithFiles>>;

/**
 * Null when the run may go on. The order decides which answer a person gets: a world with nothing
 * to migrate is told so even if an earlier save is unfinished or the approval is old, since
 * nothing would be written anyway.
 */
async function obstacleOf(
  root: string,
  { preview, world }: Reading,
  options: RunOptions,
): Promise<Ending | null> {
  const { plan, files, message } = preview;
  const permission = await systemWriteAllowed(root, "migration:faction-organisation");
  if (!permission.allowed) return { outcome: "blocked", message: permission.reason };
  if (plan.blockers.length > 0) return { outcome: "blocked", message };
  // Checks the plan against the world it was made from, then the planned roles and tenures by
  // themselves. The first fault ends the run.
  const fault = checkPlanInvariants(world, plan) ?? checkPlannedOrganisationIsWellFormed(plan);
  if (fault !== null) return { outcome: "invariant-failed", message: fault };
  if (files.length === 0) return { outcome: "nothing-to-migrate", message };

  // Recovery finishes a save only over the bytes that it expects, and would keep the world closed over ours.
  if ((await unresolvedRecoveryState(root)).state !== "none") {
    return {
      outcome: "blocked",
      message:
        "An earlier save of this world was interrupted and is not finished yet, so nothing was changed. Open the world again to finish it, then run the preview again.",
    };
  }
  // Without an approval the plan is compared with itself, which finds no difference.
  const staleFiles = differingPaths(files, options.expectedFileHashes ?? files);
  if (staleFiles.length === 0) return null;
  return {
    outcome: "stale-preflight",
    message:
      "The world changed since the migration was previewed. Nothing was changed; run the preview again.",
    staleFiles,
  };
}

/**
 * Every path whose hash is not the same on both sides, sorted. If the plan has a and c, the
 * approval has a and b, and the hash of a is equal, the answer is b and c: a path that one side
 * lacks gives undefined there and so differs.
 */
function differingPaths(planned: readonly PlannedFile[], approved: readonly PlannedFile[]): string[] {
  const hashes = (files: readonly PlannedFile[]) =>
    new Map(files.map((file) => [file.relativePath, file.sha256]));
  const [a, b] = [hashes(planned), hashes(approved)];
  return [...new Set([...a.keys(), ...b.keys()])].filter((path) => a.get(path) !== b.get(path)).sort();
}

async function migrateLocked(
  root: string,
  reading: Reading,
  time: Date,
  watcher: MigrationWatcher,
): Promise<Ending> {
  const { plan, files } = reading.preview;
  // A stop this early leaves no backup folder, so no backupPath is reported.
  if (watcher.stop.aborted) return { outcome: "stopped", message: STOPPED };
  const changedFiles = files.map(({ relativePath }) => relativePath);
  const backupName = BACKUP_PREFIX + stampOf(time);
  // Comes before any replacing, because rollBack takes the old bytes from this folder.
  const backup = await createVerifiedBackup(root, backupName, changedFiles, watcher);
  if (!backup.ok) {
    const { message, stoppedAt } = backup;
    // stoppedAt is what tells a stop from a failure. It is passed on as the backupPath, so the
    // person learns where the copies made so far are.
    return stoppedAt === undefined
      ? { outcome: "backup-failed", message }
      : { outcome: "stopped", message, backupPath: stoppedAt };
  }
  const { backupPath } = backup;

  const failure = await replaceAll(root, reading, backupName, watcher);
  // The backup is kept after a failure as well, and its path goes with every ending from here on.
  if (failure) return { ...failure, backupPath };
  const { tenuresToCreate, rolesToCreate, factionFilesChanged } = plan.counts;
  // recordRun is awaited inside this result, so the report, the marker and the commit come only
  // after all files are replaced.
  return {
    outcome: "ok",
    message: `Migrated ${counted(tenuresToCreate, "tenure")} into ${counted(rolesToCreate, "role")} across ${counted(factionFilesChanged, "faction file")}.`,
    changedFiles,
    backupPath,
    ...(await recordRun(root, { plan, time, backupName, changedFiles })),
  };
}

// ---- Replacing ---------------------------------------------------------------------------------------------

/** Null when every file is replaced. */
async function replaceAll(
  root: string,
  { preview, files }: Reading,
  backupName: string,
  watcher: MigrationWatcher,
): Promise<Ending | null> {
  // Every text is worked out before the landing begins. A problem in the last file therefore ends
  // the run while all entries are still as they were.
  const writes: PreparedWrite[] = [];
  // Factions come first and characters after them. The same order later serves to find the file
  // that failed.
  for (const planned of [...preview.plan.factions, ...preview.plan.characterChanges]) {
    const path = planned.relativePath;
    const file = files.get(path)!;
    const rewritten = rewriteEntry(file, planned);
    if ("problem" in rewritten) {
      return { outcome: "verification-failed", message: `${path}: ${rewritten.problem}`, failedPath: path };
    }
    // Carries the old bytes as well as the new ones, so that a file which changed since the
    // reading can be noticed.
    writes.push(replacing(path, Buffer.from(file.text), Buffer.from(rewritten.text)));
    await giveWay();
  }

  const landing = await landWatched(root, writes, watcher);
  // There is no default on purpose of the types: each outcome returns, so under strict null checks
  // a new outcome that is not handled here fails to compile.
  switch (landing.outcome) {
    case "landed":
      return null;
    case "stopped":
      return { outcome: "stopped", message: STOPPED };
    case "target-changed":
      return {
        outcome: "stale-preflight",
        message:
          "Files changed while the migration was preparing. Nothing was changed; run the preview again.",
        staleFiles: await driftedFiles(root, preview.files, landing.relativePath),
      };
    case "stage-failed":
    case "create-claimed":
    case "record-failed": {
      const { message } = landing;
      // Not every one of these failures belongs to a single file. Where one does, its path goes
      // into the message and into failedPath.
      if (!("relativePath" in landing)) return { outcome: "prepare-failed", message };
      const { relativePath: failedPath } = landing;
      return { outcome: "prepare-failed", message: `${failedPath}: ${message}`, failedPath };
    }
    case "interrupted": {
      // The first file that the landing did not touch is taken for the one that failed. With the
      // guild and ash to write and only the guild touched, that is ash. If all were touched, the
      // first file is named, so that the message has a path.
      const failed = writes.find(({ relativePath }) => !landing.touchedPaths.includes(relativePath));
      return rollBack(root, writes, backupName, (failed ?? writes[0]!).relativePath);
    }
    case "landed-bytes-differ":
      // The files are in place but one does not hold what was written, so this is undone in the
      // same way as a landing that broke off.
      return rollBack(root, writes, backupName, landing.relativePath);
  }
}

/** The files are one record together, so one that changed stops them all. */
async function driftedFiles(
  root: string,
  planned: readonly PlannedFile[],
  noticed: string,
): Promise<string[]> {
  // Reads all planned files again, to name each one that changed and not only the one the landing
  // came upon. A file that is gone or cannot be read counts as changed.
  const now = await inPortions(planned, async ({ relativePath }) => {
    const text = await readEntryFile(root, relativePath).catch(() => null);
    return { relativePath, sha256: text === null ? "" : entryByteHash(text) };
  });
  // The noticed file is added in any case, since it may have its old text again by the time of
  // this second look. The set keeps it from being listed twice.
  return [...new Set([...differingPaths(planned, now), noticed])].sort();
}

/**
 * First withdraws the record of the landing, then puts back the files that already hold the new
 * text. It does not throw for a file that fails, but lists it in the result.
 */
async function rollBack(
  root: string,
  writes: readonly PreparedWrite[],
  backupName: string,
  failedPath: string,
): Promise<Ending> {
  const restored: string[] = [];
  const failed: { relativePath: string; message: string }[] = [];
  // Holds the two arrays themselves, so what is pushed into them further down appears in the
  // returned rollback.
  const facts = { failedPath, rollback: { attempted: true as const, restored, failed } };
  try {
    // Must come before the restoring. With the record still there, the next opening would finish
    // the landing over the files that were just put back.
    await callOffLanding(root);
  } catch (error) {
    failed.push({ relativePath: failedPath, message: messageOf(error) });
    const message = `Migration failed writing ${failedPath}. Tavro recorded the whole change and will finish it when this world is next opened. The backup folder is untouched.`;
    // Nothing is restored in this case. The record may still stand, and old files under it would
    // only be replaced again.
    return { outcome: "write-failed-rollback-incomplete", message, ...facts };
  }
  for (const { relativePath, proposedByteHash } of writes) {
    try {
      // What somebody else has written since is theirs.
      const bytes = await readEntryFileBytes(root, relativePath);
      // Restores only files that hold exactly the bytes this run meant to write. That passes over
      // files the landing never reached, which still have their old text, and files that are gone.
      if (bytes === null || sha256OfBytes(bytes) !== proposedByteHash) continue;
      await writeEntryFileBytes(root, relativePath, await readFile(join(root, backupName, relativePath)));
      restored.push(relativePath);
    } catch (error) {
      // One file that fails does not keep the others from being restored.
      failed.push({ relativePath, message: messageOf(error) });
    }
  }
  // Also reached when no file had been replaced yet. Then restored is empty and the world is
  // unchanged all the same.
  if (failed.length === 0) {
    const message = `Migration failed writing ${failedPath}. Every file already written was restored from the verified backup; the world is unchanged.`;
    return { outcome: "write-failed-rolled-back", message, ...facts };
  }
  const message = `Migration failed writing ${failedPath} and ${failed.length} file(s) could NOT be restored automatically. Restore them by hand from ${backupName} before editing this world.`;
  return { outcome: "write-failed-rollback-incomplete", message, ...facts };
}

/** Before the migration there was no record, so whichever is there now is ours. */
async function callOffLanding(root: string): Promise<void> {
  for (const path of await listRecoveryIntentPaths(root)) {
    const record = await readRecoveryIntent(root, path);
    // A record that cannot be read cannot be withdrawn either. The error reaches rollBack, which
    // then leaves all files as they are.
    if (!record.ok) throw new Error(record.reason);
    // The record goes before the staged files. The other way round, a process that died in between
    // would leave a record whose files are missing.
    await clearRecoveryIntent(root, record.intent.transactionUid);
    await inPortions(record.intent.members, ({ tempRelativePath }) =>
      removePatiently(resolveInsideRoot(root, tempRelativePath)).catch(() => {}),
    );
  }
}

// ---- Afterwards --------------------------------------------------------------------------------------------

/** The world is right by now, and no failure here takes that back. */
async function recordRun(root: string, run: CompletedRun): Promise<Partial<FactionMigrationRunResult>> {
  // Collects only what was really written, so the commit is not asked for a report or marker that
  // does not exist.
  const written: string[] = [];
  // Answers false instead of throwing, so a report that fails does not keep the marker from being
  // written.
  const write = async (what: string, path: string, text: string): Promise<boolean> => {
    try {
      await writeEntryFile(root, path, text);
      written.push(path);
      return true;
    } catch (error) {
      console.warn(`[devadidov] faction migration ${what} could not be written: ${messageOf(error)}`);
      return false;
    }
  };
  const path = reportPathAt(run.time);
  // The report comes first because the marker names it. If it failed, the marker is still written,
  // with an empty path.
  const reportPath = (await write("report", path, buildReport(run))) ? path : undefined;
  const markerWritten = await write("marker", MARKER_PATH, markerText(run, reportPath));
  // A commit that throws becomes a reason in the result, and the run still counts as successful.
  // The backup folder is not among the paths handed over.
  const git = await commitPaths(root, [...run.changedFiles, ...written], MIGRATION_COMMIT_MESSAGE).catch(
    (error: unknown) => ({ committed: false, reason: messageOf(error) }),
  );
  return { ...(reportPath && { reportPath }), markerWritten, git };
}
