/** The small changes that the tools and panels make to a battle map. None changes what it is given. */
import type { Cell } from "../../../common/campaign/board/cells.ts";
import {
  blockAround,
  fogMask,
  paintMask,
  rectsOfMask,
  subtractRect,
} from "../../../common/campaign/board/fog-rects.ts";
import {
  LARGEST_GRID,
  normaliseMap,
  normaliseToken,
  type BattleMap,
  type MapMarker,
  type MapPiece,
  type TokenDraft,
} from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { patched, replaceIn } from "../store/lists.ts";
import { type Patch, patchedRecord } from "../../store/rules/patched-record.ts";

/** Never used again: at a live table a new token would inherit the place of a removed one with its id. */
const freshId = (letter: string) => letter + crypto.randomUUID().replaceAll("-", "").slice(0, 16);

export const NEW_ITEM_DEFAULTS = { tokensHidden: true, markersDmOnly: true };

export function newBattleMap(name: string): BattleMap {
  return normaliseMap({
    name,
    art: { path: "" },
    grid: { cols: 20, rows: 15, cellSizePx: 70, originXPx: 0, originYPx: 0, feetPerCell: 5 },
  });
}

export type MapChanges = Partial<
  Pick<BattleMap, "name" | "grid" | "walls" | "tokens" | "fog" | "markers" | "status">
> & {
  artPath?: string;
  playersMayMoveOwnTokens?: boolean;
};

/** What is not given stays the very same object, so the board redraws only the layer that changed. */
export function updateMap(
  map: BattleMap,
  { artPath, playersMayMoveOwnTokens, ...parts }: MapChanges,
): BattleMap {
  return {
    ...map,
    ...parts,
    ...(artPath !== undefined && { art: { path: artPath } }),
    ...(playersMayMoveOwnTokens !== undefined && { permissions: { playersMayMoveOwnTokens } }),
  };
}

/** Lays the grid over a picture of this size: its columns stay, and its rows follow from them. */
export function gridFittedTo(
  grid: BattleMap["grid"],
  picture: { width: number; height: number },
): BattleMap["grid"] {
  const cellSizePx = Math.round((picture.width / grid.cols) * 1000) / 1000;
  const rows = Math.max(1, Math.min(LARGEST_GRID, Math.round(picture.height / cellSizePx)));
  return { ...grid, rows, cellSizePx, originXPx: 0, originYPx: 0 };
}

export function addToken(map: BattleMap, draft: Omit<TokenDraft, "id">): BattleMap {
  const token = normaliseToken({
    id: freshId("t"),
    initiallyHidden: NEW_ITEM_DEFAULTS.tokensHidden,
    ...draft,
  });
  return updateMap(map, { tokens: [...map.tokens, token] });
}

export function changeToken(map: BattleMap, id: string, patch: Patch<MapPiece>): BattleMap {
  // Only one of the party can belong to a player.
  const settled = patch.side === "npc" ? { ...patch, ownerPlayerId: undefined } : patch;
  return updateMap(map, {
    tokens: map.tokens.map((token) => (token.id === id ? patchedRecord(token, settled) : token)),
  });
}

export function addMarker(map: BattleMap, cell: Cell, note: string): BattleMap {
  const marker = { id: freshId("m"), cell, note, dmOnly: NEW_ITEM_DEFAULTS.markersDmOnly };
  return updateMap(map, { markers: [...map.markers, marker] });
}

export const changeMarker = (map: BattleMap, id: string, patch: Patch<MapMarker>): BattleMap =>
  updateMap(map, {
    markers: map.markers.map((marker) => (marker.id === id ? patchedRecord(marker, patch) : marker)),
  });

/** From one cell's top left corner to the other's. */
export const addWall = (map: BattleMap, from: Cell, to: Cell): BattleMap =>
  updateMap(map, {
    walls: [...map.walls, { id: freshId("w"), x1: from.cx, y1: from.cy, x2: to.cx, y2: to.cy }],
  });

export const removeFromMap = (
  map: BattleMap,
  list: "tokens" | "markers" | "walls",
  id: string,
): BattleMap => ({
  ...map,
  [list]: map[list].filter((thing) => thing.id !== id),
});

function withBlocks(map: BattleMap, cells: readonly Cell[], value: 0 | 1): BattleMap {
  const mask = fogMask(map.fog.revealed, drawableGrid(map.grid));
  for (const cell of cells) paintMask(mask, blockAround(cell, mask), value);
  // What a grid that was made smaller no longer reaches is kept for when it grows again.
  const beyond = subtractRect(map.fog.revealed, { x: 0, y: 0, w: mask.cols, h: mask.rows });
  return updateMap(map, { fog: { revealed: [...rectsOfMask(mask), ...beyond] } });
}

/** Lifts the fog from the blocks around these cells. */
export const uncover = (map: BattleMap, cells: readonly Cell[]): BattleMap => withBlocks(map, cells, 1);
export const cover = (map: BattleMap, cells: readonly Cell[]): BattleMap => withBlocks(map, cells, 0);

/** A file may hold any numbers. The map's problems name the bad ones; drawing and cutting go by these. */
export function drawableGrid(grid: BattleMap["grid"]): BattleMap["grid"] {
  const bounded = (count: number) => Math.max(1, Math.min(LARGEST_GRID, Math.floor(count)));
  const positive = (value: number, otherwise: number) => (value > 0 ? value : otherwise);
  return {
    ...grid,
    cols: bounded(grid.cols),
    rows: bounded(grid.rows),
    cellSizePx: positive(grid.cellSizePx, 70),
    feetPerCell: positive(grid.feetPerCell, 5),
  };
}

export const changeMap = (
  campaign: Campaign,
  mapUid: string,
  change: (map: BattleMap) => BattleMap,
): Campaign =>
  patched(campaign, { maps: replaceIn(campaign.maps, ({ map_uid }) => map_uid === mapUid, change) });
