import type { Point } from "./layered-layout.ts";

/** How far a line that goes round cards keeps from them. */
export const GAP = 20;

interface Box extends Point {
  width: number;
  height: number;
}

/** Where a line from below can go up past all boxes between its two heights, on whichever side is nearer. */
export function wayAround(boxes: readonly Box[], from: Point, to: Point): number {
  const between = boxes.filter(({ y, height }) => y < from.y && y + height > to.y);
  const right = sideOf(between, Math.max(from.x, to.x));
  // The left side is the right one of the mirrored picture.
  const mirrored = between.map((box) => ({ ...box, x: -box.x - box.width }));
  const left = -sideOf(mirrored, Math.max(-from.x, -to.x));
  const detour = (side: number) => Math.abs(side - from.x) + Math.abs(side - to.x);
  return detour(left) < detour(right) ? left : right;
}

function sideOf(boxes: readonly Box[], start: number): number {
  return boxes
    .toSorted((a, b) => a.x - b.x)
    .reduce((side, { x, width }) => {
      const isInTheWay = x - GAP < side && x + width + GAP > side;
      return isInTheWay ? x + width + GAP : side;
    }, start);
}
