import { worldAssetAddressFor, worldAssetUrlFor } from "../../common/asset-url.ts";
import { resolveImageRefPath, type AssetRecord, type ImageRef } from "../../common/assets.ts";
import { placeOfFile } from "../../common/hidden-pictures.ts";
import { pictureFieldOf, type Schema } from "../../common/schemas.ts";
import { isMapRenderPath, mapRenderPathFor } from "../../common/maps/map-paths.ts";
import { isFilledText, isMapping, recordsIn, textOrEmpty } from "../../common/unknown-values.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { hiddenFiles, type Reader, type ShownEntry } from "../store/rules/visible-entries.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";

export interface EntryPicture {
  /** The file's address; null when the entry has no picture. */
  src: string | null;
  alt: string;
  /** In small letters, without the dot. */
  ext: string;
}

/** The files that a page shows as a picture. */
export const PICTURE = /[^/\\]\.(png|jpe?g|gif|webp|avif|svg)$/i;

const none: EntryPicture = { src: null, alt: "", ext: "" };

/** The one picture that stands for an entry in cards and lists: its hero picture, else its first one. */
export function entryPicture(
  row: AnyEntry,
  schema: Schema | undefined,
  rows: readonly AnyEntry[],
  worldPath: string | null | undefined,
  /** Null until they have been read. */
  assets: readonly AssetRecord[] | null | undefined,
): EntryPicture {
  if (!worldPath) return none;
  if (row.type === "asset") return fileOf(row, row.entry.name) ?? none;

  const heroField = pictureFieldOf(schema);
  const heroId = heroField && wikiLinkTarget(row.entry[heroField]);
  const hero = heroId ? findEntryById(rows, heroId, "asset") : undefined;
  const heroFile = hero && fileOf(hero, hero.entry.name || hero.entry.id);
  if (heroFile) return heroFile;

  const images = row.entry["images"];
  const image: unknown = Array.isArray(images) ? images[0] : undefined;
  if (!isMapping(image) || !isFilledText(image["path"])) return none;
  const uid = image["asset_uid"];
  // The file may lie elsewhere by now, and a broken picture would stand there for a moment.
  if (isFilledText(uid) && assets === null) return none;
  const reference = { path: image["path"], ...(isFilledText(uid) && { asset_uid: uid }) };
  const path = resolveImageRefPath(assets ?? [], reference);
  return pictureAt(path, isFilledText(image["caption"]) ? image["caption"] : row.entry.name);
}

/** An entry's own list of pictures, each with the place where its file lies by now. */
export function openImages(
  { entry }: ShownEntry,
  assets: readonly AssetRecord[],
  { entries, threshold }: Reader,
): (ImageRef & Record<string, unknown>)[] {
  const files = hiddenFiles(entries, threshold);
  return recordsIn(entry["images"])
    .filter(isImageRef)
    .map((image) => ({ ...image, path: resolveImageRefPath(assets, image) }))
    .filter(({ path }) => !files.has(placeOfFile(path)));
}

function isImageRef(image: Record<string, unknown>): image is ImageRef & Record<string, unknown> {
  return isFilledText(image["path"]) && ["string", "undefined"].includes(typeof image["asset_uid"]);
}

/**
 * The picture that a save makes of a map's drawing; null for whoever may not see the picture under it. `shown` is the row
 * with what the reader may see.
 */
export function drawnMapAddress(row: AnyEntry, shown: AnyEntry): string | null {
  const [under, shownUnder] = [row, shown].map(({ entry }) => recordsIn(entry["images"])[0]?.["path"]);
  const render = mapRenderPathFor(textOrEmpty(shown.entry["drawing"]));
  if (row.type !== "map" || render === null || !isMapRenderPath(render) || under !== shownUnder) return null;
  // Each save replaces the file, and the browser would go on showing the one it knows.
  return `${worldAssetAddressFor(render)}?save=${encodeURIComponent(textOrEmpty(row.entry["updated"]))}`;
}

/** The file of an asset entry; null while it has none. */
function fileOf({ entry }: AnyEntry, name: string): EntryPicture | null {
  const { file_path: path, alt_text: alt } = entry;
  return isFilledText(path) ? pictureAt(path, isFilledText(alt) ? alt : name) : null;
}

function pictureAt(path: string, alt: string): EntryPicture {
  return { src: worldAssetUrlFor(path), alt, ext: /\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase() ?? "" };
}
