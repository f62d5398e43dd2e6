/**
 * The picture with its grid, the fog and the walls. Each is one canvas the size of the frame, whatever the size of the
 * map, and is painted again only when its own part or the view changes.
 */
import { memo, useLayoutEffect, useRef } from "react";
import type { CellRect } from "../../../common/campaign/board/cells.ts";
import { fogMask, revealedOnGrid } from "../../../common/campaign/board/fog-rects.ts";
import type { MapGrid, MapWall } from "../store/battle-maps.ts";
import type { BoardView, Size } from "./board-view.ts";

interface Sight {
  view: BoardView;
  size: Size;
}

/** `colour` answers a token of the board's theme. */
type Paint = (context: CanvasRenderingContext2D, colour: (token: string) => string) => void;

/**
 * `paint` is a new function at each render of a layer, so each render repaints; it is the `memo`
 * around the layer that keeps its canvas still while its props stay the same objects. Paint
 * functions count in CSS pixels, because the device's ratio is set as a scale before they run.
 */
function Layer({ size, paint }: { size: Size; paint: Paint }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const ratio = window.devicePixelRatio;
  useLayoutEffect(() => {
    // The frame has no size until it has been measured.
    const context = size.width > 0 && size.height > 0 && canvas.current!.getContext("2d");
    if (!context) return;
    const style = getComputedStyle(canvas.current!);
    // Without the reset the scale of the last painting would still be in force, and a ratio of 2
    // would become 4. It also wipes the old pixels, dashes and alpha.
    context.reset();
    context.scale(ratio, ratio);
    paint(context, (token) => style.getPropertyValue(token));
  }, [paint, ratio, size]);
  return (
    <canvas ref={canvas} width={Math.round(size.width * ratio)} height={Math.round(size.height * ratio)} />
  );
}

/** Below this the lines would be all there is to see. */
const SMALLEST_RULED_CELL = 7;

export const GroundLayer = memo(function GroundLayer({
  view,
  size,
  grid,
  art,
}: Sight & { grid: MapGrid; art: ImageBitmap | null }) {
  const paint: Paint = (context, colour) => {
    const [width, height] = [grid.cols * view.cell, grid.rows * view.cell];
    context.translate(view.x, view.y);
    context.fillStyle = art ? `rgb(${colour("--scrim-rgb")})` : `rgba(${colour("--line-rgb")}, 0.22)`;
    context.fillRect(0, 0, width, height);
    if (art) {
      const { originXPx, originYPx, cols, rows, cellSizePx } = grid;
      // The grid says which part of the picture to take: 20 columns of 70 pixels are 1400 source
      // pixels from `originXPx`, and with a `view.cell` of 40 they are squeezed into 800.
      context.drawImage(art, originXPx, originYPx, cols * cellSizePx, rows * cellSizePx, 0, 0, width, height);
    }
    if (view.cell < SMALLEST_RULED_CELL) return;
    context.fillStyle = `rgba(${colour("--scrim-rgb")}, 0.3)`;
    // The context is already moved by `start`, so it is added before rounding and taken off again:
    // from 10.3, with cells of 20.5, the first line falls at 20.7, which is pixel 31 of the frame.
    const crisp = (cells: number, start: number) => Math.round(start + cells * view.cell) - start;
    for (let col = 1; col < grid.cols; col += 1) context.fillRect(crisp(col, view.x), 0, 1, height);
    for (let row = 1; row < grid.rows; row += 1) context.fillRect(0, crisp(row, view.y), width, 1);
  };
  return <Layer size={size} paint={paint} />;
});

function hatchedFog(colour: (token: string) => string): OffscreenCanvas {
  const tile = new OffscreenCanvas(10, 10);
  const context = tile.getContext("2d")!;
  context.fillStyle = `rgba(${colour("--scrim-rgb")}, 0.66)`;
  context.fillRect(0, 0, 10, 10);
  context.strokeStyle = `rgba(${colour("--line-rgb")}, 0.1)`;
  context.lineWidth = 2;
  // The outer two strokes fill the corners that the diagonals of neighbouring tiles cut across;
  // without them each hatch line would have nicks where tiles meet.
  context.stroke(new Path2D("M-5 5L5 -5M-5 15L15 -5M5 15L15 5"));
  return tile;
}

export const FogLayer = memo(function FogLayer({
  view,
  size,
  grid,
  revealed,
}: Sight & { grid: MapGrid; revealed: readonly CellRect[] }) {
  const paint: Paint = (context, colour) => {
    const { cols, rows } = grid;
    // On whole pixels, or a seam of fog shows between two regions that touch.
    const across = (col: number) => Math.round(view.x + col * view.cell);
    const down = (row: number) => Math.round(view.y + row * view.cell);
    context.fillStyle = context.createPattern(hatchedFog(colour), "repeat")!;
    context.fillRect(across(0), down(0), across(cols) - across(0), down(rows) - down(0));
    const rects = revealedOnGrid(revealed, grid);
    // Each width is the gap between two rounded edges, so neighbours share an edge: from 0, with
    // cells of 10.4, the edges fall at 0, 10, 21 and 31, and the widths are 10, 11 and 10.
    for (const { x, y, w, h } of rects)
      context.clearRect(across(x), down(y), across(x + w) - across(x), down(y + h) - down(y));

    const { cells } = fogMask(rects, grid);
    // Columns need the bounds check, since column -1 would read the last cell of the row above. A
    // row off the grid reads nothing from the array and so counts as fog by itself.
    const isFog = (col: number, row: number) => col < 0 || col >= cols || !cells[row * cols + col];
    context.fillStyle = colour("--accent-host");
    for (const { x, y, w, h } of rects) {
      for (let col = x; col < x + w; col += 1) {
        // The line is two pixels thick and centred on the edge; the extra pixel at each end fills
        // the corner where it meets an upright one.
        const length = across(col + 1) - across(col) + 2;
        if (isFog(col, y - 1)) context.fillRect(across(col) - 1, down(y) - 1, length, 2);
        if (isFog(col, y + h)) context.fillRect(across(col) - 1, down(y + h) - 1, length, 2);
      }
      for (let row = y; row < y + h; row += 1) {
        const length = down(row + 1) - down(row);
        if (isFog(x - 1, row)) context.fillRect(across(x) - 1, down(row), 2, length);
        if (isFog(x + w, row)) context.fillRect(across(x + w) - 1, down(row), 2, length);
      }
    }
  };
  return <Layer size={size} paint={paint} />;
});

export const WallLayer = memo(function WallLayer({
  view,
  size,
  walls,
}: Sight & { walls: readonly MapWall[] }) {
  const paint: Paint = (context, colour) => {
    context.strokeStyle = colour("--fg-1");
    context.globalAlpha = 0.8;
    context.lineWidth = view.cell < SMALLEST_RULED_CELL ? 1 : 2;
    context.setLineDash([5, 4]);
    // Walls run between cell corners, so an `x1` of 2, with `view.x` at 10 and cells of 40, starts
    // at 90.
    for (const { x1, y1, x2, y2 } of walls) {
      context.beginPath();
      context.moveTo(view.x + x1 * view.cell, view.y + y1 * view.cell);
      context.lineTo(view.x + x2 * view.cell, view.y + y2 * view.cell);
      context.stroke();
    }
  };
  return <Layer size={size} paint={paint} />;
});
