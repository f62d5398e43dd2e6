/**
 * Windows refuses to rename, replace or remove a file while another program has it open, and a virus scanner or an
 * indexer opens every file that was just written. It lets go within moments, so the step is tried again.
 */
import fs from "node:fs";

const PAUSES_MS = [10, 20, 40, 80, 150, 300, 400, 500, 500];

/** Use it for every rename of a file that holds a person's work. After two seconds it throws the system's own error. */
export function renamePatiently(from: string, to: string, platform = process.platform): Promise<void> {
  // One step of the file system, which Node's threads would make several times as long.
  return patiently(() => fs.renameSync(from, to), platform);
}

/** A file that is gone already is as good as removed. */
export function removePatiently(path: string): Promise<void> {
  return patiently(() => {
    try {
      fs.unlinkSync(path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
  });
}

/** The same for any other step that such a program can be in the way of. */
export async function patiently<Result>(
  step: () => Result | Promise<Result>,
  platform = process.platform,
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await step();
    } catch (error) {
      const pause = PAUSES_MS[attempt];
      if (pause === undefined || !isHeld(error, platform)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/**
 * Whether another program has the file open. Outside Windows a refusal is meant, and only a folder shared from there is ever
 * busy.
 */
export function isHeld(error: unknown, platform = process.platform): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "EBUSY" || (platform === "win32" && (code === "EPERM" || code === "EACCES"));
}
