/*
 * Slides the view with the pointer, adding the screen distance since the press to where the
 * viewport stood then; the current zoom is kept.
 */
import { minus } from "../drawing/geometry.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import type { Gesture, Pointer } from "./gesture.ts";

export function startPan(editor: MapEditor, press: Pointer): Gesture {
  const start = editor.get().viewport;
  return {
    move({ screen }) {
      const [dx, dy] = minus(screen, press.screen);
      editor.set({ viewport: { ...editor.get().viewport, x: start.x + dx, y: start.y + dy } });
    },
  };
}
