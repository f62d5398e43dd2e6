// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";

import { MarkdownSession } from "./markdown-session.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

function open(text: string): Editor {
  const editor = new Editor(new MarkdownSession(text, {}).editorOptions);
  onTestFinished(() => editor.destroy());
  return editor;
}

// In the last row the target is empty. `pasteAbove` returns null when no words stand behind the
// caret, so this row checks that the copied, still empty heading does not stay behind `Scene.`.
test.each([
  ["Next", "# Chapter", "# Chapter"],
  ["# Next", "Words", "Words"],
  ["- Next", "Words", "Words"],
  ["# Next", "", ""],
])("a scene that was selected down to “%s” leaves “%s” what it is", (next, below, kept) => {
  const from = open(`Scene.\n\n${next}`);
  let to = 0;
  // Finds where the text `Next` begins, inside its block. The selection thus reaches into that
  // block without holding a letter of it, which is the shape that `endsBeforeBlock` looks for.
  from.state.doc.descendants((node, place) => void (to = node.text === "Next" ? place : to));
  from.commands.setTextSelection({ from: 1, to });
  const { dom } = from.view.serializeForClipboard(from.state.selection.content());
  const chapter = open(below);
  chapter.commands.setTextSelection(1);
  chapter.view.pasteHTML(dom.innerHTML);
  expect(blocksToMarkdown(chapter.state.doc.children).trim()).toBe(`Scene.\n\n${kept}`.trim());
});

test("paragraphs that are pasted or dragged in front of a heading leave it what it is", () => {
  const editor = open("One.\n\nTwo\n\n# Chapter");
  // `One.` fills 1 to 5 and its paragraph ends at 6; `Two` fills 7 to 10 and ends at 11. The
  // heading's text therefore begins at 12, and `pos - 2` is the end of `Two`.
  const pos = 12;
  const copied = () => {
    editor.commands.setTextSelection({ from: 1, to: pos - 2 });
    return editor.view.serializeForClipboard(editor.state.selection.content());
  };
  // The marker goes into a transaction that is never dispatched: it shows where the caret stands
  // and leaves the document as it was.
  const written = () => {
    const { selection, tr } = editor.state;
    return blocksToMarkdown(tr.insertText("‹", selection.to).doc.children);
  };
  const { dom } = copied();
  editor.commands.setTextSelection(pos);
  editor.view.pasteHTML(dom.innerHTML);
  expect(written()).toBe("One.\n\nTwo\n\nOne.\n\nTwo‹\n\n# Chapter");

  editor.commands.undo();
  // As a move, the drop first deletes the selection that `copied` has just set again, and `pos`
  // has to be mapped through that deletion.
  const dragging = { slice: copied().slice, move: true };
  // There is no layout here to measure, so the place under the pointer is given outright.
  Object.assign(editor.view, { dragging, posAtCoords: () => ({ pos, inside: -1 }) });
  const dataTransfer = { files: [], types: [], getData: () => "" };
  editor.view.dom.dispatchEvent(Object.assign(new Event("drop"), { dataTransfer }));
  expect(written()).toBe("One.\n\nTwo‹\n\n# Chapter");
});

test("a list that was copied from its inner item on is a whole list in front of other words", () => {
  const from = open("- a\n  - b\n\nNext");
  // From 8, before `b`, to 15, before `Next`, in a document of size 20. The outer item comes along
  // without its paragraph `a`, though a list item must begin with one; `check` throws if that gap
  // is still there after the paste.
  from.commands.setTextSelection({ from: 8, to: from.state.doc.content.size - 5 });
  const { dom } = from.view.serializeForClipboard(from.state.selection.content());
  const chapter = open("Words");
  chapter.commands.setTextSelection(1);
  chapter.view.pasteHTML(dom.innerHTML);
  expect(chapter.getText()).toMatch(/b\s+Words/);
  chapter.state.doc.check();
});

/**
 * A `>` may stand in a quoted attribute. Whatever took the first one for the end of the tag would
 * leave pieces of it among the words.
 */
