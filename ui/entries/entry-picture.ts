import { worldAssetAddressFor, worldAssetUrlFor } from "../../common/asset-url.ts";
import { resolveImageRefPath, type AssetRecord } from "../../common/assets.ts";
import { pictureFieldOf, type Schema } from "../../common/schemas.ts";
import { isMapRenderPath, mapRenderPathFor } from "../../common/maps/map-paths.ts";
import { isFilledText, isMapping, recordsIn, textOrEmpty } from "../../common/unknown-values.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";

export interface EntryPicture {
  /** The file's address; null when the entry has no picture. */
  src: string | null;
  alt: string;
  /** In small letters, without the dot. */
  ext: string;
}

const none: EntryPicture = { src: null, alt: "", ext: "" };

/** The one picture that stands for an entry in cards and lists: its hero picture, else its first one. */
export function entryPicture(
  row: LoadedEntry,
  schema: Schema | undefined,
  rows: readonly LoadedEntry[],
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

/**
 * The picture that a save makes of a map's drawing; null for whoever may not see the picture under it. `shown` is the row
 * with what the reader may see.
 */
export function drawnMapAddress(row: LoadedEntry, shown: LoadedEntry): string | null {
  const [under, shownUnder] = [row, shown].map(({ entry }) => recordsIn(entry["images"])[0]?.["path"]);
  const render = mapRenderPathFor(textOrEmpty(shown.entry["drawing"]));
  if (row.type !== "map" || render === null || !isMapRenderPath(render) || under !== shownUnder) return null;
  // Each save replaces the file, and the browser would go on showing the one it knows.
  return `${worldAssetAddressFor(render)}?save=${encodeURIComponent(textOrEmpty(row.entry["updated"]))}`;
}

/** The file of an asset entry; null while it has none. */
function fileOf({ entry }: LoadedEntry, name: string): EntryPicture | null {
  const { file_path: path, alt_text: alt } = entry;
  return isFilledText(path) ? pictureAt(path, isFilledText(alt) ? alt : name) : null;
}

function pictureAt(path: string, alt: string): EntryPicture {
  return { src: worldAssetUrlFor(path), alt, ext: /\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase() ?? "" };
}
