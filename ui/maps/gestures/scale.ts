/*
 * Works out an item's new scale from where a dragged handle is, and applies it on each move to the
 * drawing and item as they were at the start, so that rounding and earlier moves leave no trace.
 */
import { changeItems } from "../drawing/drawing-edits.ts";
import type { KnownItem, Point } from "../drawing/drawing.ts";
import { minus, turned } from "../drawing/geometry.ts";
import { frameBox } from "../drawing/hit-test.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import type { Gesture } from "./gesture.ts";

const LEAST_SCALE = 0.02;

/** `handle` is made of the letters n, s, e and w. */
export function scaleFromHandle(
  item: KnownItem,
  handle: string,
  point: Point,
  { keepAspect }: { keepAspect: boolean },
) {
  // Turning the point back by the item's rotation lets it be compared with the unrotated frame.
  const [x, y] = turned(minus(point, [item.x, item.y]), -item.rotation);
  const { left, top, right, bottom } = frameBox(item);
  // A factor on the present scale: reach 150, edge 50 and scale 2 give 1.5, so the scale becomes
  // 3. The 1e-6 prevents division by zero.
  const growth = (reach: number, edge: number, scale: number) =>
    Math.abs(reach) / Math.max(1e-6, Math.abs(edge)) / Math.abs(scale);
  // The sign survives, so a mirrored item stays mirrored. An axis the handle does not move has no
  // factor and falls back to 1.
  const grown = (scale: number, factor = 1) =>
    Math.sign(scale) * Math.max(LEAST_SCALE, Math.abs(scale) * factor);
  const across = /[ew]/.test(handle)
    ? growth(x, handle.includes("e") ? right : left, item.scaleX)
    : undefined;
  const down = /[ns]/.test(handle) ? growth(y, handle.includes("s") ? bottom : top, item.scaleY) : undefined;
  // Only a corner moves both axes; the larger factor then serves for both.
  const both = keepAspect && across !== undefined && down !== undefined ? Math.max(across, down) : undefined;
  return { scaleX: grown(item.scaleX, both ?? across), scaleY: grown(item.scaleY, both ?? down) };
}

/** A stamp keeps its proportions unless Shift is held; anything else only while it is. */
export function startScale(editor: MapEditor, item: KnownItem, handle: string): Gesture {
  const { drawing } = editor.get();
  return {
    move({ sheet, shift }) {
      const scale = scaleFromHandle(item, handle, sheet, { keepAspect: (item.kind === "stamp") !== shift });
      editor.replace({ drawing: changeItems(drawing, [item.id], scale) });
    },
  };
}
