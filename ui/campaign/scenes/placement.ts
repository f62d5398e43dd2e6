/** Moving, resizing and turning a piece on the frame. Distances are in percent of the frame's width and height. */
import type { Placement } from "../../../common/campaign/table-words.ts";
import { counted } from "../../../common/display-words.ts";

/** The frame is 16 by 9, so a percent across is longer than one down; turning must reckon with that. */
const ASPECT = 16 / 9;
const SMALLEST_PCT = 3;
const SNAP_DEG = 15;

interface Offset {
  x: number;
  y: number;
}

const tidy = (value: number) => Math.round(value * 10) / 10;

function turned({ x, y }: Offset, degrees: number): Offset {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
  return { x: x * cos - (y * sin) / ASPECT, y: x * ASPECT * sin + y * cos };
}

export const movedBy = (from: Placement, by: Offset): Placement => ({
  ...from,
  xPct: tidy(from.xPct + by.x),
  yPct: tidy(from.yPct + by.y),
});

/** `corner` is -1 or 1 each way. The opposite corner stays where it is, however the piece is turned. */
export function resizedBy(from: Placement, corner: Offset, by: Offset): Placement {
  const rotation = from.rotationDeg ?? 0;
  const own = turned(by, -rotation);
  const widthPct = Math.max(SMALLEST_PCT, from.widthPct + own.x * corner.x);
  const heightPct = Math.max(SMALLEST_PCT, from.heightPct + own.y * corner.y);
  const [wider, taller] = [widthPct - from.widthPct, heightPct - from.heightPct];
  const centre = turned({ x: (wider * corner.x) / 2, y: (taller * corner.y) / 2 }, rotation);
  return movedBy(
    { ...from, widthPct: tidy(widthPct), heightPct: tidy(heightPct) },
    { x: centre.x - wider / 2, y: centre.y - taller / 2 },
  );
}

/** Shrunk to the shape of its picture, so that no bare box stands beside that. `ratio` is width by height. */
export function huggedTo(from: Placement, ratio: number): Placement {
  const own = (from.widthPct * ASPECT) / from.heightPct;
  return ratio > own
    ? { ...from, heightPct: tidy((from.heightPct * own) / ratio) }
    : { ...from, widthPct: tidy((from.widthPct * ratio) / own) };
}

/** The handle above the piece follows the pointer. */
export function turnedTowards(from: Placement, point: Offset, { snaps }: { snaps: boolean }): Placement {
  const across = (point.x - from.xPct - from.widthPct / 2) * ASPECT;
  const up = from.yPct + from.heightPct / 2 - point.y;
  const step = snaps ? SNAP_DEG : 1;
  return { ...from, rotationDeg: Math.round((Math.atan2(across, up) * 180) / Math.PI / step) * step };
}

const ARROWS: Record<string, Offset | undefined> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** Null for a key that means nothing here. */
export function placedByKey(
  from: Placement,
  { key, shiftKey }: { key: string; shiftKey: boolean },
): Placement | null {
  const arrow = ARROWS[key];
  if (arrow)
    return shiftKey
      ? resizedBy(from, { x: 1, y: 1 }, turned(arrow, from.rotationDeg ?? 0))
      : movedBy(from, arrow);
  if (key.toLowerCase() !== "r") return null;
  return { ...from, rotationDeg: (from.rotationDeg ?? 0) + (shiftKey ? -SNAP_DEG : SNAP_DEG) };
}

export function placementDescription({ widthPct, heightPct, rotationDeg }: Placement): string {
  const turn = rotationDeg ? `, turned ${Math.round(rotationDeg)}°` : "";
  return `${Math.round(widthPct)}% wide, ${Math.round(heightPct)}% tall${turn}. Drag it to move it, a corner to resize it, or the round handle to turn it (hold Shift to snap). Without a mouse, use the arrow keys to move it, Shift with them to resize it, and R or Shift R to turn it.`;
}

export const isOffFrame = ({ xPct, yPct, widthPct, heightPct }: Placement): boolean =>
  xPct >= 100 || yPct >= 100 || xPct + widthPct <= 0 || yPct + heightPct <= 0;

/** Null when every piece lies wholly on the frame. */
export function offFrameNote(placements: readonly Placement[]): string | null {
  const off = placements.filter(isOffFrame).length;
  const overhangs = ({ xPct, yPct, widthPct, heightPct }: Placement) =>
    Math.min(xPct, yPct) < 0 || tidy(Math.max(xPct + widthPct, yPct + heightPct)) > 100;
  const cropped = placements.filter((placement) => overhangs(placement) && !isOffFrame(placement)).length;
  const parts = [
    ...(off > 0 ? [`${counted(off, "piece sits", "pieces sit")} entirely off this frame`] : []),
    ...(cropped > 0 ? [`${counted(cropped, "is", "are")} partly cropped by it`] : []),
  ];
  if (parts.length === 0) return null;
  return `${parts.join(" and ")}. ${off + cropped === 1 ? "It is" : "They are"} still sent to your table. The frame crops, it does not hide. To keep something back, change who may see it in Who sees what: Starts hidden is preparation for a live reveal and does not decide what travels.`;
}
