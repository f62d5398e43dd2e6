/** Where the links of an entry's text lead, and what its pictures are. */
import { decodeUriSafely } from "../../common/decoded-uri.ts";
import { placeOfFile } from "../../common/hidden-pictures.ts";
import { textOrEmpty } from "../../common/unknown-values.ts";
import { findEntryById } from "../store/entry-index.ts";
import {
  hiddenFiles,
  isEntryHidden,
  shownEntry,
  type Reader,
  type ShownEntry,
} from "../store/rules/visible-entries.ts";
import { maskedExcerpt } from "./entry-excerpt.ts";
import { PICTURE } from "./entry-picture.ts";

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
  { entries, threshold }: Reader,
): PictureTarget | null {
  const filePath = decodeUriSafely(href);
  if (!/^images\/(?!.*\.\.)/.test(filePath) || !PICTURE.test(filePath)) return null;
  const visible = !hiddenFiles(entries, threshold).has(placeOfFile(filePath));
  return { isAsset: true, filePath, isImage: true, visible, name: text, altText: text, assetCaption: "" };
}

/** What a link leads to, as far as the reader may know. */
export function findShownEntry(id: string, reader: Reader): ShownEntry | undefined {
  const row = findEntryById(reader.entries, id);
  return row && shownEntry(row, reader);
}

export function pictureOf(row: ShownEntry, reader: Reader): PictureTarget {
  const { id, name, file_path, alt_text, caption } = row.entry;
  const filePath = textOrEmpty(file_path);
  return {
    isAsset: row.type === "asset",
    filePath,
    isImage: PICTURE.test(filePath),
    visible: !isEntryHidden(row, reader.threshold),
    name: name || id,
    altText: maskedExcerpt(alt_text, reader, Infinity),
    assetCaption: maskedExcerpt(caption, reader, Infinity),
  };
}
