/**
 * Where a pack's pictures land. Each pack has a folder of its own, so that two packs never meet. Entries keep the path
 * from the archive and find the picture by its `asset_uid`; one that is reached without it keeps its place while that is
 * free.
 */
import { decodeUriSafely } from "../../../common/decoded-uri.ts";
import { isFilledText, isMapping, isText, mapStringsDeep } from "../../../common/unknown-values.ts";
import { type ArchiveEntry, PICTURES_PREFIX } from "./archive.ts";

export const PACK_IMAGES_DIR = "images/_packs";
/** A path in a text. One with spaces stands in angle brackets. */
export const PICTURE_PATH = /images\/(?:(?<=<images\/)[^<>\n]+|(?:[^\s()<>]|\([^\s()<>]*\))+)/;
/** A picture or a link in a text: what stands before the path, and the path. */
export const PICTURE_IN_TEXT = new RegExp(`(\\]\\(<?)(${PICTURE_PATH.source})`, "g");

/** A picture's path in the archive without the leading `images/`. */
export function pictureName(archivePath: string): string {
  return archivePath.startsWith(PICTURES_PREFIX) ? archivePath.slice(PICTURES_PREFIX.length) : archivePath;
}

export function namespacedPackImagePath(packId: string, archivePath: string): string {
  return `${PACK_IMAGES_DIR}/${packId}/${pictureName(archivePath)}`;
}

/** Older entries name a picture by its path, or by its file name in the folder of their type. Undefined for other forms. */
export function pathOfOlderReference(image: unknown, typeFolder: string): string | undefined {
  const besideItsType = (file: string) => `${PICTURES_PREFIX}${typeFolder}/${file}`;
  if (isText(image)) return image.includes("/") ? image : besideItsType(image);
  const isOlder = isMapping(image) && !isFilledText(image["path"]) && isText(image["filename"]);
  return isOlder ? besideItsType(image["filename"] as string) : undefined;
}

/** The pictures that some entry reaches by their path alone. */
export function archivePathPinnedImages(
  entries: readonly Pick<ArchiveEntry, "type_folder" | "frontmatter" | "body">[],
): Set<string> {
  const pinned = new Set<string>();
  const pinThoseIn = (text: string) => {
    for (const [, , path = ""] of text.matchAll(PICTURE_IN_TEXT)) pinned.add(decodeUriSafely(path));
    return text;
  };
  for (const { type_folder, frontmatter, body } of entries) {
    mapStringsDeep([frontmatter, body], pinThoseIn);
    const { file_path: direct, images } = frontmatter;
    if (isText(direct)) pinned.add(direct);
    for (const image of Array.isArray(images) ? images : []) {
      const path = pathOfOlderReference(image, type_folder);
      if (path !== undefined) pinned.add(path);
    }
  }
  return pinned;
}

/** Without a usable asset manifest no picture can be found by its uid, so all keep their paths. */
export function newPackImageWorldPath(
  packId: string,
  archivePath: string,
  { manifestUsable, pinned }: { manifestUsable: boolean; pinned: ReadonlySet<string> },
): string {
  return manifestUsable && !pinned.has(archivePath)
    ? namespacedPackImagePath(packId, archivePath)
    : archivePath;
}
