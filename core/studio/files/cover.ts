import { readFile } from "node:fs/promises";
import { basename, extname } from "node:path";

import { withTemporaryFile } from "../../base/temporary-file.ts";
import { importImageIntoWorld } from "../../entries/assets/asset-import.ts";
import {
  ARTWORK_MAX_EDGE,
  ARTWORK_WEBP_QUALITY,
  type ConvertPictureToWebp,
} from "../../shell/picture-conversion.ts";

/** Answers where it lies in the world. A photo as it is would fill the pack, and the Marketplace shows none of that size. */
export async function importCover(
  root: string,
  source: string,
  convert: ConvertPictureToWebp,
): Promise<string> {
  const chosen = await readFile(source);
  const cover = await convert(chosen, ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY).catch(() => null);
  if (!cover) throw new Error("Tavro could not read this picture. Choose a PNG, JPG or WebP file.");
  const name = `${basename(source, extname(source))}.webp`;
  const { relativePath } = await withTemporaryFile(cover.bytes, ".webp", (file) =>
    importImageIntoWorld(root, file, "covers", name),
  );
  return relativePath;
}
