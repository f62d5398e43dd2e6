/*
 * Moves a pin with the pointer, or sets a new one and goes straight on to drag it. Each move
 * starts from the pins as they were at the press, and positions are turned into sheet pixels and
 * back.
 */
import { distance, minus } from "../drawing/geometry.ts";
import { toSheetPixels } from "../drawing/normalised-coords.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import { addPin, changePin, pinsOf, positionAt } from "../pins/pin-edits.ts";
import { LEAST_DRAG, type Gesture, type Pointer } from "./gesture.ts";

export function startPinDrag(editor: MapEditor, id: string, press: Pointer): Gesture | null {
  const { pins, drawing } = editor.get();
  const pin = pinsOf(pins).find((one) => one.id === id);
  if (!pin) return null;
  editor.selectPin(id);
  // Where in the pin it was gripped; without this the pin would jump to the pointer.
  const grip = minus(press.sheet, toSheetPixels(pin.position, drawing));
  let isMoving = false;
  return {
    move({ sheet, screen }) {
      isMoving ||= distance(screen, press.screen) >= LEAST_DRAG;
      if (isMoving)
        editor.replace({ pins: changePin(pins, id, { position: positionAt(minus(sheet, grip), drawing) }) });
    },
  };
}

export function startNewPin(editor: MapEditor, press: Pointer): Gesture | null {
  const { pins, id } = addPin(editor.get().pins, positionAt(press.sheet, editor.get().drawing));
  editor.replace({ pins });
  // The drag looks the pin up by its id, so it must be in the editor first.
  return startPinDrag(editor, id, press);
}
