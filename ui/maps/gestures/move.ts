/*
 * Drags the selected items. Each move shifts them from the drawing at the press by the full
 * distance since then, so nothing adds up and coming back to the start undoes the shift.
 */
import { moveItems } from "../drawing/drawing-edits.ts";
import { distance, minus } from "../drawing/geometry.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import { LEAST_DRAG, type Gesture, type Pointer } from "./gesture.ts";

export function startMove(editor: MapEditor, press: Pointer): Gesture {
  const { drawing, selection } = editor.get();
  let isMoving = false;
  return {
    move({ sheet, screen }) {
      // A hand that trembles while it selects moves nothing.
      isMoving ||= distance(screen, press.screen) >= LEAST_DRAG;
      if (isMoving) editor.replace({ drawing: moveItems(drawing, selection, minus(sheet, press.sheet)) });
    },
  };
}
