/*
 * Checks the contrast formula against known values, and that a text failing on several grounds is
 * reported once.
 */
import { expect, test } from "vitest";

import { contrastOf, findHardToRead } from "./themes-legibility.ts";

test("names each text once, with the ground on which it is hardest to read", () => {
  const colours = {
    "fg-1": "#ffffff",
    "fg-3": "#777777",
    "bg-page": "#000000",
    "bg-surface": "#333333",
    "bg-raised": "#555555",
  };
  // fg-3 also fails on bg-surface, at about 2.8, but bg-raised is worse, at about 1.7.
  expect(findHardToRead(colours).map(({ text, ground }) => [text, ground])).toEqual([["fg-3", "bg-raised"]]);
});

test("black on white has the greatest contrast there is", () => {
  expect(contrastOf("#000000", "#ffffff")).toBeCloseTo(21);
  expect(contrastOf("#767676", "#ffffff")).toBeCloseTo(4.54, 2);
});
