// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/dom";
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { MarkdownSession } from "./markdown-session.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

const open = (text: string) => new Editor(new MarkdownSession(text, {}).editorOptions);
const textOf = ({ state }: Editor) => blocksToMarkdown(state.doc.children);

/** Takes the first blocks out, as with the keyboard, and answers what the clipboard holds then. */
function cut(editor: Editor, blocks: number): string {
  const { children } = editor.state.doc;
  const to = children.slice(0, blocks).reduce((size, { nodeSize }) => size + nodeSize, 0) - 1;
  editor.commands.setTextSelection({ from: 1, to });
  const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
  fireEvent.cut(editor.view.dom, { clipboardData: new DataTransfer() });
  return dom.innerHTML;
}

const BOOK = "Salt.[^1]\n\nSand.[^2]\n\nEnd.[^1]\n\n[^1]: Bay.\n\n[^2]: *Dune*.\n\n[^3]: Nobody’s.";

test("a scene takes its footnotes along, and one undo brings them back", () => {
  const book = open(BOOK);
  const scene = cut(book, 2);
  // The first note is still needed, and nobody cut the mark of the last.
  expect(textOf(book)).toBe("End.[^1]\n\n[^1]: Bay.\n\n[^3]: Nobody’s.");

  const chapter = open("Ab\n\nNew.[^2]\n\n[^2]: Its own.");
  chapter.commands.setTextSelection(2);
  chapter.view.pasteHTML(scene);
  expect(textOf(chapter)).toBe(
    "ASalt.[^1]\n\nSand.[^3]b\n\nNew.[^2]\n\n[^2]: Its own.\n\n[^1]: Bay.\n\n[^3]: *Dune*.",
  );
  chapter.commands.undo();
  expect(textOf(chapter)).toBe("Ab\n\nNew.[^2]\n\n[^2]: Its own.");
  book.commands.undo();
  expect(textOf(book)).toBe(BOOK);
});

test("a sentence that is copied within its text shares its note", () => {
  const book = open("Salt.[^1]\n\nEnd.\n\n[^1]: Bay.");
  book.commands.setTextSelection({ from: 1, to: 10 });
  const { dom } = book.view.serializeForClipboard(book.state.selection.content());
  book.commands.setTextSelection(16);
  book.view.pasteHTML(dom.innerHTML);
  expect(textOf(book)).toBe("Salt.[^1]\n\nEnd.Salt.[^1]\n\n[^1]: Bay.");
});
