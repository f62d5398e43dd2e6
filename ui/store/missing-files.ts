/** Which files of pictures and attachments the entries of the open world name in vain. The disk is asked now and then. */
import { dequal } from "dequal";
import { create } from "zustand";

import { bridge } from "../bridge/devadidov.ts";
import { markWorld, newestQuestion } from "../services/newest-question.ts";
import { useAssetManifestStore } from "./asset-manifest-store.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import { filesNamedBy } from "./rules/validate-entry.ts";
import { resetWithWorld } from "./world-reset.ts";

/** Where each of them should lie, by that place and by the identity of its picture. */
type MissingFiles = ReadonlyMap<string, string>;

const NONE: { missing: MissingFiles } = { missing: new Map() };

export const useMissingFilesStore = create(() => NONE);
resetWithWorld(() => useMissingFilesStore.setState(NONE));

const ask = newestQuestion();
let newest: Promise<void> | undefined;

/** Ends with the newest of several looks. Where it cannot be found out, all stays as it was known. */
export function lookForMissingFiles(entries: readonly LoadedEntry[]): Promise<void> {
  return (newest = look(entries));
}

async function look(entries: readonly LoadedEntry[]): Promise<void> {
  const [isNewest, isSameWorld] = [ask(), markWorld()];
  try {
    await useAssetManifestStore.getState().load();
    if (!isNewest()) return await newest;
    const { status, assets } = useAssetManifestStore.getState();
    const placeOf = new Map(assets.map(({ asset_uid, path }) => [asset_uid, path]));
    const named = new Map<string, string>();
    for (const { path, uid } of entries.flatMap(({ entry }) => filesNamedBy(entry))) {
      // Without the register, a picture that only moved would seem to be gone.
      if (uid !== undefined && status !== "ready") continue;
      const place = (uid !== undefined && placeOf.get(uid)) || path;
      named.set(uid ?? path, place).set(place, place);
    }
    const gone = new Set(await bridge().assetsMissing([...new Set(named.values())]));
    const missing = new Map([...named].filter(([, place]) => gone.has(place)));
    // Every entry is checked again for another map.
    const isNews = !dequal(missing, useMissingFilesStore.getState().missing);
    if (isNews && isNewest() && isSameWorld()) useMissingFilesStore.setState({ missing });
  } catch (error) {
    console.warn("[devadidov] missing files could not be looked for:", error);
  }
}
