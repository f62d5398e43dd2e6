// @vitest-environment happy-dom
import { getSchema } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

const schema = getSchema(documentNodes);
/**
 * Takes the same way as a text loaded into the editor, from Markdown through HTML to nodes, so a
 * failure may come from reading as well as from writing.
 */
const read = (markdown: string) => parseEditorHtml(schema, markdownToEditorHtml(markdown));
const write = (...blocks: Node[]) => blocksToMarkdown(blocks);
/**
 * Builds the nodes directly, so signs in the words are plain text that no reader has interpreted.
 */
const paragraph = (...words: (string | Node)[]) =>
  schema.node(
    "paragraph",
    null,
    words.map((word) => (typeof word === "string" ? schema.text(word) : word)),
  );

test.each([
  [
    "links are written without the spaces in them",
    "[[ anna | Aunt Anna ]] [[bert|  ]]",
    "[[anna|Aunt Anna]] [[bert]]",
  ],
  ["numbers go on from where they start", "3. c\n3. d\n9. e", "3. c\n3. d\n3. e"],
  ["numbers count up", "7. c\n8. d", "7. c\n8. d"],
  ["paragraphs in a quote keep apart", "> a\n>\n> b", "> a\n>\n> b"],
  ["paragraphs in a list item keep apart", "- a\n\n  b\n- c", "- a\n\n  b\n\n- c"],
  ["a list under a number stays under it", "10. a\n    - b", "10. a\n    - b"],
  ["an empty item is no line under the words above", "- a\n\n  -", "- a\n\n  -"],
  ["numbers from three are no words of the line above", "- a\n\n  3. b", "- a\n\n   3. b"],
])("%s", (_promise, markdown, written) => {
  // The second number decides the step: 3 after 3 gives a step of 0, so the 9 is written as 3,
  // while 8 after 7 counts up. One blank line inside a list makes the whole list loose, which is
  // why b and c move apart.
  expect(write(...read(markdown).children)).toBe(written);
});

test("a list whose items begin with other things than words is a list", () => {
  // Reading puts an empty paragraph in front of the inner list, the quote and the heading, since a
  // list item has to begin with one. Writing must leave no trace of it.
  const list = read("- a\n- - b\n- > c\n- # d").firstChild!;
  expect(list.type.name).toBe("bulletList");
  expect(write(list)).toBe("- a\n- - b\n- > c\n- # d");
});

test("typed signs stay signs, and are escaped only where they would mean something", () => {
  const typed = {
    "2 * 3 = 6 and snake_case": "2 * 3 = 6 and snake_case",
    "a *word* here": "a \\*word\\* here",
    "1. not a list": "1\\. not a list",
    "# not a heading": "\\# not a heading",
    "[[anna]]": "\\[\\[anna\\]\\]",
    "[Guard]: Halt!": "[Guard]: Halt!",
    "[^1]: Ibid.": "[^1]: Ibid.",
    "[^1]: *Ibid.*": "[^1]: \\*Ibid.\\*",
    "<sigh> &amp; ![a](b)": "\\<sigh> \\&amp; !\\[a](b)",
  };
  for (const [text, markdown] of Object.entries(typed)) {
    expect(write(paragraph(text))).toBe(markdown);
    // The exact text above shows that no escape is superfluous, and reading it back shows that
    // none is lacking.
    expect(read(markdown).textContent).toBe(text);
  }
});

test("the tag of a hidden passage stays one beside signs that must be escaped", () => {
  const quote = (words: string) => write(schema.node("blockquote", null, paragraph(words)));
  expect(quote("[spoiler:hidden] A *word*")).toBe("> [spoiler:hidden] A \\*word\\*");
  expect(quote("[audience:player:a_b] A *word*")).toBe("> [audience:player:a_b] A \\*word\\*");
});

test("an empty line ends a paragraph, and takes none of its emphasis or code", () => {
  const line = schema.node("hardBreak");
  const bold = schema.text("bold", [schema.mark("bold")]);
  const code = [schema.mark("code")];
  // Two breaks with only a space between them make the empty line. Markdown's emphasis and code
  // cannot reach across one, so bold must close before it and code open after it.
  const words = [bold, line, schema.text(" "), line, line.mark(code), schema.text("let a", code)];
  expect(write(paragraph(...words))).toBe("**bold**\n\n`let a`");
  // The empty line keeps its quote sign, or the quote would fall into two.
  expect(write(schema.node("blockquote", null, paragraph("[spoiler:hidden] a", line, line, "b")))).toBe(
    "> [spoiler:hidden] a\n>\n> b",
  );
});

test("a heading keeps the signs at its end", () => {
  // Markdown has six heading levels, so 9 is written as 6. A bare # after a space at the end would
  // be read as the closing sign and vanish.
  expect(write(schema.node("heading", { level: 9 }, schema.text("Ring no #")))).toBe("###### Ring no \\#");
  expect(read("# Ring no \\#").textContent).toBe("Ring no #");
});

test("emphasis never takes in a space that would undo it", () => {
  const bold = schema.mark("bold");
  const italic = schema.mark("italic");
  // Two asterisks followed by a space do not open bold, so the spaces move outside the signs.
  expect(write(paragraph("a", schema.text(" b ", [bold]), "c"))).toBe("a **b** c");
  // Bold covers "a b" and italic "b c". Overlapping marks cannot nest, so italic closes inside
  // bold and opens again for c.
  expect(
    write(
      paragraph(schema.text("a ", [bold]), schema.text("b", [bold, italic]), schema.text(" c", [italic])),
    ),
  ).toBe("**a *b*** *c*");
});

test("code is not read as links, and its fence outlasts it", () => {
  const html = markdownToEditorHtml("`[[a]]`\n\n```\n[[b]] ![c](d)\n```");
  expect(html).not.toContain("data-wiki-link");
  const code = schema.node("codeBlock", null, schema.text("a\n````\nb"));
  // The longest run of backticks in the code is four, so the fence needs five. A fence of four
  // would end at the second line.
  expect(write(code)).toBe("`````\na\n````\nb\n`````");
  expect(read(write(code)).firstChild!.textContent).toBe("a\n````\nb");
});

test("two lists that follow each other stay two", () => {
  const list = read("- a").firstChild!;
  // With just a blank line between them, two lists with the same sign would be read back as one
  // loose list.
  expect(read(write(list, list)).childCount).toBe(2);
});

test("nothing in a link can break out of the page that shows it", () => {
  // A slug may hold quotes and angle brackets, and it goes into an attribute as well as into the
  // text, so both must be escaped.
  expect(markdownToEditorHtml('[["><img src=x onerror=alert(1)>|<b>]] <script>x</script>')).not.toMatch(
    /<(img|b|script)/,
  );
});

test("a paragraph of nothing but the beginnings of pictures holds nobody up", { timeout: 60_000 }, () => {
  const start = performance.now();
  write(paragraph("![".repeat(150_000)));
  // Searching to the end of the text from each of the 150,000 beginnings would take time that
  // grows with the square of the length. The test's own timeout is longer than this limit, so a
  // slow run can still fail here with its measured time.
  expect(performance.now() - start).toBeLessThan(10_000);
});
