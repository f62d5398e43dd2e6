/*
 * Turns an item about its own x and y by the angle the pointer has swept since the press, starting
 * from the drawing as it was then, so that moves do not add up.
 */
import { changeItems } from "../drawing/drawing-edits.ts";
import type { KnownItem, Point } from "../drawing/drawing.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import type { Gesture, Pointer } from "./gesture.ts";

/** With Shift in steps of 15 degrees. */
export function startRotate(editor: MapEditor, item: KnownItem, press: Pointer): Gesture {
  const { drawing } = editor.get();
  const angleTo = ([x, y]: Point) => (Math.atan2(y - item.y, x - item.x) * 180) / Math.PI;
  return {
    move({ sheet, shift }) {
      const step = shift ? 15 : 1;
      // From 350 degrees, a sweep from 10 to 40 gives 380, stored as 20; Shift rounds it to 375,
      // stored as 15.
      const angle = Math.round((item.rotation + angleTo(sheet) - angleTo(press.sheet)) / step) * step;
      editor.replace({ drawing: changeItems(drawing, [item.id], { rotation: (angle + 720) % 360 }) });
    },
  };
}
