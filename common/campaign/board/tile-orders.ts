/** Cutting a map into the tiles that hold something revealed. A tile wholly under fog is never made. */
import type { Cell, CellRect } from "./cells.ts";
import type { FogMask } from "./fog-rects.ts";

export interface TileSpan {
  tx: number;
  ty: number;
  rect: CellRect;
}

export interface TileOrder {
  mapUid: string;
  span: TileSpan;
  /** The revealed cells of a tile on the edge of the fog. Null when all are. */
  maskedTo: Cell[] | null;
  /** Changes whenever the tile would look different. */
  signature: string;
}

export interface TileFog extends FogMask {
  /** Stands for the picture and for how the grid lies on it. */
  artSignature: string;
}

export function subdivideTile(
  { mapUid, span: { rect: parent } }: Pick<TileOrder, "mapUid" | "span">,
  fog: TileFog,
  size: number,
): TileOrder[] {
  if (!Number.isInteger(size) || size < 1) return [];
  const [right, bottom] = [parent.x + parent.w, parent.y + parent.h];
  const orders: TileOrder[] = [];
  for (let y = parent.y; y < bottom; y += size) {
    for (let x = parent.x; x < right; x += size) {
      const rect = { x, y, w: Math.min(size, right - x), h: Math.min(size, bottom - y) };
      const revealed = revealedCells(rect, fog);
      if (revealed.length === 0) continue;
      const maskedTo = revealed.length === rect.w * rect.h ? null : revealed;
      const cells = maskedTo?.map(({ cx, cy }) => (cy - y) * rect.w + cx - x).join() ?? "all";
      orders.push({
        mapUid,
        span: { tx: Math.floor(x / size), ty: Math.floor(y / size), rect },
        maskedTo,
        signature: `${fog.artSignature}|${x},${y},${rect.w},${rect.h}|${cells}`,
      });
    }
  }
  return orders;
}

export const tileOrders = (mapUid: string, fog: TileFog, size: number): TileOrder[] =>
  subdivideTile(
    { mapUid, span: { tx: 0, ty: 0, rect: { x: 0, y: 0, w: fog.cols, h: fog.rows } } },
    fog,
    size,
  );

function revealedCells({ x, y, w, h }: CellRect, { cells, cols }: FogMask): Cell[] {
  const revealed: Cell[] = [];
  for (let cy = y; cy < y + h; cy += 1) {
    for (let cx = x; cx < x + w; cx += 1) if (cells[cy * cols + cx]) revealed.push({ cx, cy });
  }
  return revealed;
}
