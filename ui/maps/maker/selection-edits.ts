/** What keys and buttons do to the selection. */
import {
  addItem,
  changeItems,
  deleteItems,
  duplicateItems,
  findItem,
  guideOf,
  isBareGuide,
  knownItems,
  moveItems,
  newTag,
} from "../drawing/drawing-edits.ts";
import { INK, type LabelItem, type Point } from "../drawing/drawing.ts";
import { toSheet } from "../drawing/geometry.ts";
import { sizeOf } from "../drawing/hit-test.ts";
import { pathFromWorldPoints } from "../drawing/new-items.ts";
import { toSheetPixels } from "../drawing/normalised-coords.ts";
import { changePin, pinsOf, positionAt, removePin } from "../pins/pin-edits.ts";
import type { MapEditor } from "./map-editor.ts";

/**
 * A selected pin goes first, and the drawing is then left alone. Ids in the selection that the
 * drawing does not know count as nothing, so no empty change is committed for them.
 */
export function deleteSelection(editor: MapEditor): void {
  const { drawing, selection, pins, selectedPin } = editor.get();
  if (selectedPin !== null) editor.commit({ pins: removePin(pins, selectedPin) });
  else if (knownItems(drawing, selection).length > 0)
    editor.commit({ drawing: deleteItems(drawing, selection) });
  editor.setSelection([]);
}

/**
 * The copies become the selection after the commit that brings them into the drawing, so repeating
 * it duplicates the newest copies.
 */
export function duplicateSelection(editor: MapEditor): void {
  const { drawing, copies } = duplicateItems(editor.get().drawing, editor.get().selection);
  if (copies.length === 0) return;
  editor.commit({ drawing });
  editor.setSelection(copies);
}

/**
 * Moves the selected pin if it is found, otherwise the selected items. `by` is in sheet pixels,
 * but a pin's position is normalised, so it is converted to pixels, moved and converted back.
 */
export function nudgeSelection(editor: MapEditor, by: Point): void {
  const { drawing, selection, pins, selectedPin } = editor.get();
  const pin = pinsOf(pins).find(({ id }) => id === selectedPin);
  if (pin) {
    const [x, y] = toSheetPixels(pin.position, drawing);
    editor.commit({
      pins: changePin(pins, pin.id, { position: positionAt([x + by[0], y + by[1]], drawing) }),
    });
  } else if (knownItems(drawing, selection).length > 0)
    editor.commit({ drawing: moveItems(drawing, selection, by) });
}

/** Sets a label on an arc of its own, whose points can then be dragged. */
export function curveLabel(editor: MapEditor, label: LabelItem): void {
  const { drawing } = editor.get();
  // Half the length of the arc's span, a little more than half the text. A label 100 wide of size
  // 20 gives 65 + 20 = 85.
  const reach = sizeOf(label).width * 0.65 + label.size;
  // Five points of a shallow parabola in the label's own coordinates, then placed on the sheet.
  // With a reach of 85 the middle is at [0, 0], the next ones at 4.25 and the ends at 17 down the
  // second axis.
  const arc = [-1, -0.5, 0, 0.5, 1].map((share) =>
    toSheet(label, [share * reach, share * share * reach * 0.2]),
  );
  const style = { stroke: INK, width: 1, dash: "solid", double: false, taper: false } as const;
  const guide = {
    ...pathFromWorldPoints(newTag(drawing, "path"), arc, { style, smooth: true, closed: false }),
    opacity: 0,
  };
  const guided = changeItems<LabelItem>(drawing, [label.id], { pathId: guide.id, pathOffset: 50 });
  // The label's tie to the guide and the guide itself go into one commit, so neither is ever there
  // without the other. The guide joins the layer that holds the label.
  editor.commit({ drawing: addItem(guided, findItem(drawing, label.id)?.layer.id ?? "", guide) });
}

/**
 * Looks the guide up first, while the label still points to it. Only a bare guide is deleted with
 * the tie; any other line stays in the drawing.
 */
export function straightenLabel(editor: MapEditor, label: LabelItem): void {
  const { drawing } = editor.get();
  const guide = guideOf(drawing, label);
  const straight = changeItems<LabelItem>(drawing, [label.id], { pathId: undefined, pathOffset: undefined });
  editor.commit({ drawing: guide && isBareGuide(guide) ? deleteItems(straight, [guide.id]) : straight });
}
