/** One tile of a map's picture as a PNG, with every fogged cell transparent. */
import type { CellRect } from "../../../../common/campaign/board/cells.ts";
import type { ProjectedGrid } from "../../../../common/campaign/board/projected-map.ts";
import type { TileOrder } from "../../../../common/campaign/board/tile-orders.ts";
import { packPng } from "../../../maps/files/png-packing.ts";

export interface TileSurface {
  width: number;
  height: number;
  context: OffscreenCanvasRenderingContext2D;
  encode: () => Promise<Uint8Array>;
}

export function createTileSurface(width: number, height: number): TileSurface {
  if (typeof OffscreenCanvas === "undefined") {
    throw new Error("No OffscreenCanvas: tile rendering needs a browser surface");
  }
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("No 2d context for tile rendering");
  return { width, height, context, encode: () => packPng(canvas.transferToImageBitmap()) };
}

/**
 * A pixel belongs to the cell that holds its centre, and is copied as it is. Scaling, or an edge between two pixels,
 * would blend a trace of the fogged neighbour in.
 */
function pixelsOf({ x, y, w, h }: CellRect, { cellSizePx, originXPx, originYPx }: ProjectedGrid): CellRect {
  const edge = (origin: number, cells: number) => Math.round(origin + cells * cellSizePx);
  const [left, top] = [edge(originXPx, x), edge(originYPx, y)];
  return { x: left, y: top, w: edge(originXPx, x + w) - left, h: edge(originYPx, y + h) - top };
}

export function renderTile(
  {
    art,
    grid,
    span,
    maskedTo,
  }: { art: CanvasImageSource; grid: ProjectedGrid } & Pick<TileOrder, "span" | "maskedTo">,
  makeSurface = createTileSurface,
): Promise<Uint8Array> {
  const tile = pixelsOf(span.rect, grid);
  const { context, encode } = makeSurface(Math.max(1, tile.w), Math.max(1, tile.h));
  context.imageSmoothingEnabled = false;
  for (const part of maskedTo?.map(({ cx, cy }) => ({ x: cx, y: cy, w: 1, h: 1 })) ?? [span.rect]) {
    const { x, y, w, h } = pixelsOf(part, grid);
    if (w > 0 && h > 0) context.drawImage(art, x, y, w, h, x - tile.x, y - tile.y, w, h);
  }
  return encode();
}
