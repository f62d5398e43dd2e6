import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { isNothingThere } from "../base/file-presence.ts";
import { publishExclusively } from "../disk/landing.ts";
import { repairProblemLocked } from "../disk/recovery-records.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";

/**
 * `NOTE.MD` is an entry, and is saved as `NOTE.md`. On a disk that tells the two apart that would be another file, and no
 * save could reach the one that is shown. So it gets its usual ending before anybody reads it.
 *
 * Answers the folders that the disk does not give out.
 */
export async function lowerEntryFileEndings(root: string, folderToType: FolderMap): Promise<string[]> {
  const closed: string[] = [];
  for (const folder of Object.keys(folderToType)) {
    try {
      const path = resolveInsideRoot(root, folder);
      const names = await readdir(path).catch((error: unknown): string[] => {
        if (isNothingThere(error)) return [];
        console.warn(`[devadidov] ${folder} could not be listed:`, error);
        closed.push(folder);
        return [];
      });
      for (const name of names.filter((one) => /\.md$/i.test(one) && !one.endsWith(".md"))) {
        const usualName = `${name.slice(0, -3)}.md`;
        if (names.includes(usualName)) continue;
        await withWorldTransaction(root, async () => {
          if ((await repairProblemLocked(root)) !== null) return;
          await publishExclusively(join(path, name), join(path, usualName));
        });
      }
    } catch {
      // Some folders may only be read, and some disks take both names for one.
    }
  }
  return closed;
}
