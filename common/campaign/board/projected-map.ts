/** A battle map as one audience receives it. What is withheld is absent: it has no place for a wall or a fogged cell. */
import type { Cell, CellRect, GridSize } from "./cells.ts";

/** Sizes and the offset are in pixels of the map's picture. */
export interface ProjectedGrid extends GridSize {
  cellSizePx: number;
  originXPx: number;
  originYPx: number;
  feetPerCell: number;
  rotationDeg?: number;
}

export interface ProjectedToken {
  id: string;
  side: "party" | "npc";
  presentation: "portrait" | "name" | "number" | "none";
  cell: Cell;
  /** With `projectionRef` or not at all: a piece has a name only for those who know its entry. */
  name?: string;
  projectionRef?: string;
  ownerAudienceKey?: string;
  artProjectionUid?: string;
}

export interface ProjectedMarker {
  id: string;
  cell: Cell;
  note: string;
}

/** Every id in it is a projection uid, made for this audience alone. */
export interface MapProjection {
  map_uid: string;
  grid: ProjectedGrid;
  tokens: ProjectedToken[];
  markers: ProjectedMarker[];
  revealed: CellRect[];
  permissions: { playersMayMoveOwnTokens: boolean };
}

/** What fits on a token: "Tamsin Reed" is TR, "Wader 12" is W12. */
export function tokenLetters(name: string): string {
  const words = name.match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}'’]*/gu) ?? [];
  const [first, last] = [words[0], words.at(-1)];
  if (first === undefined || last === undefined) return "?";
  const start = (word: string, length: number) => Array.from(word).slice(0, length).join("");
  if (words.length === 1) return start(first, 2);
  return (start(first, 1) + (/^\d{1,2}$/.test(last) ? last : start(last, 1))).toUpperCase();
}
