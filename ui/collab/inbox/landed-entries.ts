/*
 * Reads the entries that an acceptance wrote once more and puts them into the store of the open
 * world.
 */
import type { CoupledSaveSuccess } from "../../../common/collab/change-review.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { readEntryRows } from "../../store/read-entries.ts";
import { applySavedRows, type WorldMark } from "../../store/world-saves.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** Lets the rest of the window show what an acceptance wrote. Answers what went wrong, or null. */
export async function showLandedEntries(
  { results, touchedPaths, binaries }: CoupledSaveSuccess,
  world: WorldMark,
  intent: string,
): Promise<string | null> {
  // Rows of a world that has been closed meanwhile do not belong in the store, and there is nobody
  // left to tell.
  if (!world.isStillOpen()) return null;
  try {
    const store = { get: useWorldStore.getState, set: useWorldStore.setState };
    const paths = results.map(({ relativePath }) => relativePath);
    const rows = await readEntryRows(paths, store.get().entries);
    applySavedRows(store, world, rows, intent, { furtherPaths: touchedPaths });
    if (binaries?.length) await useAssetManifestStore.getState().refresh();
    return null;
  } catch (error) {
    // The write has already landed, so a failure here is answered as a sentence and not thrown.
    return `The change was written, but Tavro could not read it back (${messageOf(error)}). Reload the world to see it.`;
  }
}
