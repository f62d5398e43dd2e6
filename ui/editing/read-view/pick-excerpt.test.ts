/*
 * Checks which paragraphs pickExcerpt keeps of a long text, and that a short or absent one comes
 * back whole.
 */
import { expect, test } from "vitest";

import { pickExcerpt } from "./pick-excerpt.ts";

const paragraphs = ["One about ropes.", "Two about BELLS.", "Three about chalk.", "Four about salt."];
const text = paragraphs.join("\n\n");

test.each([
  ["bells", [1, 2, 3]],
  ["salt", [1, 2, 3]],
  ["ropes", [0, 1, 2]],
  ["nothing of this", [0, 1, 2]],
])("a long text is cut to the paragraphs around “%s”", (term, places) => {
  // Places count from 0. The term "salt" stands in place 3, the last, so the excerpt grows
  // backwards to 1, 2 and 3.
  const expected = places.map((place) => paragraphs[place]).join("\n\n");
  expect(pickExcerpt(text, term, 20)).toEqual({ mode: "excerpt", text: expected });
});

test("a short text stays whole", () => {
  expect(pickExcerpt(`\n${text}\n`, "salt", 200)).toEqual({ mode: "full", text });
  expect(pickExcerpt(null, "salt")).toEqual({ mode: "full", text: "" });
});
