import { expect, test } from "vitest";

import { inlinePieces, markdownBlocks } from "./entry-body-blocks.ts";

test("reads a page into its blocks", () => {
  const page = [
    "# One",
    "##### Five",
    "Text\nin two lines.",
    "- a\n  1. b\n\n  after\n- [x] c",
    "3. d",
    "> said\n> so",
    "---",
    "<!-- beat: a -->",
    "```\nlet `a`\n\nb\n```",
    "| K | V |\n|---|---|\n| 1 | 2 |",
  ].join("\n\n");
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
  expect(markdownBlocks("- [ ] a\n\n- [x] b")).toEqual([{ kind: "ul", items: [["☐ a"], ["☑ b"]] }]);
});

test("a text that is nested too deeply is shown as it stands", () => {
  const deep = `${">".repeat(10_000)} so`;
  expect(markdownBlocks(deep)).toEqual([{ kind: "p", text: deep }]);
});

const text = (words: string) => ({ kind: "text", text: words });

test.each([
  [
    "a **b [[c|d]]** `[[e]]`",
    [text("a "), { kind: "bold", text: "b [[c|d]]" }, text(" "), { kind: "code", text: "[[e]]" }],
  ],
  ["[[a*b|c*d]]\nx", [{ kind: "wiki", text: "a*b|c*d" }, text("\n"), text("x")]],
  ["ann@merrow.org", [text("ann@merrow.org")]],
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
