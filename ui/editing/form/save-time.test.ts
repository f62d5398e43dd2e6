/*
 * Checks how describeSaveTime words a save from the same day, from an earlier date and from a
 * stamp it cannot read.
 */
import { expect, test } from "vitest";

import { describeSaveTime } from "./save-time.ts";

/**
 * Months count from 0, so this is 4 March, local time.
 */
const now = new Date(2026, 2, 4, 0, 30);

test.each([
  [new Date(2026, 2, 4, 0, 5), "today at 00:05"],
  [new Date(2026, 2, 3, 9, 5), "3 Mar at 09:05"],
  [new Date(2025, 2, 4, 0, 5), "4 Mar at 00:05"],
])("%s is said as %s", (time, phrase) => {
  expect(describeSaveTime(time.toISOString(), now)).toBe(phrase);
});

test("a time that cannot be read is earlier", () => {
  expect(describeSaveTime("soon", now)).toBe("earlier");
});
