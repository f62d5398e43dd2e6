/**
 * Windows refuses to rename or replace a file while another program has it open, and a virus scanner or an indexer opens
 * every file that was just written. It lets go within moments, so the rename is tried again.
 */
import fs from "node:fs";

const PAUSES_MS = [10, 20, 40, 80, 150, 300, 400, 500, 500];

/** Use it for every rename of a file that holds a person's work. After two seconds it throws the system's own error. */
export async function renamePatiently(from: string, to: string, platform = process.platform): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      // One step of the file system, which Node's threads would make several times as long.
      return fs.renameSync(from, to);
    } catch (error) {
      const pause = PAUSES_MS[attempt];
      if (pause === undefined || !isHeld(error, platform)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/** Elsewhere a refusal is meant, and only a folder shared from Windows is ever busy. */
function isHeld(error: unknown, platform: NodeJS.Platform): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "EBUSY" || (platform === "win32" && (code === "EPERM" || code === "EACCES"));
}
