/*
 * Runs `placeBesideAnchor` with one card and one window through each side it tries, in its order,
 * with the default gap and margin of 16.
 */
import { expect, test } from "vitest";

import { placeBesideAnchor } from "./card-placement.ts";

const card = { width: 300, height: 200 };
const window = { width: 1200, height: 800 };
const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

// The last left that fits is 1200 - 16 - 300 = 884, the last top 584. A target ending at 1150
// would need 1166, so the card goes left, to 1000 - 16 - 300 = 684.
test.each([
  ["right of it", box(100, 100, 50, 50), { left: 166, top: 100 }],
  ["right of it, but inside the window", box(100, 780, 50, 20), { left: 166, top: 584 }],
  ["left of it at the window's right edge", box(1000, 100, 150, 50), { left: 684, top: 100 }],
  ["below it when it is wide", box(50, 20, 1100, 60), { left: 50, top: 96 }],
  ["above it when it is wide and low", box(50, 700, 1100, 60), { left: 50, top: 484 }],
  ["near the bottom when it fills the window", box(0, 0, 1200, 800), { left: 450, top: 560 }],
  ["near the bottom when there is none", null, { left: 450, top: 560 }],
])("the card stands %s", (_, target, place) => {
  expect(placeBesideAnchor(target, card, window)).toEqual(place);
});
