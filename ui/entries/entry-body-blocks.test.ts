/*
 * Checks the two steps in which markdown becomes something to draw. markdownBlocks splits a whole
 * text into blocks whose texts are still markdown, and inlinePieces later reads one such text into
 * pieces. Both are called on plain strings, so no store or page has to be set up.
 */
import { expect, test } from "vitest";

import { inlinePieces, markdownBlocks } from "./entry-body-blocks.ts";

test("reads a page into its blocks", () => {
  const page = [
    "# One",
    "##### Five",
    "Text\nin two lines.",
    "- a\n  1. b\n\n  after\n- [x] c",
    "3. d",
    "> said\n> so\n> ```\n> ```",
    "---",
    "<!-- beat: a -->",
    "```\nlet `a`\n\nb\n\n```",
    "| K | V |\n|---|---|\n| 1 | 2 |",
  ].join("\n\n");
  // A fifth-level heading is capped at h4. The code holds a run of one backtick, so linesAsCode
  // fences each filled line with two, and its empty line stays as a bare break.
  expect(markdownBlocks(page)).toEqual([
    { kind: "h1", text: "One" },
    { kind: "h4", text: "Five" },
    { kind: "p", text: "Text\nin two lines." },
    {
      kind: "ul",
      items: [["a", { kind: "ol", items: [["b"]] }, "after"], ["☑ c"]],
    },
    { kind: "ol", start: 3, items: [["d"]] },
    { kind: "blockquote", text: "said\nso" },
    { kind: "hr" },
    { kind: "p", text: "`` let `a` ``\\\n\\\n`` b ``" },
    { kind: "p", text: "**K** · **V**" },
    { kind: "p", text: "1 · 2" },
  ]);
});

test("a task between blank lines has one box", () => {
  // Blank lines turn the items into paragraphs that still hold the written box, so itemOf strips
  // it before it adds the sign.
  expect(markdownBlocks("- [ ] a\n\n- [x] b")).toEqual([{ kind: "ul", items: [["☐ a"], ["☑ b"]] }]);
});

test("what somebody says in brackets is no address, and a footnote stands below the text", () => {
  const page =
    "[Guard]: Halt!\n[Guard]: Who goes?\n\nSee [the quay][q] and **[q]**, [[q]].[^1]\n[^1]: Ibid.\n\n    Or *later*.\n\n[q]: https://merrow.org\n\n[//]: # (hidden)\n\nEnd.";
  // The address of q is written into the text, because a block is later read without its
  // definitions. The double brackets are a wiki link and stay untouched.
  expect(markdownBlocks(page).map((block) => "text" in block && block.text)).toEqual([
    "[Guard]: Halt!\n[Guard]: Who goes?",
    "See [the quay](<https://merrow.org>) and **[q](<https://merrow.org>)**, [[q]].[^1]",
    "End.",
    "[^1] Ibid.\\\n\\\nOr *later*.",
  ]);
});

test("a text that is nested too deeply is shown as it stands", () => {
  const deep = `${">".repeat(10_000)} so`;
  expect(markdownBlocks(deep)).toEqual([{ kind: "p", text: deep }]);
});

const text = (words: string) => ({ kind: "text", text: words });

// Wiki links wait outside while markdown is read, so the stars in "a*b|c*d" make no emphasis. Bold
// and struck texts keep their inner marks, to be read again.
test.each([
  [
    "a **b [[c|d]]** `[[e]]`",
    [text("a "), { kind: "bold", text: "b [[c|d]]" }, text(" "), { kind: "code", text: "[[e]]" }],
  ],
  ["[[a*b|c*d]]\nx", [{ kind: "wiki", text: "a*b|c*d" }, text("\n"), text("x")]],
  ["ann@merrow.org", [text("ann@merrow.org")]],
  [
    "a[^1] [^2](b)",
    [text("a"), { kind: "note", text: "1" }, text(" "), { kind: "link", href: "b", text: "^2" }],
  ],
  ["~~a **b**~~ c", [{ kind: "struck", text: "a **b**" }, text(" c")]],
  ["a\\\nb &lt;c&gt;", [text("a"), text("\n"), text("b <c>")]],
  [
    "[t](https://a.b) [u](#/maps)",
    [
      { kind: "link", href: "https://a.b", text: "t" },
      text(" "),
      { kind: "route", route: "/maps", text: "u" },
    ],
  ],
])("reads %j", (line, pieces) => {
  expect(inlinePieces(line)).toEqual(pieces);
});
