/**
 * Puts a downloaded pack into a world. Nothing here uses the network.
 *
 * The steps, and what the world holds if the power fails there:
 *   1. All that can refuse the install is asked.       The world as it was.
 *   2. A safety copy of what may be replaced.           The world as it was, and a part of that folder.
 *   3. A fresh world gets its first entry types.        As after any first opening.
 *   4. One save, with the pack's record in it.          The next opening has all of the pack, or none of it.
 */
import { posix, relative, resolve, sep } from "node:path";

import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import type { PackImportAction } from "../../../common/packs/import.ts";
import type { PackInstallOutcome } from "../../../common/packs/installed.ts";
import type { PackSupportChoices } from "../../../common/packs/support.ts";
import { isValidPackUid, isValidPackVersion } from "../../../common/packs/vocabulary.ts";
import { shown } from "../../../common/unknown-values.ts";
import { mayBeSomethingAt } from "../../base/file-presence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import { worldWritePreview } from "../../disk/lineage-fence.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { assetManifestRelativePath } from "../../formats/asset-manifest.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { causeOfRefusal } from "../../saving/refusal-cause.ts";
import {
  ensureSchemasMigrated,
  planSchemaMigration,
  rollbackSchemaMigrationWrites,
} from "../../schemas/schema-migration.ts";
import { PackAlreadyInstalled, requireInstalledPacks } from "../../singletons/installed-packs.ts";
import { loadCachedArchive } from "../cache/cached-archives.ts";
import type { LoadedArchive } from "../format/archive.ts";
import { namespacedPackImagePath } from "../format/picture-paths.ts";
import { picturesBrought } from "../import/classification.ts";
import { landPackImport } from "../import/import-landing.ts";
import { validateForImport } from "../import/import-preview.ts";
import { supportSurface } from "../landing/incoming-support.ts";
import { versionedPaths } from "../landing/pack-members.ts";
import { followedBy, isLeftUnfinished } from "../landing/refused-landing.ts";
import { createVerifiedBackup, discardBackup, type SafetyCopy } from "../landing/safety-copies.ts";

export interface InstallOptions {
  dataFolder: string;
  supportChoices?: PackSupportChoices | undefined;
  now?: Date;
}

/** One at a time in each world: an install that fails takes back the entry types that it gave, and another may need them. */
const installs = createKeyedQueue();

/** Throws when the world's record of its packs cannot be read: that is never taken for "no packs". */
export function installPackFromCache(
  root: string,
  packUid: string,
  version: string,
  action: PackImportAction,
  options: InstallOptions,
): Promise<PackInstallOutcome> {
  return installs.run(resolve(root), () => install(root, packUid, version, action, options));
}

async function install(
  root: string,
  packUid: string,
  version: string,
  action: PackImportAction,
  { dataFolder, supportChoices, now = new Date() }: InstallOptions,
): Promise<PackInstallOutcome> {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) return { kind: "invalid-request" };
  const world = await worldWritePreview(root);
  if (!world.writable) return { kind: "install-failed", message: world.message, restored: true };
  const earlier = (await requireInstalledPacks(root)).installed.find((row) => row.pack_uid === packUid);
  if (earlier) return { kind: "already-installed", installedVersion: shown(earlier.installed_version) };

  const migration = await planSchemaMigration(root);
  const loaded = await loadCachedArchive(
    root,
    { packUid, version, dataFolder },
    async () => migration.schemas,
  );
  if (loaded.kind !== "loaded") return loaded;
  const { archive, record: cached } = loaded;
  const [fault] = validateForImport(archive).errors;
  if (fault) return { kind: "archive-invalid", message: `${fault.rule}: ${fault.message}` };

  const migrationWrites = migration.writes.map((file) => relative(root, file).replaceAll(sep, "/"));
  const surface = await mutationSurface(root, archive);
  const backup = await createVerifiedBackup(root, [...surface, ...migrationWrites], now);
  if (!backup.ok) return { kind: "backup-failed", message: backup.message };
  const { backupDir } = backup;
  const undoMigration = await migrateUndoably(root, migrationWrites, backup);

  const context = { packUid, version, artifactSha256: cached.sha256, installedAt: now.toISOString() };
  const { outcome, decision } = await landPackImport(root, archive, {
    action,
    supportChoices,
    install: context,
  });
  if (outcome.ok) {
    const record = decision?.installRecord();
    if (!record) throw new Error(`${packUid} was saved without its record`);
    return { kind: "installed", record, backupDir, staged: versionedPaths(outcome.results) };
  }
  const { status, error } = outcome;
  if (await isLeftUnfinished(root, outcome)) {
    const unclean =
      "This install did not finish cleanly; Tavro kept its recovery record and will resolve it when this world is next opened.";
    const message = status === "interrupted-recoverable" ? error : followedBy(error, unclean);
    return { kind: "install-interrupted", message, backupDir };
  }

  await undoMigration();
  await discardBackup(backupDir);
  const cause = causeOfRefusal(outcome);
  if (cause instanceof PackAlreadyInstalled) {
    return { kind: "already-installed", installedVersion: cause.installedVersion };
  }
  const message = followedBy(error, "Nothing from this pack was written and nothing was registered.");
  return { kind: "install-failed", message, restored: true };
}

/** Every file that the pack may replace. An entry that lands under a new id replaces none. */
async function mutationSurface(
  root: string,
  { entries, image_paths, manifest, support }: LoadedArchive,
): Promise<string[]> {
  const brought = await picturesBrought(root, manifest["pack_id"]);
  return [
    ...entries.map(({ archive_path }) => archive_path),
    ...image_paths,
    ...image_paths.map((path) => namespacedPackImagePath(shown(manifest["pack_id"]), path)),
    ...image_paths.flatMap((path) => brought.get(path)?.path ?? []),
    assetManifestRelativePath,
    singletonPath("installed-packs"),
    ...supportSurface(support),
  ];
}

/** Gives the world the entry types that it lacks, and answers the way back. */
async function migrateUndoably(
  root: string,
  writes: readonly string[],
  { backupDir, preserved }: SafetyCopy,
): Promise<() => Promise<void>> {
  const contents = async () =>
    JSON.stringify(await inPortions(writes, (path) => hashFileContent(resolve(root, path))));
  const absentFolders = await absentAncestorDirs(root, writes);
  const before = await contents();
  await ensureSchemasMigrated(root);
  const after = await contents();
  return () =>
    withWorldTransaction(root, async () => {
      // Once anybody has changed one of them, all stay: without its marker, the next pass would write over that change.
      if (before === after || after !== (await contents())) return;
      await rollbackSchemaMigrationWrites(root, writes, backupDir, new Set(preserved), absentFolders);
    });
}

/** The folders on the way to these files that are not there, deepest first. */
async function absentAncestorDirs(root: string, paths: readonly string[]): Promise<string[]> {
  const folders = new Set<string>();
  for (const path of paths) {
    for (let folder = posix.dirname(path); folder !== "."; folder = posix.dirname(folder))
      folders.add(folder);
  }
  const absent: string[] = [];
  for (const folder of folders) if (!(await mayBeSomethingAt(resolve(root, folder)))) absent.push(folder);
  return absent.toSorted((a, b) => b.split("/").length - a.split("/").length);
}
