/**
 * Whether a world is as it was when it was last read. A look at each of its files would tell as well, and takes longer in a
 * large world than all else that a question waits for.
 */
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";

import type { FolderMap } from "../../formats/entry-file-format.ts";
import {
  firstDifference,
  foldersToWatch,
  takeFingerprint,
  watchFolder,
} from "../../world/occupancy/occupancy-places.ts";

export interface WorldWatch {
  /** Once it answers false, it always does. */
  isUnchanged(): Promise<boolean>;
  close(): void;
}

/** Begin it before the world is read. */
export function watchWorld(root: string, folderToType: FolderMap): WorldWatch {
  let isAsItWas = true;
  const noteChange = () => void (isAsItWas = false);
  const watches = foldersToWatch(root, folderToType).flatMap((folder) => {
    try {
      return watchFolder(join(root, folder), noteChange, noteChange);
    } catch {
      noteChange();
      return [];
    }
  });
  const fingerprint = takeFingerprint(root, folderToType);
  return {
    async isUnchanged() {
      // Lets in what the system holds ready. The first turn may have begun before the last of it.
      await nextTurn();
      await nextTurn();
      return isAsItWas && firstDifference(fingerprint, takeFingerprint(root, folderToType)) === null;
    },
    close() {
      noteChange();
      for (const watch of watches) watch.close();
    },
  };
}
