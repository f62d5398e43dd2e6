/** The pictures of an entry's page that do not stand in its text. */
import { resolveImageRefPath, type AssetRecord, type ImageRef } from "../../../common/assets.ts";
import { placeOfFile } from "../../../common/hidden-pictures.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isFilledText, isMapping, listOrNone, ownValue } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { fieldVisible, spoilerVisible, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { hiddenFiles } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { assetKindOfPath, isImageKind } from "../assets/asset-kinds.ts";

export interface PagePicture {
  /** World-relative. */
  path: string;
  alt: string;
  caption: string;
}

export interface PagePictures {
  /** Opens the page. */
  hero: PagePicture | null;
  others: PagePicture[];
}

export interface PictureSources {
  schema: Pick<Schema, "fields"> | undefined;
  entries: readonly LoadedEntry[];
  assets: readonly AssetRecord[];
  threshold: SpoilerThreshold;
}

export function pagePictures(row: LoadedEntry, sources: PictureSources): PagePictures {
  if (row.type === "asset") {
    const own = pictureOfAsset(row);
    // Its caption is a field of the page.
    return { hero: own && { ...own, caption: "" }, others: [] };
  }
  const { schema, entries, assets, threshold } = sources;
  const assetPicture = (id: string): PagePicture | null => {
    const asset = findEntryById(entries, id, "asset");
    return asset && spoilerVisible(asset.entry["spoiler_level"], threshold) ? pictureOfAsset(asset) : null;
  };

  const chosen = (schema?.fields ?? []).flatMap((field) => {
    const id = field.type === "image_asset" && wikiLinkTarget(ownValue(row.entry, field.id));
    return (id && fieldVisible(row.entry, field.id, threshold) && assetPicture(id)) || [];
  });
  const files = hiddenFiles(entries, threshold);
  const listed = listOrNone(row.entry["images"]).flatMap((image) => {
    if (!isImageRef(image) || !spoilerVisible(image["spoiler_level"], threshold)) return [];
    const caption = isFilledText(image["caption"]) ? image["caption"] : "";
    const path = resolveImageRefPath(assets, image);
    return isPicture(image.path) && !files.has(placeOfFile(path))
      ? { path, alt: caption || row.entry.name, caption }
      : [];
  });
  // Pictures that were put into the text are in the entry's list as well.
  const seen = new Set(extractWikiLinks(row.body).flatMap(({ id }) => assetPicture(id)?.path ?? []));
  const pictures = [...chosen, ...listed].filter(({ path }) => !seen.has(path) && seen.add(path));
  return { hero: pictures[0] ?? null, others: pictures.slice(1) };
}

function pictureOfAsset({ entry }: LoadedEntry): PagePicture | null {
  const { file_path: path, alt_text: alt, caption } = entry;
  if (!isFilledText(path) || !isPicture(path)) return null;
  return {
    path,
    alt: isFilledText(alt) ? alt : entry.name,
    caption: isFilledText(caption) ? caption : "",
  };
}

const isPicture = (path: string): boolean => isImageKind(assetKindOfPath(path));

function isImageRef(value: unknown): value is ImageRef & Record<string, unknown> {
  if (!isMapping(value) || !isFilledText(value["path"])) return false;
  return value["asset_uid"] === undefined || typeof value["asset_uid"] === "string";
}
