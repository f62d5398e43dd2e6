/*
 * Checks that reading a layer out for a picture leaves its canvas as the screen had it, with a
 * counter in place of pixels: each stroke adds one and clearing sets it to zero.
 */
import { afterEach, expect, test, vi } from "vitest";

import { newDrawing } from "../drawing/drawing.ts";
import type { PaintStroke } from "../maker/map-editor.ts";
import { createLayerPaints } from "./layer-paint.ts";

afterEach(() => void vi.unstubAllGlobals());

test("a picture of the map as it was saved leaves the strokes made since on the screen", () => {
  let ink = 0;
  const canvas = { toDataURL: () => `${ink} strokes`, getContext: () => context };
  const nothing = () => {};
  const context = {
    canvas,
    save: nothing,
    restore: nothing,
    scale: nothing,
    beginPath: nothing,
    moveTo: nothing,
    lineTo: nothing,
    stroke: () => void (ink += 1),
    clearRect: () => void (ink = 0),
  };
  vi.stubGlobal("document", { createElement: () => canvas });

  const paints = createLayerPaints();
  const sheet = { width: 200, height: 200 };
  const drawing = newDrawing(sheet);
  const layer = drawing.layers[0]!.id;
  const stroke: PaintStroke = { layer, colour: "#335588", size: 4, points: [[9, 9]], sheet };
  paints.canvasFor(layer, [stroke]);
  // The empty list clears the canvas before it is read, and the stroke from the screen is then
  // drawn again: ink goes from 1 to 0 and back to 1.
  expect(paints.embedded({ drawing, strokes: [], pins: [] }).paintHref(layer)).toBe("0 strokes");
  expect(ink).toBe(1);
});
