import { expect, test } from "vitest";

import { readMarkdown } from "../../entries/markdown-reader.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { splitMarkdown } from "./markdown-in.ts";

test.each<[string, number]>([
  ...["[", "[^", "![", "[[a|", " ", "`<!--` ", "**a ["].map((piece): [string, number] => [piece, 100_000]),
  ["```\na\n", 500_000],
  ["[spoiler:a]\\<!--", 1_000_000],
  ...["\n[spoiler:a]", "\n> [spoiler:a]\nb", "[spoiler:a]<!--", "\n- > [spoiler:public] a\n> b"].map(
    (piece): [string, number] => [piece, 500_000],
  ),
])("a text of nothing but %j holds nobody up", { timeout: 60_000 }, (piece, length) => {
  const text = `a${piece.repeat(length / piece.length)}b`;
  const start = performance.now();
  readMarkdown(text);
  extractWikiLinks(text);
  splitMarkdown(text);
  stripSpoilerBlocks(text, "public");
  // A busy machine takes a few seconds. Time that grows with the square of the length is most of a minute.
  expect(performance.now() - start).toBeLessThan(10_000);
});
