/** The uncovered part of a map's picture. A gap looks exactly like fog, so a map is drawn whole or not at all. */
import type { CellRect } from "../../../../common/campaign/board/cells.ts";
import { readTileRect } from "../../../../common/campaign/board/tile-uid.ts";
import { everyRow } from "../../../../common/campaign/hosted/wire-values.ts";
import type { TableClient } from "../client/table-client.ts";
import { blobAddress } from "../media/media-fetcher.ts";
import { oneAtATime } from "../table/coming-back.ts";

export interface TileMap {
  placed: { tileUid: string; rect: CellRect; src: string }[];
  extent: CellRect;
}

export const TILE_PROBLEMS = {
  "nothing-authorised": {
    headline: "The GM has not shown you the map yet.",
    detail: "When they reveal part of it, it will appear here.",
    reference: null,
  },
  "missing-bytes": {
    headline: "Part of the map has not arrived.",
    detail:
      "Tavro is not showing a partial map, because a gap in one looks exactly like fog. This usually clears by itself; if it does not, reload this page and the map will load again.",
    reference: null,
  },
  "unreadable-name": {
    headline: "Tavro could not read this map.",
    detail:
      "This usually means Tavro needs updating. Try again to reload this page with the latest version. Everything else at the table still works. If it keeps happening, contact support.",
    reference: "MAP-UPDATE",
  },
} as const;

export type TileMapProblem = keyof typeof TILE_PROBLEMS;

/** The addresses of the tiles that were fetched, by their names. */
export type TileSources = Map<string, string>;

export function keepOnly(sources: TileSources, uids: readonly string[]): void {
  for (const [uid, src] of sources) {
    if (uids.includes(uid)) continue;
    URL.revokeObjectURL(src);
    sources.delete(uid);
  }
}

function assembleTileMap(
  uids: readonly string[],
  sources: ReadonlyMap<string, string>,
): TileMap | TileMapProblem {
  if (uids.length === 0) return "nothing-authorised";
  const rects = everyRow(uids, (uid) => readTileRect(uid as string));
  if (!rects) return "unreadable-name";
  if (!uids.every((uid) => sources.has(uid))) return "missing-bytes";
  const placed = uids
    .map((tileUid, at) => ({ tileUid, rect: rects[at]!, src: sources.get(tileUid)! }))
    .toSorted(({ rect: one }, { rect: other }) => one.y - other.y || one.x - other.x);
  const [x, y] = [Math.min(...rects.map((rect) => rect.x)), Math.min(...rects.map((rect) => rect.y))];
  const right = Math.max(...rects.map((rect) => rect.x + rect.w));
  const bottom = Math.max(...rects.map((rect) => rect.y + rect.h));
  return { placed, extent: { x, y, w: right - x, h: bottom - y } };
}

/**
 * Each tile is fetched once: `sources` keeps them from one look at the map to the next, for as long as the table lists them.
 * The map on screen stays until the next one is whole, and while the table is out of reach.
 */
export function tileMapWatcher(
  client: Pick<TableClient, "campaignSessionListTiles" | "campaignSessionFetchMedia">,
  sources: TileSources,
  show: (tileMap: TileMap | TileMapProblem) => void,
) {
  let [hasShown, isClosed] = [false, false];

  const refresh = oneAtATime(async () => {
    if (isClosed) return;
    const listed = await client.campaignSessionListTiles();
    if (listed.outcome !== "ok") {
      const isUnknownForm = listed.outcome === "unreachable" && listed.isUnknownForm;
      if (!hasShown && !isClosed) show(isUnknownForm ? "unreadable-name" : "missing-bytes");
      return;
    }
    for (const uid of listed.value) {
      if (isClosed || sources.has(uid)) continue;
      const tile = await client.campaignSessionFetchMedia(uid);
      if (tile.outcome === "ok" && !isClosed)
        sources.set(uid, blobAddress(tile.value.body, tile.value.contentType));
    }
    if (isClosed) return;
    hasShown = true;
    show(assembleTileMap(listed.value, sources));
    keepOnly(sources, listed.value);
  });

  return {
    refresh,
    close(): void {
      isClosed = true;
    },
  };
}
