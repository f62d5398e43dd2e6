/** A map's picture, decoded from its bytes: one that is loaded by its address cannot be encoded again. */
import { useEffect, useState } from "react";
import { readWorldFile } from "../table-transport.ts";

/** What a browser decodes and draws on any machine. */
const LONGEST_SIDE_PX = 16_384;

export type MapArtLoad =
  | { kind: "art"; art: ImageBitmap; contentKey: string }
  | { kind: "none" }
  | { kind: "unreadable" }
  | { kind: "too-large"; width: number; height: number };

/** The board and the table's tiles want the same picture, and only one map is open at a time. */
let last: { contentKey: string; art: WeakRef<ImageBitmap> } | null = null;

export async function loadMapArt(path: string): Promise<MapArtLoad> {
  if (path === "") return { kind: "none" };
  const file = await readWorldFile(path);
  if (!file) return { kind: "unreadable" };
  const { contentKey } = file;
  const kept = last?.contentKey === contentKey ? last.art.deref() : undefined;
  const art =
    kept ?? (await createImageBitmap(new Blob([file.bytes as Uint8Array<ArrayBuffer>])).catch(() => null));
  if (!art) return { kind: "unreadable" };
  const { width, height } = art;
  if (Math.max(width, height) > LONGEST_SIDE_PX) {
    art.close();
    return { kind: "too-large", width, height };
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
