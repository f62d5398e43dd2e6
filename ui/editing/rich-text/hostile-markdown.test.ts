import { expect, test } from "vitest";

import { readMarkdown } from "../../entries/markdown-reader.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { splitMarkdown } from "./markdown-in.ts";

test.each(["[", "[^", "![", "[[a|", " ", "`<!--` "])("a text of nothing but %j holds nobody up", (piece) => {
  const text = `a${piece.repeat(100_000 / piece.length)}b`;
  const start = performance.now();
  readMarkdown(text);
  extractWikiLinks(text);
  splitMarkdown(text);
  expect(performance.now() - start).toBeLessThan(2000);
});
