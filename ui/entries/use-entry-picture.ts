/*
 * Finds the picture for an entry's card within what the reader's spoiler threshold lets through.
 * Schema, asset list, threshold and drawn map are gathered first, then the world store's selector
 * narrows the entry and its images before choosing. A drawn map wins over any other picture.
 */
import { useAssetManifestStore } from "../store/asset-manifest-store.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { shownEntry, visibleEntries } from "../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useLoaded } from "../store/world-data.ts";
import { useWorldStore } from "../store/world-store.ts";
import { entryPicture, openImages } from "./entry-picture.ts";
import { useDrawnMap } from "./use-drawn-map.ts";

/** The address of the picture on an entry's card; null without one that the reader may see. */
export function useEntryPicture(row: AnyEntry): string | null {
  const schema = useSchemasStore((state) => schemaOf(state.schemas, row.type));
  useLoaded(useAssetManifestStore);
  // Null means the list is still to come; an empty list that has finished loading is passed on as
  // it is.
  const assets = useAssetManifestStore(({ status, assets: known }) =>
    known.length === 0 && (status === "idle" || status === "loading") ? null : known,
  );
  const threshold = useSpoilerThreshold();
  const drawn = useDrawnMap(row);
  return useWorldStore(({ entries, path }) => {
    const reader = { entries, threshold };
    const shown = shownEntry(row, reader);
    const images = openImages(shown, assets ?? [], reader);
    const open = { ...shown, entry: { ...shown.entry, images } };
    return drawn ?? entryPicture(open, schema, visibleEntries(entries, threshold), path, assets).src;
  });
}
