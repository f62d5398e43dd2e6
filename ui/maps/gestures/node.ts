/** The points of a finished line or region. */
import { changeItems } from "../drawing/drawing-edits.ts";
import { isClosed, type LineItem, type Point } from "../drawing/drawing.ts";
import { OUTLINE_DENSITY, toFrame } from "../drawing/geometry.ts";
import { nearestOnItem } from "../drawing/hit-test.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import type { Gesture, Pointer } from "./gesture.ts";

function setPoints(editor: MapEditor, line: LineItem, points: readonly Point[]): void {
  editor.replace({ drawing: changeItems<LineItem>(editor.get().drawing, [line.id], { points }) });
}

/**
 * Only the points change while the line's frame stays, so the frame from the press can translate
 * every later pointer.
 */
export function startNodeDrag(editor: MapEditor, line: LineItem, place: number): Gesture {
  return { move: ({ sheet }) => setPoints(editor, line, line.points.with(place, toFrame(line, sheet))) };
}

export function startNewNode(editor: MapEditor, line: LineItem, { sheet }: Pointer): Gesture {
  // A smooth line has several stretches for each gap between points. With a density of 8, stretch
  // 17 gives floor(17 / 8) + 1 = 3, so the new point goes between points 2 and 3.
  const place = Math.floor(nearestOnItem(line, sheet).place / (line.smooth ? OUTLINE_DENSITY : 1)) + 1;
  const points = line.points.toSpliced(place, 0, toFrame(line, sheet));
  setPoints(editor, line, points);
  return startNodeDrag(editor, { ...line, points }, place);
}

export function removeNode(editor: MapEditor, line: LineItem, place: number): void {
  // A closed outline keeps three points and an open line two; below that the press changes
  // nothing.
  if (line.points.length > (isClosed(line) ? 3 : 2)) setPoints(editor, line, line.points.toSpliced(place, 1));
}
