import { addItem, newTag } from "../drawing/drawing-edits.ts";
import { frameAt, INK, sheetFactor, type MapLayer, type StampItem } from "../drawing/drawing.ts";
import { minus } from "../drawing/geometry.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import { LEAST_DRAG, type Gesture, type Pointer } from "./gesture.ts";

/** A click places a stamp of the usual size; a drag sizes it. */
export function startPlace(editor: MapEditor, layer: MapLayer, press: Pointer): Gesture {
  const { drawing, stamp, tint } = editor.get();
  const id = newTag(drawing, "stamp");
  // Behind the stamps that stand lower on the sheet, so that a range overlaps as it would in the land.
  const lower = layer.items.findIndex((item) => item.kind === "stamp" && item.y > press.sheet[1]);
  function show(width: number): void {
    const item: StampItem = {
      kind: "stamp",
      ...frameAt(id, press.sheet),
      stamp: stamp.id,
      width,
      height: Math.max(1, width / stamp.aspect),
      tint: tint === INK ? undefined : tint,
    };
    editor.replace({ drawing: addItem(drawing, layer.id, item, lower < 0 ? Infinity : lower) });
  }
  show(120 * sheetFactor(drawing));
  let isSized = false;
  return {
    move({ sheet, screen }) {
      const reach = Math.max(...minus(sheet, press.sheet).map(Math.abs));
      // On a sheet seen from afar, three of its pixels are less than a steady hand.
      isSized ||=
        reach >= LEAST_DRAG && minus(screen, press.screen).some((part) => Math.abs(part) >= LEAST_DRAG);
      if (isSized) show(Math.max(1, 2 * reach));
    },
    release: () => editor.setSelection([id]),
  };
}
