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
/** A few larger ones that move would keep the window busy for as long as the library is open. On its card, such a one stands still. */
export const MOST_MOVING_PIXELS_ON_A_CARD = 2048 * 2048;

const PATIENCE_MS = 20_000;
/** For a minute after one that was too slow. The window asks for its screens in the same queue as for its pictures. */
const LITTLE_PATIENCE_MS = 3_000;
const A_MINUTE_MS = 60_000;

/** The bytes of a WebP picture. Rejects when none can be made in time; a busy machine may do it when it is asked again. */
export type SmallPictures = (file: string, version: FileVersion) => Promise<Uint8Array>;

export function createSmallPictures(windows: Pick<Windows, "createHiddenPage">): SmallPictures {
  let lateAt = -Infinity;
  const patience = () => (performance.now() - lateAt > A_MINUTE_MS ? PATIENCE_MS : LITTLE_PATIENCE_MS);
  const convert = createPictureConverter(windows, patience, () => (lateAt = performance.now()));
  return oncePerVersion(async (file) => {
    const picture = await readPlainFile(file);
    return (await convert(picture, ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY)).bytes;
  });
}
