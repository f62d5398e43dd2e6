/** The files of a world that a picker offers. */
import type { AssetRecord } from "../../../common/assets.ts";
import { resolveImageRefPath } from "../../../common/assets.ts";
import { isMapDrawingPath, isMapPaintPath } from "../../../common/maps/map-paths.ts";
import { isMapping, listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { slashedPath } from "./asset-entries.ts";
import {
  assetKindLabel,
  assetKindOf,
  assetKindPluralLabel,
  fileNameOf,
  isImageKind,
  type AssetKind,
} from "./asset-kinds.ts";

export interface AssetChoice {
  path: string;
  name: string;
  kind: AssetKind;
  /** Missing for a file that has no asset entry yet. */
  entryId?: string;
}

interface ChoiceLimits {
  kinds: readonly AssetKind[];
  ownPicturesOf?: LoadedEntry | undefined;
  /** A file whose asset entry is hidden is not offered by its file name either. */
  threshold?: SpoilerThreshold;
}

/** The pictures of the entry itself first, then the asset entries, then files that have none yet. */
export function assetChoices(
  entries: readonly LoadedEntry[],
  assets: readonly AssetRecord[],
  { kinds, ownPicturesOf, threshold = "all" }: ChoiceLimits,
): AssetChoice[] {
  const choices = new Map<string, AssetChoice>();
  const offer = (path: string, name: string, storedKind?: unknown, entryId?: string) => {
    const kind = assetKindOf(storedKind, path);
    if (path === "" || choices.has(path) || (kinds.length > 0 && !kinds.includes(kind))) return;
    choices.set(path, {
      path,
      name: name || fileNameOf(path),
      kind,
      ...(entryId !== undefined && { entryId }),
    });
  };
  const byPath = new Map<string, LoadedEntry>();
  for (const row of entryIndexOf(entries).byType.get("asset") ?? []) {
    const path = slashedPath(row.entry["file_path"]);
    if (!byPath.has(path)) byPath.set(path, row);
  }
  const offerFile = (path: string, name = "") => {
    const row = byPath.get(path);
    if (row && isEntryHidden(row, threshold)) return;
    if (row) offer(path, row.entry.name, row.entry["kind"], row.entry.id);
    else offer(path, name);
  };

  for (const image of listOrNone(ownPicturesOf?.entry["images"])) {
    if (!isMapping(image)) offerFile(slashedPath(image));
    else {
      const reference = { path: textOrEmpty(image["path"]), asset_uid: textOrEmpty(image["asset_uid"]) };
      offerFile(slashedPath(resolveImageRefPath(assets, reference)), textOrEmpty(image["caption"]));
    }
  }
  for (const path of byPath.keys()) offerFile(path);
  for (const { path } of assets) {
    // A pack or a sync brings these too, and they are of use to their map alone.
    if (!isMapDrawingPath(path) && !isMapPaintPath(path)) offerFile(slashedPath(path));
  }
  return [...choices.values()];
}

export interface PickerWording {
  title: string;
  upload: string;
  uploading: string;
  empty: string;
  /** Why a file may be missing where one is chosen. */
  note?: string;
}

export function pickerWording(kinds: readonly AssetKind[]): PickerWording {
  const [only] = kinds;
  if (only !== undefined && kinds.every(isImageKind)) {
    return {
      title: "Pick an image asset",
      upload: "+ Upload new image",
      uploading: "Uploading...",
      empty: "No image Assets yet. Click + Upload new image to add one.",
      note: "Photos saved as HEIC, as many phones do, are not offered here: save them as JPEG first.",
    };
  }
  const file = { upload: "+ Add a file", uploading: "Adding..." };
  if (only === undefined || kinds.length > 1) {
    return { ...file, title: "Pick a file", empty: "No files yet. Click + Add a file to add one." };
  }
  const label = assetKindLabel(only).toLowerCase();
  const article = /^[aeiou]/.test(label) ? "an" : "a";
  const plural = assetKindPluralLabel(only).toLowerCase();
  return {
    ...file,
    title: `Pick ${article} ${label}`,
    empty: `No ${plural} yet. Click + Add a file to add one.`,
  };
}
