/*
 * Pins down how guides are found and ranked, how a snippet is cut and how front matter is split
 * from the body. The helper uses the title as slug, so results can be compared by title.
 */
import { expect, test } from "vitest";

import { readGuideFrontMatter, searchHelpGuides } from "./guide-search.ts";

const guide = (title: string, markdown: string) => ({ slug: title, title, markdown });
const found = (query: string, ...guides: ReturnType<typeof guide>[]) =>
  searchHelpGuides(guides, query).map(({ slug }) => slug);

test("the whole query in a title wins over its words, every word must occur, and ties keep their order", () => {
  const guides = [
    guide("Tree of a family", "family tree ".repeat(30)),
    guide("The Family Tree", ""),
    guide("Family", "no more"),
  ];
  // Case and extra spaces do not count. Thirty repeats in a body do not outweigh the title, and
  // "Family" drops out for want of "tree".
  expect(found("  FAMILY   tree ", ...guides)).toEqual(["The Family Tree", "Tree of a family"]);
  // Twenty and twenty-five occurrences rank alike, so repeats stop counting at some point.
  expect(found("map", guide("a", "map ".repeat(20)), guide("b", "map ".repeat(25)))).toEqual(["a", "b"]);
  expect(found("   ", ...guides)).toEqual([]);
  // A straight apostrophe finds a curly one.
  expect(found("world's", guide("a", "the world’s folder"))).toEqual(["a"]);
});

test("a snippet is plain text around the match, and begins at a word", () => {
  const text = `---\ngroup: harbour\n---\n${"seventeen ".repeat(20)}the **Old Harbour** ${"x".repeat(200)}`;
  const [hit] = searchHelpGuides([guide("Ports", text)], "harbour");
  // The match comes from the body, not from the front matter. After it follow 120 characters, the
  // space and 119 letters, and then the ellipsis.
  expect(hit).toMatchObject({ group: "More", snippet: { match: "Harbour", after: ` ${"x".repeat(119)}…` } });
  expect(hit?.snippet.before).toBe(`…${"seventeen ".repeat(5)}the Old `);
  expect(searchHelpGuides([guide("Ports", text)], "ports")[0]?.snippet.after).toHaveLength(181);
  // A middle dot parts heading and list items from what follows, while a line break inside a
  // paragraph becomes a space.
  const blocks = guide("Tides", "## Two tides\n\nOne\ncomes.\n\n- high\n- low");
  expect(searchHelpGuides([blocks], "tides")[0]?.snippet.after).toBe(" · One comes. high · low");
});

test("front matter loses one matching pair of quotes, and without its end is body", () => {
  // The quotes around `a` go and its inner colon stays. Those of `b` do not match and are kept,
  // and the line without a colon gives no field.
  const { body, fields } = readGuideFrontMatter(`---\r\na: "x: y"\r\nb: "z'\r\nnothing\r\n---\r\nText`);
  expect([body, Object.fromEntries(fields)]).toEqual(["Text", { a: "x: y", b: `"z'` }]);
  expect(readGuideFrontMatter("---\na: b").body).toBe("---\na: b");
});
