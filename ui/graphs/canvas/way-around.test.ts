/*
 * Checks which x wayAround picks for a line running from y 250 up to y 0.
 */
import { expect, test } from "vitest";

import { wayAround } from "./way-around.ts";

const box = (x: number, y: number, width = 100) => ({ x, y, width, height: 50 });
const column = [box(0, 0), box(0, 100, 140), box(0, 200)];

// At x 70 both sides, -20 and 160, cost 180, and a tie goes right.
test.each([
  ["past the widest card", column, 70, 160],
  ["on the nearer side", column, 20, -20],
  ["past a neighbour that leaves no room", [...column, box(150, 100, 20)], 90, 190],
  ["not past what lies below", [...column, box(0, 300, 900)], 70, 160],
])("a line back up runs %s", (_, boxes, x, side) => {
  expect(wayAround(boxes, { x, y: 250 }, { x, y: 0 })).toBe(side);
});
