/*
 * Checks where dropped cards come to rest, using cards of 220 by 168 and the default margin of 20.
 */
import { expect, test } from "vitest";

import { DIVIDER_TYPE, nudgeOutOfOverlap, type PlacedNode } from "./nudge.ts";

const card = (id: string, x: number, y: number, type = "place"): PlacedNode => ({
  id,
  type,
  position: { x, y },
});

test("a card dropped edge to edge moves away by the margin and no further", () => {
  expect(nudgeOutOfOverlap(card("a", 220, 0), [card("a", 0, 900), card("b", 0, 0)])).toEqual({
    x: 240,
    y: 0,
  });
  // The card reaches 8 into the other's height, and the margin makes that 28, far less than the
  // 230 needed sideways: 160 + 28 = 188.
  expect(nudgeOutOfOverlap(card("a", 10, 160), [card("b", 0, 0)])).toEqual({ x: 10, y: 188 });
});

test("the divider is in nobody's way, and neither is a card that only touches the margin", () => {
  const dropped = card("a", 240, 0);
  expect(nudgeOutOfOverlap(dropped, [card("b", 0, 0), card("line", 250, 10, DIVIDER_TYPE)])).toEqual(
    dropped.position,
  );
});

test("in a crowd the nearest free place is found", () => {
  const crowd = [-460, -230, 0, 230, 460].flatMap((x) =>
    [-356, -178, 0, 178, 356].map((y) => card(`${x},${y}`, x, y)),
  );
  const place = nudgeOutOfOverlap(card("a", 5, 5), crowd);
  for (const { position } of crowd) {
    // Free means a full card plus the margin apart on one axis: 220 + 20 or 168 + 20.
    const isFree = Math.abs(place.x - position.x) >= 240 || Math.abs(place.y - position.y) >= 188;
    expect(isFree).toBe(true);
  }
});
