// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/dom";
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { MarkdownSession } from "./markdown-session.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

/**
 * A fresh session for each text gives every editor a history of its own, so undo in one leaves the
 * other alone.
 */
const open = (text: string) => new Editor(new MarkdownSession(text, {}).editorOptions);
const textOf = ({ state }: Editor) => blocksToMarkdown(state.doc.children);

/** Takes the first blocks out, as with the keyboard, and answers what the clipboard holds then. */
function cut(editor: Editor, blocks: number): string {
  const { children } = editor.state.doc;
  // Each paragraph counts two more than its letters. Two blocks of nine letters make 22, and one
  // less is 21, the end of the words in the second block.
  const to = children.slice(0, blocks).reduce((size, { nodeSize }) => size + nodeSize, 0) - 1;
  editor.commands.setTextSelection({ from: 1, to });
  // The clipboard has to be read before the cut, while the selection still stands. Serializing
  // runs transformCopied, which adds the notes.
  const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
  // A real cut event is needed: the plugin takes notes out only after a transaction that carries
  // the uiEvent "cut".
  fireEvent.cut(editor.view.dom, { clipboardData: new DataTransfer() });
  return dom.innerHTML;
}

/**
 * Mark 1 stands twice, mark 2 once, and note 3 has no mark at all, so one cut shows all three
 * cases.
 */
const BOOK = "Salt.[^1]\n\nSand.[^2]\n\nEnd.[^1]\n\n[^1]: Bay.\n\n[^2]: *Dune*.\n\n[^3]: Nobody’s.";

test("a scene takes its footnotes along, and one undo brings them back", () => {
  const book = open(BOOK);
  const scene = cut(book, 2);
  // The first note is still needed, and nobody cut the mark of the last.
  expect(textOf(book)).toBe("End.[^1]\n\n[^1]: Bay.\n\n[^3]: Nobody’s.");

  // Label 2 is taken here by another note. The highest number on either side is 2, so the pasted
  // one becomes 3, while label 1 is free and stays.
  const chapter = open("Ab\n\nNew.[^2]\n\n[^2]: Its own.");
  chapter.commands.setTextSelection(2);
  chapter.view.pasteHTML(scene);
  expect(textOf(chapter)).toBe(
    "ASalt.[^1]\n\nSand.[^3]b\n\nNew.[^2]\n\n[^2]: Its own.\n\n[^1]: Bay.\n\n[^3]: *Dune*.",
  );
  // The notes arrive in an appended transaction, which the history joins to the paste.
  chapter.commands.undo();
  expect(textOf(chapter)).toBe("Ab\n\nNew.[^2]\n\n[^2]: Its own.");
  book.commands.undo();
  expect(textOf(book)).toBe(BOOK);
});

test("a sentence that is copied within its text shares its note", () => {
  const book = open("Salt.[^1]\n\nEnd.\n\n[^1]: Bay.");
  book.commands.setTextSelection({ from: 1, to: 10 });
  const { dom } = book.view.serializeForClipboard(book.state.selection.content());
  // Position 16 is the end of "End.": the first paragraph takes up 0 to 11, and the four letters
  // run from 12 to 16. The note that comes along equals the one in the text, so no second one is
  // added.
  book.commands.setTextSelection(16);
  book.view.pasteHTML(dom.innerHTML);
  expect(textOf(book)).toBe("Salt.[^1]\n\nEnd.Salt.[^1]\n\n[^1]: Bay.");
});

// In the first case the selection ends inside a note, so the slice is pasted untouched. In the
// second the notes are compared as Markdown, where the two links differ. In the third the
// paragraph with two notes is not listed as a note, yet both its labels count as taken, so the new
// number is 3.
test.each([
  [
    "notes that were selected from the end of the line above",
    "End.\n\n[^1]: Bay.",
    5,
    "New.",
    "New.\n\n[^1]: Bay.",
  ],
  [
    "a note that differs by its link alone",
    "Salt.[^1]\n\n[^1]: See [[bay]].",
    1,
    "New.[^1]\n\n[^1]: See [[dune]].",
    "New.Salt.[^2][^1]\n\n[^1]: See [[dune]].\n\n[^2]: See [[bay]].",
  ],
  [
    "a note whose number is taken among several in one paragraph",
    "Salt.[^2]\n\n[^2]: Bay.",
    1,
    "New.[^2]\n\n[^1]: One.\n[^2]: Two.",
    "New.Salt.[^3][^2]\n\n[^1]: One.\n[^2]: Two.\n\n[^3]: Bay.",
  ],
])("%s: pasting loses and mixes up none", (_what, text, from, below, expected) => {
  const book = open(text);
  const isLine = from === 1;
  // A case that starts at 1 selects the first paragraph alone; the other one runs to the end of
  // the last paragraph.
  const to = isLine ? book.state.doc.firstChild!.nodeSize - 1 : book.state.doc.content.size - 1;
  book.commands.setTextSelection({ from, to });
  const { dom } = book.view.serializeForClipboard(book.state.selection.content());
  const chapter = open(below);
  // Right behind "New.", and in front of a mark where there is one.
  chapter.commands.setTextSelection(5);
  chapter.view.pasteHTML(dom.innerHTML);
  expect(textOf(chapter)).toBe(expected);
});

test("a cut that ends in front of a paragraph’s last words keeps them, though they then follow a note", () => {
  const book = open("[^1]: Bay.\n\nSalt.[^1] End.");
  const { size } = book.state.doc.content;
  // The selection runs from behind "[^1]: Ba" to the start of "End.", and deleting it joins the
  // two paragraphs. The result still begins like a note and its mark is gone, but it no longer
  // equals the note that was copied, so it stays.
  book.commands.setTextSelection({ from: 9, to: size - 5 });
  fireEvent.cut(book.view.dom, { clipboardData: new DataTransfer() });
  expect(textOf(book)).toBe("[^1]: BaEnd.");
});

test("a last paragraph that was cut down to its note comes back as it was", () => {
  const text = "Ab.\n\nSalt.[^1]\n\n[^1]: Bay.";
  const book = open(text);
  // Position 17 is the start of the note's paragraph, before its first letter. The slice therefore
  // ends in an empty paragraph and not in a note, and the note is added to it.
  book.commands.setTextSelection({ from: 6, to: 17 });
  const { dom } = book.view.serializeForClipboard(book.state.selection.content());
  fireEvent.cut(book.view.dom, { clipboardData: new DataTransfer() });
  // The cut pulls the note up into the caret's line. Only its words are deleted there, and the
  // empty paragraph that remains is why the text is trimmed.
  expect(textOf(book).trim()).toBe("Ab.");
  book.view.pasteHTML(dom.innerHTML);
  expect(textOf(book)).toBe(text);
});

test("a cut that ends in the midst of a note comes back as it was, with the notes of its marks", () => {
  const text = "Salt.[^2]\n\nEnd.\n\n[^1]: Bay.\n\n[^2]: Dune.";
  const book = open(text);
  // Position 26 lies behind "[^1]: Ba". A slice that ends within a note takes no others along, so
  // note 2 stays in the text although its mark is cut.
  book.commands.setTextSelection({ from: 1, to: 26 });
  const { dom } = book.view.serializeForClipboard(book.state.selection.content());
  fireEvent.cut(book.view.dom, { clipboardData: new DataTransfer() });
  expect(textOf(book)).toBe("y.\n\n[^2]: Dune.");
  book.view.pasteHTML(dom.innerHTML);
  expect(textOf(book)).toBe(text);
});
