/*
 * Pins down when turning to another entry counts as forward or back, including a trail that no
 * longer holds the page being left.
 */
import { expect, test } from "vitest";

import { revealDirection, type ShownPage } from "./reveal-direction.ts";

const page = (entryId: string): ShownPage => ({ entryId, mode: "read" });

test.each([
  ["to an entry that is new to the trail", ["/entries/a"], "forward"],
  ["to one that was visited before it", ["/entries/b?type=place", "/entries/a"], "back"],
  ["with Back, which cuts the trail", ["/entries/b"], "back"],
])("turns the page %s", (_way, stack, direction) => {
  expect(revealDirection(page("a"), page("b"), stack)).toBe(direction);
});
