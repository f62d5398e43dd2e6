/*
 * Carries out the faction migration, after the person has seen and approved its preview.
 *
 * What the disk holds if the process dies or the power fails after each step:
 *
 *   1. The plan is made again under the world's lock and compared with the approved one.   The old world.
 *   2. Every file that will change is copied into a new folder, and each copy compared.    The old world and a backup.
 *   3. Every new text is proved, then written and flushed beside its file.                 The same, and inert files.
 *   4. The files are replaced one by one, the factions first.                              Each file whole, old or new.
 *   5. The report, the marker, one git commit.                                             The new world.
 *
 * There is no recovery record: after a death in step 4 the backup is the way back. Since the factions go first, no
 * membership is ever missing from the world; at worst it is there twice.
 */
import { chmod, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";

import type {
  FactionMigrationOutcome,
  FactionMigrationRunResult,
  PlannedFile,
} from "../../common/history/faction-migration.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { inPortions } from "../base/in-portions.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { syncDirectory, unresolvedRecoveryState, writeFlushed } from "../disk/recovery-records.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import {
  readEntryFile,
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
import { counted } from "./counted.ts";
import { type PreviewOptions, previewWithFiles } from "./faction-preview.ts";
import { rewriteEntry } from "./faction-rewrite.ts";
import { createVerifiedBackup, stampOf } from "./verified-backup.ts";

export const BACKUP_PREFIX = "_faction-organisation-backup-";
export const MIGRATION_COMMIT_MESSAGE = "Migrate faction organisation history";

export interface RunOptions extends PreviewOptions {
  /** The files of the preview that was approved. */
  expectedFileHashes?: readonly PlannedFile[];
}

type Ending = Partial<FactionMigrationRunResult> & { outcome: FactionMigrationOutcome; message: string };

export function runFactionOrganisationMigration(
  root: string,
  folderToType: FolderMap,
  options: RunOptions = {},
): Promise<FactionMigrationRunResult> {
  return withWorldTransaction(root, async () => {
    signalIdentityFilesWritten(root, "the faction/organisation migration ran");
    const time = new Date();
    const reading = await previewWithFiles(root, folderToType, options);
    const ending = (await obstacleOf(root, reading, options)) ?? (await migrateLocked(root, reading, time));
    const { plan } = reading.preview;
    const ok = ending.outcome === "ok" || ending.outcome === "nothing-to-migrate";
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

type Reading = Awaited<ReturnType<typeof previewWithFiles>>;

async function obstacleOf(
  root: string,
  { preview, world }: Reading,
  options: RunOptions,
): Promise<Ending | null> {
  const { plan, files, message } = preview;
  const permission = await systemWriteAllowed(root, "migration:faction-organisation");
  if (!permission.allowed) return { outcome: "blocked", message: permission.reason };
  if (plan.blockers.length > 0) return { outcome: "blocked", message };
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
  const staleFiles = differingPaths(files, options.expectedFileHashes ?? files);
  if (staleFiles.length === 0) return null;
  return {
    outcome: "stale-preflight",
    message:
      "The world changed since the migration was previewed. Nothing was changed; run the preview again.",
    staleFiles,
  };
}

function differingPaths(planned: readonly PlannedFile[], approved: readonly PlannedFile[]): string[] {
  const hashes = (files: readonly PlannedFile[]) =>
    new Map(files.map((file) => [file.relativePath, file.sha256]));
  const [a, b] = [hashes(planned), hashes(approved)];
  return [...new Set([...a.keys(), ...b.keys()])].filter((path) => a.get(path) !== b.get(path)).sort();
}

async function migrateLocked(root: string, reading: Reading, time: Date): Promise<Ending> {
  const { plan, files } = reading.preview;
  const changedFiles = files.map(({ relativePath }) => relativePath);
  const backupName = BACKUP_PREFIX + stampOf(time);
  const backup = await createVerifiedBackup(root, backupName, changedFiles);
  if (!backup.ok) return { outcome: "backup-failed", message: backup.message };
  const { backupPath } = backup;

  const failure = await replaceAll(root, reading, backupName);
  if (failure) return { ...failure, backupPath };
  const { tenuresToCreate, rolesToCreate, factionFilesChanged } = plan.counts;
  return {
    outcome: "ok",
    message: `Migrated ${counted(tenuresToCreate, "tenure")} into ${counted(rolesToCreate, "role")} across ${counted(factionFilesChanged, "faction file")}.`,
    changedFiles,
    backupPath,
    ...(await recordRun(root, { plan, time, backupName, changedFiles })),
  };
}

// ---- Replacing ---------------------------------------------------------------------------------------------

interface Staged {
  path: string;
  target: string;
  temporary: string;
}

/** Null when every file is replaced. */
async function replaceAll(
  root: string,
  { preview, files }: Reading,
  backupName: string,
): Promise<Ending | null> {
  const texts = new Map<string, string>();
  for (const planned of [...preview.plan.factions, ...preview.plan.characterChanges]) {
    const path = planned.relativePath;
    const rewritten = rewriteEntry(files.get(path)!, planned);
    if ("problem" in rewritten) {
      return { outcome: "verification-failed", message: `${path}: ${rewritten.problem}`, failedPath: path };
    }
    texts.set(path, rewritten.text);
  }

  const staged: Staged[] = [];
  try {
    return (
      (await stageAll(root, texts, staged)) ??
      // As late as can be: the backup and the staging both take time.
      (await driftRefusal(root, preview.files)) ??
      (await publishAll(root, staged, backupName))
    );
  } finally {
    await inPortions(staged, ({ temporary }) => rm(temporary, { force: true }).catch(() => {}));
  }
}

/** Notes each file in `staged` before it is written, so that half a file is tidied away too. */
async function stageAll(
  root: string,
  texts: ReadonlyMap<string, string>,
  staged: Staged[],
): Promise<Ending | null> {
  for (const [path, text] of texts) {
    try {
      const target = resolveInsideRoot(root, path);
      const temporary = `${target}.faction-migration-${process.pid}-${Date.now()}`;
      staged.push({ path, target, temporary });
      await writeFlushed(temporary, text);
      if ((await readFile(temporary, "utf8")) !== text)
        throw new Error("staged file did not read back identically");
      // Not every disk has access rights to keep.
      await chmod(temporary, (await stat(target)).mode & 0o777).catch(() => {});
    } catch (error) {
      return { outcome: "prepare-failed", message: `${path}: ${messageOf(error)}`, failedPath: path };
    }
  }
  return null;
}

/** The files are one record together, so one that changed stops them all. */
async function driftRefusal(root: string, planned: readonly PlannedFile[]): Promise<Ending | null> {
  const now = await inPortions(planned, async ({ relativePath }) => {
    const text = await readEntryFile(root, relativePath).catch(() => null);
    return { relativePath, sha256: text === null ? "" : entryByteHash(text) };
  });
  const staleFiles = differingPaths(planned, now);
  if (staleFiles.length === 0) return null;
  return {
    outcome: "stale-preflight",
    message: "Files changed while the migration was preparing. Nothing was changed; run the preview again.",
    staleFiles,
  };
}

async function publishAll(
  root: string,
  staged: readonly Staged[],
  backupName: string,
): Promise<Ending | null> {
  for (const [index, { path, target, temporary }] of staged.entries()) {
    try {
      await renamePatiently(temporary, target);
    } catch {
      return rollBack(root, staged.slice(0, index), backupName, path);
    }
    // So the factions are on the disk before the first character loses a row.
    const folder = dirname(target);
    const next = staged[index + 1];
    if (!next || dirname(next.target) !== folder) await syncDirectory(folder);
  }
  return null;
}

async function rollBack(
  root: string,
  replaced: readonly Staged[],
  backupName: string,
  failedPath: string,
): Promise<Ending> {
  const restored: string[] = [];
  const failed: { relativePath: string; message: string }[] = [];
  for (const { path } of replaced) {
    try {
      await writeEntryFileBytes(root, path, await readFile(join(root, backupName, path)));
      restored.push(path);
    } catch (error) {
      failed.push({ relativePath: path, message: messageOf(error) });
    }
  }
  const facts = { failedPath, rollback: { attempted: true as const, restored, failed } };
  if (failed.length === 0) {
    const message = `Migration failed writing ${failedPath}. Every file already written was restored from the verified backup; the world is unchanged.`;
    return { outcome: "write-failed-rolled-back", message, ...facts };
  }
  const message = `Migration failed writing ${failedPath} and ${failed.length} file(s) could NOT be restored automatically. Restore them by hand from ${backupName} before editing this world.`;
  return { outcome: "write-failed-rollback-incomplete", message, ...facts };
}

// ---- Afterwards --------------------------------------------------------------------------------------------

/** The world is right by now, and no failure here takes that back. */
async function recordRun(root: string, run: CompletedRun): Promise<Partial<FactionMigrationRunResult>> {
  const written: string[] = [];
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
  const reportPath = (await write("report", path, buildReport(run))) ? path : undefined;
  const markerWritten = await write("marker", MARKER_PATH, markerText(run, reportPath));
  const git = await commitPaths(root, [...run.changedFiles, ...written], MIGRATION_COMMIT_MESSAGE).catch(
    (error: unknown) => ({ committed: false, reason: messageOf(error) }),
  );
  return { ...(reportPath && { reportPath }), markerWritten, git };
}
