// The copy that a migration makes of every file before it changes one. Each copy is read back and compared byte for byte:
// a backup that is silently short is worse than none, because it is trusted.

import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { messageOf } from "../../common/unknown-values.ts";
import { isSomethingAt } from "../base/file-presence.ts";
import { inPortions } from "../base/in-portions.ts";
import { readPlainFile } from "../base/plain-files.ts";
import { syncDirectory, writeFlushed } from "../disk/recovery-records.ts";
import { type MigrationWatcher, STOPPED, watchedPortions } from "./migration-watch.ts";

/** A time as it can stand in a file name. */
export function stampOf(time: Date): string {
  return time.toISOString().replaceAll(/[:.]/g, "-");
}

/** Into a new folder at the world's root. What a failure leaves of it stays there. */
export async function createVerifiedBackup(
  root: string,
  folderName: string,
  paths: readonly string[],
  watcher: MigrationWatcher,
): Promise<{ ok: true; backupPath: string } | { ok: false; message: string; stoppedAt?: string }> {
  const backupPath = join(root, folderName);
  try {
    if (await isSomethingAt(backupPath)) {
      return { ok: false, message: `backup folder already exists: ${backupPath}` };
    }
    await mkdir(backupPath);
    for (const portion of watchedPortions(watcher, "copying", paths)) {
      const areExact = await inPortions(portion, (path) =>
        copyExactly(join(root, path), join(backupPath, path)),
      );
      const wrong = portion.find((_, index) => !areExact[index]);
      if (wrong !== undefined) return { ok: false, message: `backup verification failed for ${wrong}` };
    }
    if (watcher.stop.aborted) return { ok: false, message: STOPPED, stoppedAt: backupPath };
    // The copies' names must outlast a power cut as well as their contents.
    const folders = new Set([...paths.map((path) => dirname(join(backupPath, path))), backupPath, root]);
    for (const folder of folders) await syncDirectory(folder);
    return { ok: true, backupPath };
  } catch (error) {
    return { ok: false, message: `backup failed: ${messageOf(error)}` };
  }
}

async function copyExactly(from: string, to: string): Promise<boolean> {
  await mkdir(dirname(to), { recursive: true });
  await writeFlushed(to, await readPlainFile(from));
  const [original, copy] = await Promise.all([readPlainFile(from), readPlainFile(to)]);
  return copy.equals(original);
}
