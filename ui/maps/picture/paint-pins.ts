/*
 * Draws map pins as teardrops with a round eye and a name below, sized to suit the sheet.
 * paintPins turns each pin's normalised position into sheet pixels, sets the teardrop's box above
 * that point and the name beneath it. The fill also decides the colour of the rim and the eye,
 * through contrastColour.
 */
import type { MapPin } from "../../store/rules/map-pins.ts";
import { channelsOf, colourOr, formatMapNumber, INK, type Size } from "../drawing/drawing.ts";
import { toSheetPixels } from "../drawing/normalised-coords.ts";
import { FONT_STACKS } from "./paint-items.ts";
import { element, type SvgElement } from "./svg-element.ts";

/** In a box of 24 by 32. */
export const TEARDROP = "M12 31C9 25 1.5 19 1.5 11.45a10.5 10.5 0 0 1 21 0C22.5 19 15 25 12 31Z";

/** Ink on a light pin, ivory on a dark one. */
export function contrastColour(colour: string): string {
  // The power of 2.2 turns screen values into approximate light, which the weights below need to
  // give a luminance from 0 to 1.
  const [red = 0, green = 0, blue = 0] = channelsOf(colour).map((channel) => (channel / 255) ** 2.2);
  // At this luminance both stand out equally well.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.22 ? INK : "#fffaf0";
}

export function paintPins(sheet: Size, pins: readonly MapPin[], halo: string): SvgElement[] {
  // A fiftieth of the longer side, but never under 24: a sheet of 2000 gives pins 40 wide, one of
  // 1000 gives 24.
  const size = Math.max(24, Math.max(sheet.width, sheet.height) / 50);
  const unit = size / 24;
  const letters = Math.max(10, size / 2);
  // A position that is not finite would end up in the coordinates, so such pins are left out.
  return pins
    .filter(({ position }) => Number.isFinite(position.x) && Number.isFinite(position.y))
    .map((pin) => {
      const [x, y] = toSheetPixels(pin.position, sheet);
      // Puts the lower edge of the teardrop's box, 32 units high, at the pin's place, so the tip
      // points to it.
      const top = y - 32 * unit;
      const fill = colourOr(pin.color, INK);
      const contrast = contrastColour(fill);
      // A name of nothing but spaces gives no text.
      const label = pin.label.trim();
      const transform = `translate(${[x - size / 2, top].map(formatMapNumber).join(" ")}) scale(${formatMapNumber(unit)})`;
      // The teardrop is scaled by its transform. The eye stands outside it, so its measures are
      // multiplied by unit, and its 11.45 must match the centre of the curve in TEARDROP.
      return element("g", { "data-tavro-pin": pin.id, "data-kind": "pin" }, [
        element("path", {
          d: TEARDROP,
          fill,
          stroke: contrast,
          "stroke-width": 1.25,
          "stroke-linejoin": "round",
          transform,
        }),
        element("circle", { cx: x, cy: top + 11.45 * unit, r: 4.5 * unit, fill: contrast }),
        label !== "" &&
          element(
            "text",
            {
              x,
              y: y + 1.1 * letters,
              "font-family": FONT_STACKS.sans,
              "font-size": letters,
              "font-weight": "bold",
              fill: INK,
              "text-anchor": "middle",
              "dominant-baseline": "hanging",
              "paint-order": "stroke",
              stroke: halo,
              "stroke-width": Math.max(1, 0.2 * letters),
              "stroke-linejoin": "round",
            },
            [label],
          ),
      ]);
    });
}
