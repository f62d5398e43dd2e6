/** Copies of this computer's files that others are about to replace. Restoring one from the Bin opens its folder. */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { writeFileAtomically } from "../../base/state-files.ts";
import type { DeviceBin } from "./device-bin.ts";

export interface CopyKeeper {
  dataFolder: string;
  deviceBin: Pick<DeviceBin, "trashDeviceFiles">;
}

/** Each time has a folder of its own. */
export function folderForCopies(worldUid: string, now: Date): string {
  return `personal-sync-kept/${worldUid}/${now.toISOString().replaceAll(/[:.]/g, "-")}`;
}

/** Answers where it lies in the data folder. It is for the caller to move it into the Bin. */
export async function writeCopy(
  { dataFolder }: Pick<CopyKeeper, "dataFolder">,
  folder: string,
  path: string,
  content: string | Buffer,
): Promise<string> {
  const copy = `${folder}/${path}`;
  await mkdir(dirname(join(dataFolder, copy)), { recursive: true });
  await writeFileAtomically(join(dataFolder, copy), content);
  return copy;
}
