/*
 * Files that a save had staged when the process was killed, before any record named them. No opening of the world has a use
 * for them, and nobody else takes them away.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { removePatiently } from "../base/patient-rename.ts";
import { readPlainFile } from "../base/plain-files.ts";
import { keepRivalVersion } from "./landing.ts";
import { TRASH_DIR } from "./real-place.ts";
import { unresolvedRecoveryState } from "./recovery-records.ts";
import { type StagedName, stagedNameOf } from "./staged-temp-names.ts";
import { withWorldTransaction } from "./world-transaction.ts";

/** Until then it may belong to a save that another computer makes at this moment. */
const LEFT_AFTER_MS = 60 * 60 * 1000;

export async function removeStagingLeftovers(root: string, now = Date.now()): Promise<void> {
  const left = (await stagedFilesIn(root)).filter(({ stagedAt }) => now - stagedAt > LEFT_AFTER_MS);
  if (left.length === 0) return;
  await withWorldTransaction(root, async () => {
    if ((await unresolvedRecoveryState(root)).state !== "none") return;
    for (const { folder, name, destination, isFormer } of left) {
      const [file, live] = [join(folder, name), join(folder, destination)];
      try {
        // What stood there before is worth keeping, should another program have written it.
        if (isFormer && !(await holdTheSame(file, live))) await keepRivalVersion(file, live, destination);
        else await removePatiently(file);
      } catch (error) {
        console.warn(`[devadidov] ${file}, which an interrupted save left, could not be removed:`, error);
      }
    }
  });
}

async function stagedFilesIn(folder: string): Promise<(StagedName & { folder: string; name: string })[]> {
  // A folder that is closed to the person is left as it is.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = entries.map(async (entry) => {
    const { name } = entry;
    if (entry.isDirectory()) {
      // Git's files are many, and no save stages anything among them.
      return name.startsWith(".") && name !== TRASH_DIR ? [] : stagedFilesIn(join(folder, name));
    }
    const staged = entry.isFile() ? stagedNameOf(name) : null;
    return staged ? [{ ...staged, folder, name }] : [];
  });
  return (await Promise.all(found)).flat();
}

async function holdTheSame(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((file) => readPlainFile(file).catch(() => null)),
  );
  return Boolean(first && second?.equals(first));
}
