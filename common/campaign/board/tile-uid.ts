/** A tile's name: the cells it covers, which a player reads back, and a digest that says nothing. */
import { sha256Hex } from "../../sha256.ts";
import type { CellRect } from "./cells.ts";

/** The digest hides the map's own uid, and differs by audience because a media uid is unique in the session. */
export function tileUid(
  mapUid: string,
  { x, y, w, h }: CellRect,
  signature: string,
  audienceKey: string,
): string {
  return `tile-${x}-${y}-${w}-${h}-${sha256Hex(JSON.stringify([mapUid, signature, audienceKey])).slice(0, 32)}`;
}

export function readTileRect(uid: string): CellRect | null {
  const match = /^tile-(\d{1,4})-(\d{1,4})-([1-9]\d{0,3})-([1-9]\d{0,3})-[0-9a-f]{32}$/.exec(uid);
  return match && { x: Number(match[1]), y: Number(match[2]), w: Number(match[3]), h: Number(match[4]) };
}
