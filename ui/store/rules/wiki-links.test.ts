/*
 * Pins down how wiki links are read, counted and rewritten, from a single value up to nested front
 * matter. The cases lean on the edges: empty targets, stray brackets, accents and escaped bars.
 */
import { expect, test } from "vitest";

import {
  countMentions,
  extractWikiLinks,
  frontmatterLinkIds,
  rewriteWikiLinks,
  wikiLinkTarget,
} from "./wiki-links.ts";

// The whole value must be one link, with nothing but spaces around it. The id comes out trimmed
// and composed: "e" with a combining diaeresis becomes "ë".
test.each([
  ["[[ann]]", "ann"],
  [" [[ ann | Ann of York ]] ", "ann"],
  ["[[Zoe\u0308]]", "Zo\u00eb"],
  ["[[]]", null],
  ["[[|Ann]]", null],
  ["see [[ann]]", null],
  ["[[ann]] and [[bob]]", null],
  [7, null],
])("a link value %j leads to %j", (value, id) => {
  expect(wikiLinkTarget(value)).toBe(id);
});

// Of three opening brackets the last two begin the link; blank and unclosed ones are passed over.
test("finds the links of a text with their places", () => {
  const text = "To [[ann|Ann]], [[ ]], [[[bob]] and [[open.";
  const links = extractWikiLinks(text);
  expect(links.map((link) => text.slice(link.start, link.end))).toEqual(["[[ann|Ann]]", "[[bob]]"]);
  expect(links).toMatchObject([{ id: "ann", display: "Ann" }, { id: "bob" }]);
});

test("reads links at any depth and counts repeated mentions", () => {
  const links = frontmatterLinkIds({ a: ["[[ann]]", { b: "by [[bob]] and [[ann]]" }], c: null, d: 3 });
  expect([...links]).toEqual(["ann", "bob"]);
  expect([...countMentions("[[bob]] [[ann]] [[bob|B]]")]).toEqual([
    ["bob", 2],
    ["ann", 1],
  ]);
});

// The new id "$&" would be replaced by the matched text if it were handed to `replace` as a plain
// string. Parts without the link must stay the same objects, not equal copies.
test("points links at a new id and leaves everything else as it is", () => {
  const untouched = { links: ["[[annabel]]"], when: new Date(0) };
  const value = { text: "[[ ann |Ann  of ann]] met ann", untouched };
  const { value: next, rewrites } = rewriteWikiLinks(value, "ann", "$&");
  expect(next).toEqual({ text: "[[$&|Ann  of ann]] met ann", untouched });
  expect(next.untouched).toBe(untouched);
  expect(rewrites).toBe(1);
  expect(rewriteWikiLinks(value, "nobody", "x").value).toBe(value);
});

test("a link in a table, whose bar is escaped, is found and follows a rename", () => {
  const row = String.raw`| [[odo\|the clerk]] |`;
  expect(extractWikiLinks(row)).toMatchObject([{ id: "odo", display: "the clerk" }]);
  expect(rewriteWikiLinks(row, "odo", "pell").value).toBe(String.raw`| [[pell\|the clerk]] |`);
});
