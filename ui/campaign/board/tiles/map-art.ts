/** A map's picture, decoded from its bytes: one that is loaded by its address cannot be encoded again. */
import { useEffect, useState } from "react";
import { decodePicture, LONGEST_SIDE_PX, PictureTooLargeError } from "../../../services/decode-picture.ts";
import { readWorldFile } from "../table-transport.ts";

export type MapArtLoad =
  | { kind: "art"; art: ImageBitmap; contentKey: string }
  | { kind: "none" }
  | { kind: "unreadable" }
  | { kind: "too-large"; width: number; height: number };

/** The board and the table's tiles want the same picture, and only one map is open at a time. */
let last: { contentKey: string; art: WeakRef<ImageBitmap> } | null = null;

export async function loadMapArt(path: string, read = readWorldFile): Promise<MapArtLoad> {
  if (path === "") return { kind: "none" };
  const file = await read(path);
  if (!file) return { kind: "unreadable" };
  const { contentKey } = file;
  let art = last?.contentKey === contentKey ? last.art.deref() : undefined;
  try {
    art ??= await decodePicture(new Blob([file.bytes as Uint8Array<ArrayBuffer>]));
  } catch (error) {
    if (!(error instanceof PictureTooLargeError)) return { kind: "unreadable" };
    return { kind: "too-large", width: error.width, height: error.height };
  }
  last = { contentKey, art: new WeakRef(art) };
  return { kind: "art", art, contentKey };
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
  const [loaded, setLoaded] = useState<{ path: string; load: MapArtLoad } | null>(null);
  useEffect(() => {
    let isWanted = true;
    void loadMapArt(path).then((load) => isWanted && setLoaded({ path, load }));
    return () => void (isWanted = false);
  }, [path]);
  return loaded?.path === path ? loaded.load : null;
}
