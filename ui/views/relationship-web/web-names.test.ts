/*
 * Checks where names are placed, using dots of radius 5 and names of 60 by 14, so each expected
 * corner can be worked out by hand.
 */
import { expect, test } from "vitest";

import { placeNames, type Dot } from "./web-names.ts";

const limits = { most: 10, room: { left: 0, top: 0, width: 400, height: 400 } };
/** Counted from the middle of the canvas. */
const dot = (x: number, y: number): Dot => ({ x: 200 + x, y: 200 + y, radius: 5 });
const wish = (at: Dot, isWanted = false) => ({ dot: at, width: 60, height: 14, isWanted });

test("a name gives way to another entry's dot and to an earlier name", () => {
  const [one, below, beside] = [dot(0, 0), dot(0, 16), dot(30, 0)];
  // The dot at 216 blocks the place below `one`, so its name goes above: 200 - 9 - 14 = 177.
  // `beside` finds below and above taken and goes right, to 230 + 9 = 239.
  const [first, second] = placeNames([wish(one), wish(beside)], [one, below, beside], limits);
  expect(first).toMatchObject({ left: 170, top: 177 });
  expect(second).toMatchObject({ left: 239, top: 193 });
});

test("in a crowd only the name that is pointed at or chosen is written", () => {
  const middle = dot(0, 0);
  const crowd = [middle, dot(0, 16), dot(0, -16), dot(40, 0), dot(-40, 0)];
  expect(placeNames([wish(middle), wish(middle, true)], crowd, limits).map(Boolean)).toEqual([false, true]);
});

test("a name stays on the canvas", () => {
  const atEdge = dot(190, 0);
  expect(placeNames([wish(atEdge)], [atEdge], limits)).toMatchObject([{ left: 321 }]);
});
