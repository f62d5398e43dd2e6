/** A picture under a square grid, with what the game master prepares on it. */
import type { Cell, CellRect } from "../../../common/campaign/board/cells.ts";
import { mintUid } from "./uids.ts";
import {
  filled,
  flag,
  list,
  number,
  object,
  optional,
  text,
  whole,
  word,
} from "../../../common/strict-readers.ts";

/**
 * The most cells along either side. `mapIssues` checks it and `readMap` does not, so a larger map
 * can still be read.
 */
export const LARGEST_GRID = 256;

export type { Cell, CellRect };

/** The path is empty while no picture is chosen. */
export interface MapArt {
  path: string;
}

/**
 * Mixes units: the cell size and the origin are in pixels, the columns and rows count cells, and
 * `feetPerCell` gives the scale in play.
 */
export interface MapGrid {
  cols: number;
  rows: number;
  cellSizePx: number;
  originXPx: number;
  originYPx: number;
  rotationDeg?: number;
  feetPerCell: number;
}

/** Never sent to a player: walls only decide what can be seen. */
export interface MapWall {
  id: string;
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

export interface MapMarker {
  id: string;
  cell: Cell;
  note: string;
  dmOnly: boolean;
}

/**
 * Both lists feed the types of `MapPiece` and the words that `readToken` takes, so a word added
 * here reaches both. Taking one away shuts out the saved maps that use it.
 */
export const TOKEN_SIDES = ["party", "npc"] as const;
export const TOKEN_PRESENTATIONS = ["portrait", "name", "number", "none"] as const;

export interface MapPiece {
  id: string;
  name: string;
  side: (typeof TOKEN_SIDES)[number];
  presentation: (typeof TOKEN_PRESENTATIONS)[number];
  initialCell: Cell;
  initiallyHidden: boolean;
  entryRef?: string;
  ownerPlayerId?: string;
  art?: MapArt;
}

export interface BattleMap {
  map_uid: string;
  name: string;
  art: MapArt;
  grid: MapGrid;
  walls: readonly MapWall[];
  tokens: readonly MapPiece[];
  /** Everything else is under fog. */
  fog: { revealed: readonly CellRect[] };
  markers: readonly MapMarker[];
  permissions: { playersMayMoveOwnTokens: boolean };
  status: "draft" | "ready";
}

const readArt = object<MapArt>({ path: text });
const readCell = object<Cell>({ cx: whole, cy: whole });
/**
 * Passed along when tokens, walls and markers are read. Fog rectangles have no id and go without
 * it.
 */
const idOf = ({ id }: { id: string }) => id;

const readToken = object<MapPiece>({
  id: filled,
  name: text,
  side: word(TOKEN_SIDES),
  presentation: word(TOKEN_PRESENTATIONS),
  initialCell: readCell,
  initiallyHidden: flag,
  entryRef: optional(text),
  ownerPlayerId: optional(text),
  art: optional(readArt),
});

/**
 * Checks the form of a stored map; whether its numbers make sense is left to `mapIssues`. Fog
 * rectangles are read with `number` where cells use `whole`, so one that is off the grid lines is
 * reported there and does not make the map unreadable.
 */
export const readMap = object<BattleMap>({
  map_uid: filled,
  name: text,
  art: readArt,
  grid: object<MapGrid>({
    cols: whole,
    rows: whole,
    cellSizePx: number,
    originXPx: number,
    originYPx: number,
    rotationDeg: optional(number),
    feetPerCell: number,
  }),
  walls: list(object<MapWall>({ id: filled, x1: number, y1: number, x2: number, y2: number }), idOf),
  tokens: list(readToken, idOf),
  fog: object({ revealed: list(object<CellRect>({ x: number, y: number, w: number, h: number })) }),
  markers: list(object<MapMarker>({ id: filled, cell: readCell, note: text, dmOnly: flag }), idOf),
  permissions: object({ playersMayMoveOwnTokens: flag }),
  status: word(["draft", "ready"]),
});

/**
 * What a caller has to decide for a token; `normaliseToken` fills in the rest.
 */
export type TokenDraft = Pick<MapPiece, "id" | "name" | "side" | "initialCell"> & Partial<MapPiece>;
/**
 * Tokens are taken out and put back in so that they may be drafts as well.
 */
export type MapDraft = Pick<BattleMap, "name" | "art" | "grid"> &
  Partial<Omit<BattleMap, "tokens">> & { tokens?: readonly TokenDraft[] };

/** A token is hidden until the game master says otherwise. */
export function normaliseToken(draft: TokenDraft): MapPiece {
  // The defaults come first, so whatever the draft holds wins, even a key set to undefined. The
  // clone keeps the token from sharing its cell or art with the draft.
  return structuredClone({ presentation: "portrait", initiallyHidden: true, ...draft });
}

/**
 * The uid and the tokens come after the draft on purpose: before it, the draft's unfinished tokens
 * would replace the finished ones. A uid that is already there is kept, and `mint` runs only when
 * there is none. The clone shares no array or object with the draft, so either can change without
 * the other.
 */
export function normaliseMap(draft: MapDraft, mint = mintUid): BattleMap {
  return structuredClone({
    walls: [],
    fog: { revealed: [] },
    markers: [],
    permissions: { playersMayMoveOwnTokens: false },
    status: "draft",
    ...draft,
    map_uid: draft.map_uid ?? mint(),
    tokens: (draft.tokens ?? []).map(normaliseToken),
  });
}

/**
 * For display: a name of nothing but spaces also counts as none, and the map itself is left as it
 * is.
 */
export function mapName(map: Pick<BattleMap, "name">): string {
  return map.name.trim() || "Untitled map";
}

/**
 * Cells count from 0, so 20 columns allow 0 to 19. A grid without columns or rows holds no cell at
 * all.
 */
export function cellInGrid({ cx, cy }: Cell, grid: Pick<MapGrid, "cols" | "rows">): boolean {
  return cx >= 0 && cx <= grid.cols - 1 && cy >= 0 && cy <= grid.rows - 1;
}

export type MapIssueCode =
  | "map-uid-missing"
  | "map-grid-empty"
  | "map-grid-too-large"
  | "map-cell-size-invalid"
  | "map-feet-per-cell-invalid"
  | "map-art-path-missing"
  | "map-token-duplicate-id"
  | "map-token-out-of-bounds"
  | "map-token-owner-on-npc"
  | "map-marker-duplicate-id"
  | "map-marker-out-of-bounds"
  | "map-wall-duplicate-id"
  | "map-wall-degenerate"
  | "map-fog-rect-degenerate"
  | "map-fog-rect-not-cells";

export interface MapIssue {
  code: MapIssueCode;
  /** The id of the token, marker or wall. */
  subject?: string;
}

/**
 * Gathers all the issues it finds instead of stopping at the first; an empty list means none. One
 * fault can bring others with it: on a grid of 0 columns each token and marker is out of bounds
 * too.
 */
export function mapIssues(map: BattleMap): MapIssue[] {
  const issues: MapIssue[] = [];
  const note = (found: boolean, code: MapIssueCode, subject?: string) => {
    if (found) issues.push(subject === undefined ? { code } : { code, subject });
  };
  const seen = new Set<string>();
  // The code is part of the key, so a token and a wall may share an id. Three tokens with one id
  // give two issues, as the first is not a repeat.
  const noteRepeat = (code: MapIssueCode, id: string) => {
    note(seen.has(code + id), code, id);
    seen.add(code + id);
  };
  const { grid } = map;
  // A fraction such as 2.5, or NaN, counts as empty as well.
  const isEmpty = [grid.cols, grid.rows].some((count) => !Number.isInteger(count) || count < 1);

  note(map.map_uid === "", "map-uid-missing");
  note(isEmpty, "map-grid-empty");
  // Leaves out grids already noted as empty, so a grid gets one of the two codes at most. 256
  // passes and 257 does not.
  note(!isEmpty && Math.max(grid.cols, grid.rows) > LARGEST_GRID, "map-grid-too-large");
  // Written as "not above 0" so that NaN is caught, which `<= 0` would let through.
  note(!(grid.cellSizePx > 0), "map-cell-size-invalid");
  note(!(grid.feetPerCell > 0), "map-feet-per-cell-invalid");
  note(map.art.path === "", "map-art-path-missing");
  for (const token of map.tokens) {
    noteRepeat("map-token-duplicate-id", token.id);
    note(!cellInGrid(token.initialCell, grid), "map-token-out-of-bounds", token.id);
    note(token.ownerPlayerId !== undefined && token.side !== "party", "map-token-owner-on-npc", token.id);
  }
  for (const marker of map.markers) {
    noteRepeat("map-marker-duplicate-id", marker.id);
    note(!cellInGrid(marker.cell, grid), "map-marker-out-of-bounds", marker.id);
  }
  for (const wall of map.walls) {
    noteRepeat("map-wall-duplicate-id", wall.id);
    // A wall from (3, 4) to (3, 4) has no length. One from (3, 4) to (3, 9) is fine.
    note(wall.x1 === wall.x2 && wall.y1 === wall.y2, "map-wall-degenerate", wall.id);
  }
  for (const { x, y, w, h } of map.fog.revealed) {
    // Rectangles have no id to name, so a code may appear several times without a subject. One
    // that is 0 wide and 2.5 high gives both codes.
    note(!(w > 0 && h > 0), "map-fog-rect-degenerate");
    note(![x, y, w, h].every(Number.isInteger), "map-fog-rect-not-cells");
  }
  return issues;
}
