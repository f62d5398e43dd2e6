/** Where the links of an entry's text lead, and what its pictures are. */
import { decodeUriSafely } from "../../common/decoded-uri.ts";
import { placeOfFile } from "../../common/hidden-pictures.ts";
import { textOrEmpty } from "../../common/unknown-values.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../store/rules/spoilers.ts";
import { hiddenFiles, isEntryHidden } from "../store/rules/visible-entries.ts";

export type LinkAddress =
  | { kind: "entry"; id: string }
  | { kind: "web"; url: string }
  /** Opens nothing. */
  | { kind: "blocked" };

const LONGEST_WEB_ADDRESS = 2048;

/** The core checks a web address by the same rules before it opens it. */
export function classifyAddress(href: string): LinkAddress {
  const entry = /^#?\/?entries\/([^/?#]+)$/.exec(href);
  if (entry) return { kind: "entry", id: decodeUriSafely(entry[1]!) };
  const address = href.trim();
  const url = address.length <= LONGEST_WEB_ADDRESS && URL.canParse(address) ? new URL(address) : null;
  const isWeb = url?.protocol === "https:" || url?.protocol === "http:";
  if (!url || !isWeb || url.username || url.password || !url.hostname) return { kind: "blocked" };
  return { kind: "web", url: url.href };
}

/** What an entry is as a picture. */
export interface PictureTarget {
  isAsset: boolean;
  /** World-relative; empty without a file. */
  filePath: string;
  isImage: boolean;
  /** Whether the reader may see it. */
  visible: boolean;
  name: string;
  altText: string;
  assetCaption: string;
}

/**
 * A picture that the text names by its path, as accepted proposals do. Only those of the world are drawn, and where an
 * entry is about the file, that entry says who may see it.
 */
export function pictureAtPath(
  { href, text }: { href: string; text: string },
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): PictureTarget | null {
  const filePath = decodeUriSafely(href);
  if (!/^images\/(?!.*\.\.)/.test(filePath) || !PICTURE.test(filePath)) return null;
  const visible = !hiddenFiles(entries, threshold).has(placeOfFile(filePath));
  return { isAsset: true, filePath, isImage: true, visible, name: text, altText: text, assetCaption: "" };
}

export type FindEntry = (id: string) => LoadedEntry | undefined;

export const PICTURE = /[^/\\]\.(png|jpe?g|gif|webp|avif|svg)$/i;

export function pictureResolver(
  find: FindEntry,
  threshold: SpoilerThreshold,
): (id: string) => PictureTarget | null {
  return (id) => {
    const row = find(id);
    if (!row) return null;
    const { entry } = row;
    const filePath = textOrEmpty(entry["file_path"]);
    return {
      isAsset: row.type === "asset",
      filePath,
      isImage: PICTURE.test(filePath),
      visible: !isEntryHidden(row, threshold),
      name: entry.name || id,
      altText: textOrEmpty(entry["alt_text"]),
      assetCaption: textOrEmpty(entry["caption"]),
    };
  };
}