const picture = `<img alt="2 > 1" src="data:image/png;base64,AAAA" title="2 > 1">`;
const note = `<p>Salt<a name="anc" href="#sym">1</a></p><p><a name="sym" href="#anc">1</a>From the bay.</p>`;
// "|" is where it is pasted, and "‹" where one writes on.
test.each([
  ["whole paragraphs", "|Next.", "<p>One.</p><p>Two.</p>", "One.\nTwo.", "One.\n\nTwo.‹\n\nNext."],
  ["a paragraph with its end", "|Next.", "<p>One.</p><p><br>\n</p>", "One.\n", "One.\n\n‹Next."],
  ["lines of a plain text", "|Next.", "", "One.\n\nTwo.\n", "One.\n\nTwo.‹\n\nNext."],
  ["a part of a sentence", "|Next.", "<p>One,</p>", "One,", "One,‹Next."],
  ["paragraphs at the end", "Last.|", "<p>One.</p><p>Two.</p>", "One.\nTwo.\n", "Last.One.\n\nTwo.‹"],
  ["a text with footnotes", "|Next.", note, "Salt1", "Salt[^1]\n\n[^1]: From the bay.\n\n‹Next."],
  ["a text with footnotes", "Last.|", note, "Salt1", "Last.Salt[^1]\n\n[^1]: From the bay.\n\n‹"],
  ["a picture in a sentence", "|", `<p>A${picture} b<br>c</p>`, "A b\nc", "A b\n\n□\n\nc‹"],
  ["a picture before words", "Last.|", `<p>${picture} b</p>`, "b", "Last.\n\n□\n\nb‹"],
  ["a picture behind words", "|Next.", `<p>a</p><p>${picture}</p>`, "a", "a\n\n□\n\n‹Next."],
])("%s, pasted into “%s”", (_what, text, html, plain, expected) => {
  const editor = open(text.replace("|", ""));
  // The text of a first paragraph begins at position 1, so the caret is at 1 before `Next.` and at
  // 6 behind `Last.`.
  editor.commands.setTextSelection(text.indexOf("|") + 1);
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", plain);
  if (html !== "") clipboardData.setData("text/html", html);
  editor.view.dom.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  const { doc } = editor.state.tr.insertText("‹", editor.state.selection.to);
  const blocks = doc.children.map((block) => block.textBetween(0, block.content.size, "", "□"));
  expect(blocks.join("\n\n")).toBe(expected);
});

test("a footnote that arrives with its note gets a free number, and one that is moved keeps its own", () => {
  const pasteFrom = (from: Editor, to: Editor, isMoved = false) => {
    const { dom } = from.view.serializeForClipboard(from.state.selection.content());
    // The copy is already serialised, and the deletion comes before the paste, so that a moved
    // note finds its old number free.
    if (isMoved) from.commands.deleteSelection();
    to.commands.setTextSelection(1);
    to.view.pasteHTML(dom.innerHTML);
    return blocksToMarkdown(to.state.doc.children);
  };
  const salt = open("Salt[^1]\n\n[^a]: By Ann.\n[^1]: New.");
  salt.commands.selectAll();
  // 4 is taken although it has no note: the arriving 1 becomes 5, not the unused 2. `[^a]` clashes
  // with nothing and stays.
  const tar = open("Tar[^1][^4]\n\n[^1]: Old.");
  expect(pasteFrom(salt, tar)).toBe("Salt[^5]\n\n[^a]: By Ann.\n[^5]: New.\n\nTar[^1][^4]\n\n[^1]: Old.");
  const text = open("Tar.\n\nSalt[^1]\n\n[^1]: Note.");
  text.commands.setTextSelection({ from: 7, to: text.state.doc.content.size - 1 });
  expect(pasteFrom(text, text, true)).toContain("Salt[^1]\n\n[^1]: Note.");
  const sea = open("Sea[^1]\n\n[^1]: See [^2].\n[^2]: Deep.");
  // 10 is the start of the notes, so the mark in `Sea` is left out. As 2 arrives too and is kept,
  // the clashing 1 becomes 3.
  sea.commands.setTextSelection({ from: 10, to: sea.state.doc.content.size - 1 });
  expect(pasteFrom(sea, open("Tar[^1]\n\n[^1]: Old."))).toContain("[^3]: See [^2].\n[^2]: Deep.");
  // Whoever moves notes by hand may delete the first ones later.
  expect(pasteFrom(sea, sea)).toMatch(/^\[\^1\]: See \[\^2\]\.\n\[\^2\]: Deep\./);
});
