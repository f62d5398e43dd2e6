/*
 * Checks how `withReason` joins an opening to a failure's reason: a plain reason follows it, one
 * that may yet be finished stands alone, and one that already denies the outcome loses that part.
 */
import { expect, test } from "vitest";

import { withReason } from "./display-words.ts";
import { AT_NEXT_OPENING, CANNOT_PLACE_BACK } from "./persistence.ts";

// The last reason lacks its full stop: `withReason` adds one first, since the repeated sentence is
// only recognised with it.
test.each([
  ["the disk is full", "Nothing was saved: the disk is full."],
  // It may well be saved.
  [
    `The disk is full. Tavro will finish it ${AT_NEXT_OPENING}.`,
    `The disk is full. Tavro will finish it ${AT_NEXT_OPENING}.`,
  ],
  ["Nothing was brought in: choose the file again.", "Nothing was saved: choose the file again."],
  ["Another program changed it. Nothing was written.", "Nothing was saved: Another program changed it."],
  [
    `${CANNOT_PLACE_BACK}: stat_grids[0].colour. Nothing was written, because that would delete it`,
    `Nothing was saved: ${CANNOT_PLACE_BACK}: stat_grids[0].colour. First take that out of its file in the world’s folder, with a text editor or the program that wrote it.`,
  ],
])("a failure says once what did not happen, and only if so: %s", (reason, told) => {
  expect(withReason("Nothing was saved:", new Error(reason))).toBe(told);
});
