/*
 * Checks the arithmetic behind the home grid with plain numbers and no page: which items
 * `computeGridWindow` draws for a scroll position, and which card `nextPlace` reaches from a key.
 */
import { expect, test } from "vitest";

import { nextPlace } from "./home-grid-keys.ts";
import { computeGridWindow } from "./home-grid-window.ts";

/**
 * Three columns fit exactly: 3 × 272 + 2 × 10 = 836. One pixel less would leave two.
 */
const threeColumns = { width: 836, minColumnWidth: 272, gap: 10 };

test("draws the rows in view and two more on either side", () => {
  // A row and its gap take 120 pixels, so rows 10 to 14 are in view. Two more on either side make
  // rows 8 to 16, which are items 24 up to 51, with 8 × 120 = 960 pixels above.
  const input = { ...threeColumns, gap: 20, width: 860, itemCount: 90, rowHeight: 100 };
  expect(computeGridWindow({ ...input, viewportTop: 1200, viewportHeight: 600 })).toEqual({
    columns: 3,
    totalRows: 30,
    startIndex: 24,
    endIndex: 51,
    paddingTop: 960,
    paddingBottom: 1560,
  });
});

test.each([
  ["before a row was measured", { itemCount: 10, rowHeight: 0, viewportTop: 0 }, [0, 10, 0, 0]],
  [
    "while the grid is still below the window",
    { itemCount: 300, rowHeight: 90, viewportTop: -5000 },
    [0, 6, 0, 9800],
  ],
  ["scrolled beyond the last row", { itemCount: 10, rowHeight: 90, viewportTop: 9999 }, [9, 10, 300, 0]],
  ["nothing to show", { itemCount: 0, rowHeight: 90, viewportTop: 0 }, [0, 0, 0, 0]],
])("%s", (_, input, expected) => {
  const view = computeGridWindow({ ...threeColumns, ...input, viewportHeight: 600 });
  expect([view.startIndex, view.endIndex, view.paddingTop, view.paddingBottom]).toEqual(expected);
});

test("a window narrower than a column still has one", () => {
  const view = computeGridWindow({
    ...threeColumns,
    width: 100,
    itemCount: 4,
    rowHeight: 90,
    viewportTop: 0,
    viewportHeight: 600,
  });
  expect(view.columns).toBe(1);
});

// Ten cards in three columns:  0 1 2 / 3 4 5 / 6 7 8 / 9
test.each<[string, number, number | null]>([
  ["ArrowRight", 2, 3],
  ["ArrowRight", 9, null],
  ["ArrowDown", 4, 7],
  ["ArrowDown", 8, 9],
  ["ArrowDown", 9, null],
  ["ArrowUp", 1, null],
  ["PageDown", 1, 7],
  ["PageUp", 4, 0],
  ["Home", 7, 0],
  ["End", 1, 9],
  ["ArrowLeft", -1, 0],
  ["a", 4, null],
])("%s from card %i leads to %s", (key, place, expected) => {
  // A page is two rows of three, so Page Down leads from 1 to 7.
  expect(nextPlace(key, { place, count: 10, columns: 3, rowsInView: 2 })).toBe(expected);
});
