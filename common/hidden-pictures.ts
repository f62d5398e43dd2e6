/**
 * A picture's own entry says who may see it. Texts and other entries may name the file by its path, and a path or a
 * caption can tell as much as the picture.
 */
import { replaceAddressed } from "./address-links.ts";
import { decodeUriSafely } from "./decoded-uri.ts";
import type { FrontMatter } from "./entries.ts";
import { isMapping, isText, textOrEmpty } from "./unknown-values.ts";

/** Alike for all ways to write the path of one file. Many disks also take no notice of letter case and kinds of accents. */
export function placeOfFile(path: string): string {
  const segments = path.normalize("NFC").toLowerCase().split(/[/\\]/);
  return segments.filter((segment) => segment !== "" && segment !== ".").join("/");
}

/** The same for a text that names files among its words, as they are or as in an address. */
export function placesInText(text: string): string {
  return placeOfFile(text.replace(/(?:%[\da-f]{2})+/gi, decodeUriSafely));
}

/** The places of the files that these asset entries are about. */
export function filesOfAssets(assets: readonly FrontMatter[]): ReadonlySet<string> {
  const places = assets.map((asset) => placeOfFile(textOrEmpty(asset["file_path"])));
  return new Set(places.filter((place) => place !== ""));
}

export function withoutPicturesIn(text: string, files: ReadonlySet<string>): string {
  if (files.size === 0) return text;
  const isHidden = (address: string) => {
    const places = placesInText(address);
    return [...files].some((file) => places.includes(file));
  };
  return replaceAddressed(text, isHidden, () => "");
}

/** An entry's fields without what names one of the files: from a list, the whole row goes, with its caption. */
export function withoutPicturesInFields(fields: FrontMatter, files: ReadonlySet<string>): FrontMatter {
  if (files.size === 0) return fields;
  const isFile = (value: unknown) => isText(value) && files.has(placeOfFile(value));
  const isAbout = (item: unknown) => isFile(item) || (isMapping(item) && Object.values(item).some(isFile));
  const inValue = (value: unknown): unknown => {
    if (isText(value)) return withoutPicturesIn(value, files);
    if (Array.isArray(value)) return value.filter((item) => !isAbout(item)).map(inValue);
    return isMapping(value) ? inFields(value) : value;
  };
  const inFields = (record: FrontMatter): FrontMatter =>
    Object.fromEntries(
      Object.entries(record)
        // A file can have a second asset entry, which is shown and whose own it is too.
        .filter(([key, value]) => key === "file_path" || !isFile(value))
        .map(([key, value]) => [key, inValue(value)]),
    );
  return inFields(fields);
}
