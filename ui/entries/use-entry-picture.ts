import { useAssetManifestStore } from "../store/asset-manifest-store.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { isEntryHidden, visibleEntries, withVisiblePictures } from "../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useLoaded } from "../store/world-data.ts";
import { useWorldStore } from "../store/world-store.ts";
import { drawnMapAddress, entryPicture } from "./entry-picture.ts";

/** The address of the picture on an entry's card; null without one that the reader may see. */
export function useEntryPicture(row: LoadedEntry): string | null {
  const schema = useSchemasStore((state) => schemaOf(state.schemas, row.type));
  useLoaded(useAssetManifestStore);
  const assets = useAssetManifestStore(({ status, assets: known }) =>
    known.length === 0 && (status === "idle" || status === "loading") ? null : known,
  );
  const threshold = useSpoilerThreshold();
  return useWorldStore(({ entries, path }) => {
    if (isEntryHidden(row, threshold)) return null;
    const shown = withVisiblePictures(row, threshold, entries);
    return (
      drawnMapAddress(row, shown) ??
      entryPicture(shown, schema, visibleEntries(entries, threshold), path, assets).src
    );
  });
}
