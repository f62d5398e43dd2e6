/*
 * Checks with traced pixel distances which look each pin gets.
 */
import { expect, test } from "vitest";

import type { MapPin } from "../../store/rules/map-pins.ts";
import { partNear, pinLooks } from "./pin-looks.ts";

const pinAt = (id: string, x: number, y: number) => ({ id, position: { x, y } }) as MapPin;
const SHEET = { width: 1000, height: 1000 };

test("of marks that would cover each other, the first is drawn, and named where its name has room", () => {
  const pins = [
    pinAt("first", 0.5, 0.5),
    pinAt("covered", 0.51, 0.51),
    pinAt("beside", 0.54, 0.5),
    pinAt("alone", 0.9, 0.1),
  ];
  // At 1000 pixels "covered" lies 10 from "first" both ways, inside 36 by 44. "beside" lies 40
  // away: enough for a mark, too little for the 130 of a name.
  expect(Object.fromEntries(pinLooks(pins, SHEET))).toEqual({
    first: "named",
    beside: "mark",
    alone: "named",
  });
  const near = { width: 10_000, height: 10_000 };
  expect([...pinLooks(pins, near).values()]).toEqual(["named", "named", "named", "named"]);
});

test("of a sheet larger than the window, only marks near the window are drawn", () => {
  const pins = [pinAt("there", 0.1, 0.1), pinAt("far", 0.9, 0.1)];
  // This reaches from 1200 to 3400 both ways; "there" lands on 2000, "far" on 18000.
  const part = partNear(1600, 1600, SHEET);
  expect([...pinLooks(pins, { width: 20_000, height: 20_000 }, part).keys()]).toEqual(["there"]);
});
