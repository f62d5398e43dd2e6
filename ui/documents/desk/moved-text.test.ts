/*
 * Checks the word count of a save against text that was moved. One `MovedText` serves all the
 * steps, so their order matters: what one takes out, later ones may bring back.
 */
import { expect, test } from "vitest";

import { MovedText } from "./moved-text.ts";

/**
 * Both paragraphs have 24 words, just above the 20 from which text counts as moved.
 */
const tide = `The tide ${"came in ".repeat(10)}at last.`;
const wall = `The wall ${"was wet ".repeat(10)}and old.`;
const both = `${tide}\n\n${wall}`;

test("text that is cut, copied or brought back is not written again, and what is typed counts", () => {
  const saves = new MovedText();
  const written = (before: string, after: string, elsewhere: string[] = []) =>
    saves.wordsWritten(before, after, elsewhere);
  expect(written(both, tide)).toBe(-24);
  expect(written("", `${wall}\n\nTwo words.`, [tide])).toBe(2);
  // Without its first word the paragraph still lies within the known one: 23 fresh, 23 moved, 0
  // written.
  expect(written("New.", `New.\n\n${tide.slice(4)}`, [tide])).toBe(0);
  expect(written(tide, both)).toBe(0);
  // "Yes." is known but too short to count as moved, so 27 fresh words less 24 gone leave 3.
  expect(written(tide, `${tide} And more.\n\nYes.`, [tide, "Yes."])).toBe(3);
  // Each name made a link, then undone while two words were added.
  expect(written(both, both.replaceAll("The", "[[the|The]]"))).toBe(0);
  expect(written(both.replaceAll("The", "[[the|The]]"), `${both}\n\nTwo words.`)).toBe(2);
});
