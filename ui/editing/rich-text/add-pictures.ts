import { rankOf } from "../../../common/spoiler-levels.ts";
import { isMapping, textOrEmpty } from "../../../common/unknown-values.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { fieldSpoilerLevel, type SpoilerLevel } from "../../store/rules/spoilers.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** An entry's `images`, as its form edits them. */
export interface PictureList {
  images: readonly unknown[];
  onImagesChange: (images: unknown[]) => void;
}

/**
 * Lists pictures that now stand in an entry's text among its own; those it has already stay as they are. `level` is that of
 * the passage they stand in. Answers which ones are new.
 */
export function addPicturesToImages(
  { images, onImagesChange }: PictureList,
  assetIds: readonly string[],
  level: SpoilerLevel = "public",
): string[] {
  const { entries } = useWorldStore.getState();
  const { assets } = useAssetManifestStore.getState();
  const known = new Set(images.map(pathOf));
  const added: unknown[] = [];
  const addedIds: string[] = [];
  for (const id of assetIds) {
    const asset = findEntryById(entries, id, "asset")?.entry;
    const path = slashed(textOrEmpty(asset?.["file_path"]));
    if (!asset || path === "" || known.has(path)) continue;
    known.add(path);
    addedIds.push(id);
    const ownLevel = textOrEmpty(asset["spoiler_level"]) || "public";
    const captionLevel = fieldSpoilerLevel(asset, "caption") ?? "public";
    const shownFrom = rankOf(ownLevel) < rankOf(level) ? level : ownLevel;
    const uid = assets.find((record) => slashed(record.path) === path)?.asset_uid;
    added.push({
      path,
      // Hidden by itself, it stays with the picture's own entry.
      caption: rankOf(captionLevel) > rankOf(shownFrom) ? "" : textOrEmpty(asset["caption"]),
      spoiler_level: shownFrom,
      ...(uid !== undefined && { asset_uid: uid }),
    });
  }
  if (added.length > 0) onImagesChange([...images, ...added]);
  return addedIds;
}

export function takePicturesFromImages(
  { images, onImagesChange }: PictureList,
  assetIds: readonly string[],
): void {
  const { entries } = useWorldStore.getState();
  const paths = assetIds.map((id) =>
    slashed(textOrEmpty(findEntryById(entries, id, "asset")?.entry["file_path"])),
  );
  onImagesChange(images.filter((image) => !paths.includes(pathOf(image))));
}

const pathOf = (image: unknown) => slashed(textOrEmpty(isMapping(image) ? image["path"] : image));

function slashed(path: string): string {
  return path.replaceAll("\\", "/");
}
