import type { CoupledSaveSuccess } from "../../../common/collab/change-review.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import { applySavedRows, type WorldMark } from "../../store/world-saves.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Lets the rest of the window show what an acceptance wrote. Answers what went wrong, or null. */
export async function showLandedEntries(
  { results, touchedPaths, binaries }: CoupledSaveSuccess,
  world: WorldMark,
  intent: string,
): Promise<string | null> {
  if (!world.isStillOpen()) return null;
  try {
    const read = await Promise.all(results.map(({ relativePath }) => bridge().loadEntry(relativePath)));
    const rows = read.flatMap((parsed) => (parsed ? toLoadedEntry(parsed) : []));
    const store = { get: useWorldStore.getState, set: useWorldStore.setState };
    applySavedRows(store, world, rows, intent, { furtherPaths: touchedPaths });
    if (binaries?.length) await useAssetManifestStore.getState().refresh();
    return null;
  } catch (error) {
    return `The change was written, but Tavro could not read it back (${messageOf(error)}). Reload the world to see it.`;
  }
}
