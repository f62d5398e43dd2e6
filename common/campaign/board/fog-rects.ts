/** Fog is stored as the rectangles that were lifted out of it. Everything else is covered. */
import type { Cell, CellRect, GridSize } from "./cells.ts";

/** What is left of each rectangle: above the cut, below it, then to its left and to its right. */
export function subtractRect(rects: readonly CellRect[], cut: CellRect): CellRect[] {
  return rects.flatMap((rect) => {
    const shared = overlapOf(rect, cut);
    if (!shared) return [rect];
    const [right, bottom] = [shared.x + shared.w, shared.y + shared.h];
    return [
      { ...rect, h: shared.y - rect.y },
      { ...rect, y: bottom, h: rect.y + rect.h - bottom },
      { ...shared, x: rect.x, w: shared.x - rect.x },
      { ...shared, x: right, w: rect.x + rect.w - right },
    ].filter(({ w, h }) => w > 0 && h > 0);
  });
}

function overlapOf(one: CellRect, other: CellRect): CellRect | null {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const w = Math.min(one.x + one.w, other.x + other.w) - x;
  const h = Math.min(one.y + one.h, other.y + other.h) - y;
  return w > 0 && h > 0 ? { x, y, w, h } : null;
}

/** Cut to the grid and to whole cells. A cell that a rectangle only partly holds stays under fog. */
export function revealedOnGrid(rects: readonly CellRect[], { cols, rows }: GridSize): CellRect[] {
  return rects.flatMap((rect) => {
    const [x, y] = [Math.ceil(rect.x), Math.ceil(rect.y)];
    const whole = { x, y, w: Math.floor(rect.x + rect.w) - x, h: Math.floor(rect.y + rect.h) - y };
    return overlapOf(whole, { x: 0, y: 0, w: Math.floor(cols), h: Math.floor(rows) }) ?? [];
  });
}

export const isRevealed = (rects: readonly CellRect[], { cx, cy }: Cell): boolean =>
  rects.some(({ x, y, w, h }) => cx >= x && cx < x + w && cy >= y && cy < y + h);

/** The cell and its eight neighbours: what one press of a fog tool changes. */
export const blockAround = ({ cx, cy }: Cell, grid: GridSize): CellRect =>
  revealedOnGrid([{ x: cx - 1, y: cy - 1, w: 3, h: 3 }], grid)[0] ?? { x: cx, y: cy, w: 1, h: 1 };

/** One byte a cell, row by row: 1 where the fog is lifted. */
export interface FogMask extends GridSize {
  cells: Uint8Array;
}

export function fogMask(rects: readonly CellRect[], { cols, rows }: GridSize): FogMask {
  const mask = { cols, rows, cells: new Uint8Array(cols * rows) };
  for (const rect of revealedOnGrid(rects, mask)) paintMask(mask, rect, 1);
  return mask;
}

export function paintMask({ cells, cols }: FogMask, { x, y, w, h }: CellRect, value: 0 | 1): void {
  for (let row = y; row < y + h; row += 1) cells.fill(value, row * cols + x, row * cols + x + w);
}

/** The same cells as rectangles that do not overlap, so that a long stroke does not leave hundreds of blocks. */
export function rectsOfMask({ cells, cols, rows }: FogMask): CellRect[] {
  const rects: CellRect[] = [];
  const lastAt = new Map<number, CellRect>();
  for (let y = 0; y < rows; y += 1) {
    const row = cells.subarray(y * cols, (y + 1) * cols);
    for (let x = row.indexOf(1); x >= 0;) {
      const gap = row.indexOf(0, x);
      const w = (gap < 0 ? cols : gap) - x;
      const above = lastAt.get(x);
      if (above?.w === w && above.y + above.h === y) above.h += 1;
      else {
        const rect = { x, y, w, h: 1 };
        lastAt.set(x, rect);
        rects.push(rect);
      }
      x = row.indexOf(1, x + w);
    }
  }
  return rects;
}
