/*
 * Checks otherEnglish alone, without the notice or its timer.
 */
import { expect, test } from "vitest";

import { otherEnglish } from "./english-notice.ts";

// In the fourth row "honor" and "neighbours" cancel each other out, while "humorous" and
// "laboratory" match neither pattern.
test.each([
  ["The harbour lay still.", "en-US", "British"],
  ["The harbour lay still.", "en-AU", null],
  ["Her favorite color was gray; the Colors flew.", "en-GB", "American"],
  ["A humorous laboratory, in honor of its neighbours.", "en-GB", null],
  ["The harbour lay still.", "fr", null],
  ["The harbour lay still.", undefined, null],
])("%j, checked in %s, is %s English", (text, checked, english) => {
  expect(otherEnglish(text, checked)).toBe(english);
});
