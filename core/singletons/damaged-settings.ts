// A settings file that cannot be understood refuses every change, for a save would lose what it holds. A person may begin
// it anew. The old one stays beside it under a name that no longer counts.

import { rm } from "node:fs/promises";

import type { SetAside } from "../../common/world.ts";
import { keepUnreadableAside } from "../base/state-files.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { withAssetManifestLock } from "../disk/asset-manifest-lock.ts";
import { repairProblemLocked } from "../disk/recovery-records.ts";
import { isNoFileOfWorld, readEntryFileStrictly, resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { assetManifestRelativePath, parseAssetManifestText } from "../formats/asset-manifest.ts";
import { SINGLETON_FAMILIES, singletonPath } from "../formats/singleton-keys.ts";
import { isUnderstood, type StrictReader } from "../formats/singleton-write-gate.ts";
import { SETTINGS_FILES } from "./settings-files.ts";

/** World-relative. A file that the disk does not give out is not among them: it may be whole. */
export async function listDamagedSettings(root: string): Promise<string[]> {
  const readers = new Map<string, StrictReader<unknown>>([
    ...SINGLETON_FAMILIES.map((one) => [singletonPath(one), SETTINGS_FILES[one].parseStrict] as const),
    // While it is damaged, no new picture gets an identity, and revision history refuses them all.
    [assetManifestRelativePath, (text) => parseAssetManifestText(text).state === "valid"],
  ]);
  const damaged = await Promise.all(
    [...readers].map(async ([file, understand]) => {
      try {
        const text = await readEntryFileStrictly(root, file);
        return text !== null && !isUnderstood(text, understand);
      } catch (error) {
        return error instanceof UndecodableTextError || isNoFileOfWorld(error);
      }
    }),
  );
  return [...readers.keys()].filter((_, index) => damaged[index]);
}

export function setDamagedSettingsAside(root: string): Promise<SetAside> {
  const setAside = async (): Promise<SetAside> => {
    const problem = await repairProblemLocked(root);
    if (problem !== null) return { ok: false, reason: problem };
    const keptFiles: string[] = [];
    for (const file of await listDamagedSettings(root)) {
      const place = resolveInsideRoot(root, file, { lastName: "not-followed" });
      const kept = await keepUnreadableAside(place);
      if (kept === null) continue;
      await rm(place, { force: true });
      keptFiles.push(file + kept.slice(place.length));
    }
    return { ok: true, keptFiles };
  };
  return withWorldTransaction(root, () => withAssetManifestLock(root, setAside));
}
