/*
 * Checks that an overlong text is cut on both sides and a short one is left whole.
 */
import { expect, test } from "vitest";

import { beginningOf, compareSides } from "./long-text.ts";

test("of an endless text only the beginning is shown, on both sides", () => {
  // 1.5 million characters in one line, far beyond the 20,000 up to which paragraphs are compared
  // word by word.
  const paragraph = "So it went on. ".repeat(100_000);
  const old = Array.from({ length: 900 }, (_, place) => `Verse ${place}.`).join("\n");
  const { shown, isCut } = beginningOf(compareSides(old, paragraph), 40);
  expect(isCut).toBe(true);
  expect(shown).toEqual([
    [
      { kind: "removed", text: old.slice(0, 40) },
      { kind: "added", text: paragraph.slice(0, 40) },
    ],
  ]);
  const short = compareSides("One.\nTwo.", "One.\nThree.");
  expect(beginningOf(short, 40)).toEqual({ shown: short, isCut: false });
});
