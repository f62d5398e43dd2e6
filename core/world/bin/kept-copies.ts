/** Copies of this computer's files that others are about to replace. Restoring one from the Bin opens its folder. */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { writeFileAtomically } from "../../base/state-files.ts";
import type { DeviceBin } from "./device-bin.ts";

export interface CopyKeeper {
  dataFolder: string;
  deviceBin: Pick<DeviceBin, "trashDeviceFiles">;
}

/** Puts them into one item of this computer's Bin. Answers which they are, for a file may be gone by now. */
export async function keepCopies(
  { dataFolder, deviceBin, worldUid }: CopyKeeper & { worldUid: string },
  label: string,
  paths: readonly string[],
  read: (path: string) => Buffer | null | Promise<Buffer | null>,
  now = new Date(),
): Promise<ReadonlySet<string>> {
  // Each time has a folder of its own.
  const folder = `personal-sync-kept/${worldUid}/${now.toISOString().replaceAll(/[:.]/g, "-")}`;
  const copies = new Map<string, string>();
  for (const path of paths) {
    const bytes = await read(path);
    if (!bytes) continue;
    const copy = `${folder}/${path}`;
    await mkdir(dirname(join(dataFolder, copy)), { recursive: true });
    await writeFileAtomically(join(dataFolder, copy), bytes);
    copies.set(path, copy);
  }
  if (copies.size > 0) await deviceBin.trashDeviceFiles("entry", label, [...copies.values()]);
  return new Set(copies.keys());
}
