/** Places on a board. Cells count from 0 at the top left; a cell's own numbers are those of its top left corner. */

export interface Cell {
  cx: number;
  cy: number;
}

export interface CellRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface GridSize {
  cols: number;
  rows: number;
}

export const isSameCell = (one: Cell | null, other: Cell | null): boolean =>
  one !== null && other !== null && one.cx === other.cx && one.cy === other.cy;

export const clampedCell = ({ cx, cy }: Cell, { cols, rows }: GridSize): Cell => ({
  cx: Math.max(0, Math.min(cols - 1, cx)),
  cy: Math.max(0, Math.min(rows - 1, cy)),
});

/** As on a chessboard: A1 at the top left, then B1, and AA1 after Z1. */
export function cellLabel({ cx, cy }: Cell): string {
  let letters = "";
  for (let rest = Math.floor(cx); rest >= 0; rest = Math.floor(rest / 26) - 1) {
    letters = String.fromCharCode(65 + (rest % 26)) + letters;
  }
  return `${letters || "?"}${cy + 1}`;
}

/** The cells that a straight stroke passes, both ends included: a quick hand skips many between two events. */
export function cellsAlong(from: Cell, to: Cell): Cell[] {
  const steps = Math.max(Math.abs(to.cx - from.cx), Math.abs(to.cy - from.cy));
  return Array.from({ length: steps + 1 }, (_, step) => ({
    cx: Math.round(from.cx + ((to.cx - from.cx) * step) / (steps || 1)),
    cy: Math.round(from.cy + ((to.cy - from.cy) * step) / (steps || 1)),
  }));
}
