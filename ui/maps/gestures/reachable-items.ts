/** What the pointer can take hold of. */
import { findItem, guideOf, isBareGuide } from "../drawing/drawing-edits.ts";
import type { KnownItem, MapDrawing, Point } from "../drawing/drawing.ts";
import { mapHitTest, sheetCorners } from "../drawing/hit-test.ts";
import type { MapMakerState } from "../maker/map-editor.ts";
import { REACH } from "./gesture.ts";

/** Back to front. */
export function reachableItems(
  { drawing, hiddenItems }: MapMakerState,
  { evenLocked = false } = {},
): KnownItem[] {
  // Flattening keeps the layers' back-to-front order. `evenLocked` lets in locked layers, but a
  // hidden layer stays out either way.
  const items = drawing.layers
    .filter(({ visible, locked }) => visible && (evenLocked || !locked))
    .flatMap((layer) => layer.items);
  // A bare guide gives way to its label only while that label is among `items`; with the label's
  // layer out of reach, the guide itself can be taken hold of.
  const guides = new Set(items.map((item) => item.kind === "label" && item.pathId));
  return items
    .filter((item) => item.kind !== "unknown")
    .filter((item) => !hiddenItems.has(item.id) && !(isBareGuide(item) && guides.has(item.id)));
}

export function itemAt(
  state: MapMakerState,
  point: Point,
  among = reachableItems(state),
): KnownItem | undefined {
  // Searching from the end finds the frontmost hit. Dividing by the zoom turns screen pixels into
  // sheet pixels: at zoom 0.5 the reach doubles.
  return among.findLast((item) =>
    mapHitTest(item, point, REACH / 2 / state.viewport.zoom, (tag) => findItem(state.drawing, tag)?.item),
  );
}

/** A label on a line is where its line is. */
export const cornersOnSheet = (drawing: MapDrawing, item: KnownItem): Point[] =>
  sheetCorners(guideOf(drawing, item) ?? item);
