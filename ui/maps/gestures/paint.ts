import type { MapLayer } from "../drawing/drawing.ts";
import type { MapEditor, PaintStroke } from "../maker/map-editor.ts";
import type { Gesture, Pointer } from "./gesture.ts";

/** The stroke reaches the layer whole, at the release: a wash does not darken where it crosses itself. */
export function startPaint(editor: MapEditor, layer: MapLayer, press: Pointer): Gesture {
  const {
    brush,
    tool,
    drawing: { width, height },
  } = editor.get();
  let stroke: PaintStroke = {
    layer: layer.id,
    colour: tool === "eraser" ? null : brush.colour,
    size: brush.size,
    points: [press.sheet],
    sheet: { width, height },
  };
  editor.set({ wetStroke: stroke });
  return {
    move({ sheet }) {
      stroke = { ...stroke, points: [...stroke.points, sheet] };
      editor.set({ wetStroke: stroke });
    },
    release() {
      editor.set({ wetStroke: null });
      editor.commit({ strokes: [...editor.get().strokes, stroke] });
    },
  };
}
