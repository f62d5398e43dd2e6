/** The pictures of the world that a map names. */
import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import { resolveImageRefPath } from "../../../common/assets.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { placeOfFile } from "../../../common/hidden-pictures.ts";
import { cleanMapPath } from "../../../common/maps/map-paths.ts";
import { recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { filterBySpoiler, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { hiddenFiles } from "../../store/rules/visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { Size } from "../drawing/drawing.ts";

/** False for an address, and for a path that starts at the root or climbs. */
export function isWorldPath(path: string): boolean {
  return !/[:\\\p{Surrogate}]/u.test(path) && path.split("/").every((part) => part !== "" && part !== "..");
}

export interface BackingPicture {
  path: string;
  caption: string;
}

/** Whether the picture's own entry is above the reader's level. For "all" none is: so a map is drawn and saved whole. */
export const isPictureHidden = (path: string, threshold: SpoilerThreshold): boolean =>
  threshold !== "all" && hiddenFiles(useWorldStore.getState().entries, threshold).has(placeOfFile(path));

/** Undefined for a picture that the reader chose not to see. */
export const pictureAddress = (path: string | undefined, threshold: SpoilerThreshold): string | undefined =>
  path !== undefined && isWorldPath(path) && !isPictureHidden(path, threshold)
    ? worldAssetAddressFor(path)
    : undefined;

/** The map's first picture, unless the reader chose not to see it. */
export function backingPictureOf(
  { images }: FrontMatter,
  threshold: SpoilerThreshold,
): BackingPicture | undefined {
  const [first] = filterBySpoiler(recordsIn(images).slice(0, 1), threshold);
  const stored = textOrEmpty(first?.["path"]);
  if (!first || !stored) return undefined;
  const reference = { path: stored, asset_uid: textOrEmpty(first["asset_uid"]) };
  const path = resolveImageRefPath(useAssetManifestStore.getState().assets ?? [], reference);
  return isPictureHidden(path, threshold) ? undefined : { path, caption: textOrEmpty(first["caption"]) };
}

/** Null for a file that is missing or no picture. */
export async function naturalSize(path: string): Promise<Size | null> {
  const picture = new Image();
  picture.src = pictureAddress(path, "all") ?? "";
  await picture.decode().catch(() => {});
  const { naturalWidth: width, naturalHeight: height } = picture;
  return width > 0 && height > 0 ? { width, height } : null;
}

/** Under this key an entry's draft holds the drawing that is not saved yet. No file ever gets it. */
export const UNSAVED_DRAWING_KEY = "unsaved_drawing";

/** Empty for a map without a drawing. */
export const drawingPathOf = (entry: FrontMatter): string => cleanMapPath(textOrEmpty(entry["drawing"]));

let rendersWritten = 0;

export function noteRenderWritten(): void {
  rendersWritten += 1;
}

/** For a render or a layer's paint: a save replaces the file, and the browser would go on showing the one it knows. */
export function rewrittenPictureAddress(path: string | undefined): string | undefined {
  const address = pictureAddress(path, "all");
  return address && `${address}?save=${rendersWritten}`;
}
