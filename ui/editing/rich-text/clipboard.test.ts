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

test.each([
  ["Next", "# Chapter", "# Chapter"],
  ["# Next", "Words", "Words"],
  ["- Next", "Words", "Words"],
  ["# Next", "", ""],
])("a scene that was selected down to “%s” leaves “%s” what it is", (next, below, kept) => {
  const from = open(`Scene.\n\n${next}`);
  let to = 0;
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
  const pos = 12;
  const copied = () => {
    editor.commands.setTextSelection({ from: 1, to: pos - 2 });
    return editor.view.serializeForClipboard(editor.state.selection.content());
  };
  const written = () => {
    const { selection, tr } = editor.state;
    return blocksToMarkdown(tr.insertText("‹", selection.to).doc.children);
  };
  const { dom } = copied();
  editor.commands.setTextSelection(pos);
  editor.view.pasteHTML(dom.innerHTML);
  expect(written()).toBe("One.\n\nTwo\n\nOne.\n\nTwo‹\n\n# Chapter");

  editor.commands.undo();
  const dragging = { slice: copied().slice, move: true };
  Object.assign(editor.view, { dragging, posAtCoords: () => ({ pos, inside: -1 }) });
  const dataTransfer = { files: [], types: [], getData: () => "" };
  editor.view.dom.dispatchEvent(Object.assign(new Event("drop"), { dataTransfer }));
  expect(written()).toBe("One.\n\nTwo‹\n\n# Chapter");
});

test("a list that was copied from its inner item on is a whole list in front of other words", () => {
  const from = open("- a\n  - b\n\nNext");
  from.commands.setTextSelection({ from: 8, to: from.state.doc.content.size - 5 });
  const { dom } = from.view.serializeForClipboard(from.state.selection.content());
  const chapter = open("Words");
  chapter.commands.setTextSelection(1);
  chapter.view.pasteHTML(dom.innerHTML);
  expect(chapter.getText()).toMatch(/b\s+Words/);
  chapter.state.doc.check();
});
