/*
 * Checks that a plain sentence passes unchanged, a trailing error code is cut off, and a raw
 * system message gives way to general words.
 */
import { expect, test } from "vitest";

import { campaignFilesSentence } from "./plain-sentences.ts";

test.each([
  ["The disk is full.", "The disk is full."],
  ["The disk may only be read (EROFS).", "The disk may only be read."],
  ["ENOENT: no such file or directory, open '/worlds/ash/days.json'", "could not reach your campaign files"],
])("of %j a person reads %j", (detail, said) => {
  expect(campaignFilesSentence("failed", detail)).toContain(said);
});
