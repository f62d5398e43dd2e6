// A settings file that cannot be understood refuses every change, for a save would lose what it holds. A person may begin
// it anew. The old one stays beside it under a name that no longer counts.

import { rm } from "node:fs/promises";

import { SETTINGS_FILE_PLACES, type SingletonFamily } from "../../common/one-file.ts";
import type { SetAside } from "../../common/world.ts";
import { keepUnreadableAside } from "../base/state-files.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { isNoFileOfWorld, readEntryFileStrictly, resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { isUnderstood } from "../formats/singleton-write-gate.ts";
import { SETTINGS_FILES } from "./settings-files.ts";

/** World-relative. A file that the disk does not give out is not among them: it may be whole. */
export async function listDamagedSettings(root: string): Promise<string[]> {
  const families = Object.keys(SETTINGS_FILE_PLACES) as SingletonFamily[];
  const damaged = await Promise.all(
    families.map(async (family) => {
      try {
        const text = await readEntryFileStrictly(root, SETTINGS_FILE_PLACES[family]);
        return text !== null && !isUnderstood(text, SETTINGS_FILES[family].parseStrict);
      } catch (error) {
        return error instanceof UndecodableTextError || isNoFileOfWorld(error);
      }
    }),
  );
  return families.filter((_, index) => damaged[index]).map((family) => SETTINGS_FILE_PLACES[family]);
}

export function setDamagedSettingsAside(root: string): Promise<SetAside> {
  return withWorldTransaction(root, async () => {
    const keptFiles: string[] = [];
    for (const file of await listDamagedSettings(root)) {
      const place = resolveInsideRoot(root, file, { lastName: "not-followed" });
      const kept = await keepUnreadableAside(place);
      if (kept === null) continue;
      await rm(place, { force: true });
      keptFiles.push(file + kept.slice(place.length));
    }
    return { ok: true, keptFiles };
  });
}
