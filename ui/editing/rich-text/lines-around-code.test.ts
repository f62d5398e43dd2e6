// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/dom";
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { linesAroundCode } from "./lines-around-code.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

/**
 * The reader has no node for a table, so this text becomes a literal block, which the arrow keys
 * treat like fenced code.
 */
const table = "| a |\n|---|";
const code = "```\nlet a\n```";

test.each([
  [table, "start", ["ArrowUp"], `X\n\n${table}`],
  [table, "end", ["ArrowDown"], `${table}\n\nX`],
  [table, "end", ["Enter", "Enter"], `${table}\n\nX`],
  [code, "start", ["ArrowUp"], `X\n\n${code}`],
  [`${table}\n\nend`, 1, ["ArrowDown"], `X${table}\n\nend`],
] as const)(
  "with %j and the caret at its %s, %j leads to where one can write",
  (text, place, keys, after) => {
    const editor = new Editor({
      extensions: [...documentNodes, linesAroundCode],
      content: markdownToEditorHtml(text),
    });
    // A number is a place in the document. At 1 the caret stands before the table's first letter,
    // with a paragraph below, so ArrowDown adds no line and X lands in the table.
    editor.commands.focus(place);
    // Of two Enters only the second finds a line break before the caret. It deletes that break and
    // leaves the block, so the table gets no blank line.
    for (const key of keys) fireEvent.keyDown(editor.view.dom, { key });
    editor.commands.insertContent("X");
    expect(blocksToMarkdown(editor.state.doc.children)).toBe(after);
    editor.destroy();
  },
);
