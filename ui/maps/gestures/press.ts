/** Which gesture a press begins. */
import { knownItems } from "../drawing/drawing-edits.ts";
import { isLine } from "../drawing/drawing.ts";
import { distance, toSheet } from "../drawing/geometry.ts";
import { nearestOnItem } from "../drawing/hit-test.ts";
import { activeLayerOf, type MapEditor } from "../maker/map-editor.ts";
import { startDraw } from "./draw.ts";
import { REACH, type Gesture, type Pointer } from "./gesture.ts";
import { handlesOf, type Handle } from "./handles.ts";
import { pressLabel } from "./label.ts";
import { startMarquee } from "./marquee.ts";
import { startMove } from "./move.ts";
import { removeNode, startNewNode, startNodeDrag } from "./node.ts";
import { startPaint } from "./paint.ts";
import { startPan } from "./pan.ts";
import { pressPen } from "./pen.ts";
import { startNewPin, startPinDrag } from "./pin.ts";
import { startPlace } from "./place.ts";
import { itemAt } from "./reachable-items.ts";
import { startRotate } from "./rotate.ts";
import { startScale } from "./scale.ts";

export interface Press extends Pointer {
  /** The middle button, or the space bar: pans whatever the tool. */
  pans?: boolean;
  /** The pin under the pointer. */
  pin?: string | undefined;
}

/**
 * Wraps whatever gesture is chosen, or none, so that callers can always move and release. Each
 * press must be followed by its release, which closes what was begun here.
 */
export function press(editor: MapEditor, pointer: Press): Required<Gesture> {
  // Comes before the gesture is chosen, since many of them change the drawing at the press itself.
  editor.beginGesture();
  if (editor.get().refusal) editor.set({ refusal: null });
  const gesture = gestureOf(editor, pointer);
  return {
    move: (next) => gesture?.move(next),
    release() {
      gesture?.release?.();
      editor.endGesture();
    },
  };
}

/**
 * The first match wins: panning, then a pin, then a handle, then the tool. Handles come before
 * items so that one lying over another item can still be gripped. Null means that the press did
 * all its work at once.
 */
function gestureOf(editor: MapEditor, pointer: Press): Gesture | null {
  const state = editor.get();
  const { tool, viewport, measured } = state;
  if (pointer.pans || tool === "pan") return startPan(editor, pointer);
  if (pointer.pin !== undefined && (tool === "select" || tool === "pin"))
    return startPinDrag(editor, pointer.pin, pointer);
  const reach = REACH / viewport.zoom;
  const handle = handlesOf(state, viewport.zoom).find(({ at }) => distance(at, pointer.sheet) <= reach);
  if (handle) return grip(editor, handle, pointer);
  if (tool === "select") return pressWithPointer(editor, pointer);
  if (tool === "pin") return startNewPin(editor, pointer);
  if (tool === "measure") {
    // With one point measured, this press adds the second; with none or two it starts again from
    // here.
    editor.set({ measured: measured.length === 1 ? [...measured, pointer.sheet] : [pointer.sheet] });
    return null;
  }

  const layer = activeLayerOf(state);
  if (!layer) return null;
  // Only tools that draw get this far, so selecting, panning, pins and measuring need no open
  // layer.
  if (layer.locked || !layer.visible) {
    editor.set({
      refusal: `“${layer.name}” is ${layer.locked ? "locked" : "hidden"}. Choose another layer to draw on.`,
    });
    return null;
  }
  switch (tool) {
    case "region":
      return pressPen(editor, layer, tool, pointer);
    case "line": {
      // A press on the selected line bends it; away from it, the pen begins or continues a draft.
      const [line] = knownItems(state.drawing, state.selection);
      const isOnLine =
        isLine(line) &&
        distance(toSheet(line, nearestOnItem(line, pointer.sheet).point), pointer.sheet) <= reach;
      return isOnLine ? startNewNode(editor, line, pointer) : pressPen(editor, layer, tool, pointer);
    }
    case "stamp":
      return startPlace(editor, layer, pointer);
    case "brush":
    case "eraser":
      return startPaint(editor, layer, pointer);
    case "rect":
    case "ellipse":
      return startDraw(editor, layer, tool, pointer);
    case "label":
      pressLabel(editor, layer, pointer);
      return null;
  }
}

/**
 * Alt on a point removes it and leaves nothing to drag; scaling and turning ignore the key here.
 */
function grip(editor: MapEditor, handle: Handle, pointer: Pointer): Gesture | null {
  if (handle.kind === "scale") return startScale(editor, handle.item, handle.side);
  if (handle.kind === "rotate") return startRotate(editor, handle.item, pointer);
  if (!pointer.alt) return startNodeDrag(editor, handle.line, handle.place);
  removeNode(editor, handle.line, handle.place);
  return null;
}

function pressWithPointer(editor: MapEditor, pointer: Pointer): Gesture | null {
  const { selection } = editor.get();
  const item = itemAt(editor.get(), pointer.sheet);
  if (!item) return startMarquee(editor, pointer);
  const isSelected = selection.includes(item.id);
  if (!pointer.shift) {
    // An item that is already selected leaves the selection alone, so that several can be dragged
    // together by any one of them.
    if (!isSelected) editor.setSelection([item.id]);
    return startMove(editor, pointer);
  }
  // A click with Shift adds the item or takes it out; a drag gathers what stands on it, such as the trees of a wood.
  const marquee = startMarquee(editor, pointer);
  // The marquee has already noted the old selection. A click keeps the change made here, while a
  // drag replaces it at the release with the old selection and what was gathered.
  editor.setSelection(isSelected ? selection.filter((tag) => tag !== item.id) : [...selection, item.id]);
  let isDragged = false;
  return {
    move(next) {
      // Until the pointer has gone more than 6 screen pixels the marquee hears of no move, so its
      // release leaves the selection of a click untouched.
      isDragged ||= distance(next.screen, pointer.screen) > REACH;
      if (isDragged) marquee.move(next);
    },
    release: () => marquee.release?.(),
  };
}
