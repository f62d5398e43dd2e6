import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { publishExclusively } from "../disk/landing.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";

/**
 * `NOTE.MD` is an entry, and is saved as `NOTE.md`. On a disk that tells the two apart that would be another file, and no
 * save could reach the one that is shown. So it gets its usual ending before anybody reads it.
 */
export async function lowerEntryFileEndings(root: string, folderToType: FolderMap): Promise<void> {
  for (const folder of Object.keys(folderToType)) {
    try {
      const path = resolveInsideRoot(root, folder);
      const names = await readdir(path);
      for (const name of names.filter((one) => /\.md$/i.test(one) && !one.endsWith(".md"))) {
        const usualName = `${name.slice(0, -3)}.md`;
        if (names.includes(usualName)) continue;
        await withWorldTransaction(root, () => publishExclusively(join(path, name), join(path, usualName)));
      }
    } catch {
      // Most types have no folder yet, some folders may only be read, and some disks take both names for one.
    }
  }
}
