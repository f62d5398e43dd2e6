/**
 * A library shows many pictures at once, and a few very large ones would hold up the window and take its memory. Its cards get
 * small ones in their place, each made once in a process of its own.
 */
import type { Windows } from "../../../runtime/index.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import {
  ARTWORK_MAX_EDGE,
  ARTWORK_WEBP_QUALITY,
  createPictureConverter,
} from "../../shell/picture-conversion.ts";
import { type FileVersion, oncePerVersion } from "./once-per-version.ts";

/** A quarter of a gigabyte in memory. */
export const MOST_PIXELS_ON_A_CARD = 8192 * 8192;

const PATIENCE_MS = 20_000;

/** The bytes of a WebP picture; null when none can be made in time. */
export type SmallPictures = (file: string, version: FileVersion) => Promise<Uint8Array | null>;

export function createSmallPictures(windows: Pick<Windows, "createHiddenPage">): SmallPictures {
  const convert = createPictureConverter(windows, () => PATIENCE_MS);
  return oncePerVersion(async (file) => {
    const picture = await readPlainFile(file);
    return convert(picture, ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY).then(
      ({ bytes }) => bytes,
      () => null,
    );
  });
}
