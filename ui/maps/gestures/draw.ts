/*
 * Draws a rectangle or an ellipse while the pointer is dragged. Each move builds the item anew
 * under one id and adds it to the drawing as it stood at the press, so a preview takes the place
 * of the one before. The release gives a mere click a shape of fixed size, then hands over to the
 * select tool with the new shape selected.
 */
import { addItem, newTag } from "../drawing/drawing-edits.ts";
import { FILL, frameAt, INK, type MapLayer, type Point, type ShapeItem } from "../drawing/drawing.ts";
import { minus } from "../drawing/geometry.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import { LEAST_DRAG, type Gesture, type Pointer } from "./gesture.ts";

/** A rectangle or an ellipse, from corner to corner; with Shift as wide as it is tall. */
export function startDraw(
  editor: MapEditor,
  layer: MapLayer,
  shape: ShapeItem["shape"],
  press: Pointer,
): Gesture {
  const { drawing } = editor.get();
  const id = newTag(drawing, "shape");
  function show(centre: Point, width: number, height: number): void {
    const item: ShapeItem = {
      kind: "shape",
      ...frameAt(id, centre),
      shape,
      width,
      height,
      fill: FILL,
      fillOpacity: 1,
      stroke: INK,
      strokeWidth: 2,
      cornerRadius: 0,
    };
    editor.replace({ drawing: addItem(drawing, layer.id, item) });
  }
  let isMoved = false;
  return {
    move({ sheet, shift }) {
      const span = minus(sheet, press.sheet);
      const longer = Math.max(...span.map(Math.abs));
      // With Shift both parts take the longer length but keep their own signs: a span of 30, -10
      // becomes 30, -30.
      const [dx = 0, dy = 0] = shift ? span.map((part) => (part < 0 ? -longer : longer)) : span;
      isMoved ||= longer >= LEAST_DRAG;
      if (isMoved)
        show(
          [press.sheet[0] + dx / 2, press.sheet[1] + dy / 2],
          Math.max(1, Math.abs(dx)),
          Math.max(1, Math.abs(dy)),
        );
    },
    release() {
      if (!isMoved) show(press.sheet, 160, 120);
      editor.setTool("select");
      editor.setSelection([id]);
    },
  };
}
