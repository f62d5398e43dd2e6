// @vitest-environment happy-dom
import { getSchema } from "@tiptap/core";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { markChecks, type WritingCheck } from "./writing-check-decorations.ts";

/**
 * The phrase stands at 1 to 5, at 6 to 10 in bold, and at 18 to 22 in the list, so its occurrences
 * are 0, 1 and 2.
 */
const document = parseEditorHtml(
  getSchema(documentNodes),
  "<p>very <b>very</b> old</p><ul><li><p>very</p></li></ul>",
);
const check = (occurrence: number, scope = "phrase"): WritingCheck => ({
  id: `c${occurrence}`,
  rule: "r",
  phrase: "very",
  occurrence,
  scope,
});
const marked = (checks: WritingCheck[]) =>
  markChecks(document, checks).map(({ from, to }) => document.textBetween(from, to));

test("a check marks its own place of the phrase, counted through the whole text", () => {
  expect(markChecks(document, [check(2)])).toHaveLength(1);
  // The paragraph is 15 long, with 13 letters and its two edges, so a mark from 18 can only be the
  // one in the list.
  expect(markChecks(document, [check(2)])[0]!.from).toBeGreaterThan(document.firstChild!.nodeSize);
  expect(marked([check(0, "block")])).toEqual(["very very old"]);
  expect(marked([check(3)])).toEqual([]);
});

test("only the first 300 checks are drawn", () => {
  // The limit counts checks, not marks: these 300 find nothing and still push the next one out,
  // while 299 leave it the last place.
  const many = Array.from({ length: 300 }, () => ({ ...check(0), phrase: "none" }));
  expect(marked([...many, check(0)])).toEqual([]);
  expect(marked([...many.slice(1), check(0)])).toEqual(["very"]);
});
