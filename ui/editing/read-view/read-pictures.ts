/** The pictures of an entry's page that do not stand in its text. */
import type { AssetRecord } from "../../../common/assets.ts";
import type { Schema } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { pictureOf } from "../../entries/entry-body-links.ts";
import { maskedExcerpt } from "../../entries/entry-excerpt.ts";
import { openImages } from "../../entries/entry-picture.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { shownEntry, type Reader, type ShownEntry } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { assetKindOfPath, isImageKind } from "../assets/asset-kinds.ts";

export interface PagePicture {
  /** World-relative. */
  path: string;
  alt: string;
  caption: string;
}

/**
 * No picture is in both places: `others` holds what follows the hero, and is empty when there is
 * no hero.
 */
export interface PagePictures {
  /** Opens the page. */
  hero: PagePicture | null;
  others: PagePicture[];
}

export interface PictureSources {
  schema: Pick<Schema, "fields"> | undefined;
  reader: Reader;
  assets: readonly AssetRecord[];
}

export function pagePictures(row: ShownEntry, { schema, reader, assets }: PictureSources): PagePictures {
  const pictureOfAsset = (asset: ShownEntry): PagePicture | null => {
    const { filePath: path, altText, name, assetCaption: caption, visible } = pictureOf(asset, reader);
    // An asset that this reader may not see, or whose file is no image, gives no picture. The name
    // stands in where the alt text is empty.
    return visible && isPicture(path) ? { path, alt: altText || name, caption } : null;
  };
  if (row.type === "asset") {
    const own = pictureOfAsset(row);
    // Its caption is a field of the page.
    return { hero: own && { ...own, caption: "" }, others: [] };
  }
  const assetPicture = (id: string): PagePicture | null => {
    const asset = findEntryById(reader.entries, id, "asset");
    return asset ? pictureOfAsset(shownEntry(asset, reader)) : null;
  };

  // Only fields of type image_asset count. A value that is no wiki link, or a link to an asset
  // that is not found, is passed over without a message.
  const chosen = (schema?.fields ?? []).flatMap((field) => {
    const id = field.type === "image_asset" && wikiLinkTarget(ownValue(row.entry, field.id));
    return (id && assetPicture(id)) || [];
  });
  // The masked caption is also the alt text, so the caption as written reaches the page in neither
  // place.
  const listed = openImages(row, assets, reader).flatMap(({ path, caption: written }) => {
    const caption = maskedExcerpt(written, reader, Infinity);
    return isPicture(path) ? { path, alt: caption || row.entry.name, caption } : [];
  });
  // Pictures that were put into the text are in the entry's list as well.
  const seen = new Set(extractWikiLinks(row.body).flatMap(({ id }) => assetPicture(id)?.path ?? []));
  // `seen.add` returns the set, which is truthy, so a path passes once and is blocked from then
  // on. With a.png in the text, b.png chosen in a field and a.png, b.png and c.png listed, b.png
  // becomes the hero and c.png the only other. Chosen pictures come first, so a field's picture is
  // preferred as hero.
  const pictures = [...chosen, ...listed].filter(({ path }) => !seen.has(path) && seen.add(path));
  return { hero: pictures[0] ?? null, others: pictures.slice(1) };
}

const isPicture = (path: string): boolean => isImageKind(assetKindOfPath(path));
