/** A map's picture, decoded from its bytes: one that is loaded by its address cannot be encoded again. */
import { useEffect, useState } from "react";
import { decodePicture, LONGEST_SIDE_PX, PictureTooLargeError } from "../../../services/decode-picture.ts";
import type { MediaTransport } from "../../scenes/media-delivery.ts";
import { isStillInFile, readWorldFile } from "../table-transport.ts";

/**
 * `none` means that no picture was chosen, which is no problem to report. The other two failures
 * are put into words by `mapArtProblem`.
 */
export type MapArtLoad =
  | { kind: "art"; art: ImageBitmap; contentKey: string }
  | { kind: "none" }
  | { kind: "unreadable" }
  | { kind: "too-large"; width: number; height: number };

/** By path. The board, its previews and the table's tiles want the same picture, and each is let go with the last of them. */
const decoded = new Map<string, { contentKey: string; art: WeakRef<ImageBitmap> }>();

export async function loadMapArt(
  path: string,
  files: Pick<MediaTransport, "read" | "isStill"> = { read: readWorldFile, isStill: isStillInFile },
): Promise<MapArtLoad> {
  if (path === "") return { kind: "none" };
  const last = decoded.get(path);
  // Held in a variable before the wait below, or the bitmap could be collected while the file is
  // being checked.
  const lastArt = last?.art.deref();
  // A living bitmap is not enough: its file must still have the content it was decoded from.
  // Otherwise everything is read and decoded anew.
  if (last && lastArt && (await files.isStill(path, last.contentKey)))
    return { kind: "art", art: lastArt, contentKey: last.contentKey };
  const file = await files.read(path);
  if (!file) return { kind: "unreadable" };
  const { contentKey, bytes } = file;
  try {
    const art = await decodePicture(new Blob([bytes as Uint8Array<ArrayBuffer>]));
    // Takes the place of the path's older entry. Whoever still holds the older bitmap keeps it.
    decoded.set(path, { contentKey, art: new WeakRef(art) });
    return { kind: "art", art, contentKey };
  } catch (error) {
    // Only a picture that is too large has a size to tell. Whatever else stops the decoding counts
    // as unreadable.
    if (!(error instanceof PictureTooLargeError)) return { kind: "unreadable" };
    return { kind: "too-large", width: error.width, height: error.height };
  }
}

export function mapArtProblem(load: MapArtLoad): string | null {
  if (load.kind === "unreadable") {
    return "Tavro could not read this map’s picture. It has moved, been renamed or is damaged. Choose it again.";
  }
  return load.kind === "too-large"
    ? `This map’s picture is ${load.width} by ${load.height} pixels, and Tavro can use at most ${LONGEST_SIDE_PX} a side. Choose a smaller one.`
    : null;
}

/** Null while it loads. */
export function useMapArt(path: string): MapArtLoad | null {
  // The path is kept with its result, so that after a change of path the old picture is not
  // returned as the new one while that loads.
  const [loaded, setLoaded] = useState<{ path: string; load: MapArtLoad } | null>(null);
  useEffect(() => {
    let isWanted = true;
    void loadMapArt(path).then((load) => isWanted && setLoaded({ path, load }));
    // A slow load that ends after the path changed or the component went away is ignored.
    return () => void (isWanted = false);
  }, [path]);
  return loaded?.path === path ? loaded.load : null;
}
