// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/dom";
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { blocksToMarkdown } from "./markdown-out.ts";
import { MarkdownSession } from "./markdown-session.ts";

const open = (text: string) => new Editor(new MarkdownSession(text, {}).editorOptions);
/**
 * Compares as markdown, so a test sees what would be stored and not only what the editor shows.
 */
const textOf = (editor: Editor) => blocksToMarkdown(editor.state.doc.children);
const ENTER = { key: "Enter" };

test.each([
  ["| Who | Age |\n\n|---|:-:|", "X", "| Who | Age |\n|---|:-:|\nX"],
  // Markdown wants a column for each.
  ["| Who | Age |\n\n|---|", "X", "| Who | Age |\n\n|---|\n\nX"],
  ["Before\n\n```\nlet a\n~~~", "X", "Before\n\n```\nlet a\n```\n\nX"],
  ["```\nlet a", "X", "```\nlet a\nX\n```"],
])("after %j, Enter and %j", (text, next, expected) => {
  // Unclosed fences in the samples are meant: the code then runs to the end of the text, and the
  // cursor lands inside it. In the third sample the code reads "let a" and "~~~"; Enter removes
  // that last line with its line break and leaves the code, whichever fence opened it. The fourth
  // has no closing fence, so Enter only adds a line to the code.
  const editor = open(text);
  editor.commands.focus("end");
  fireEvent.keyDown(editor.view.dom, ENTER);
  editor.commands.insertContent(next);
  expect(textOf(editor)).toBe(expected);
  editor.destroy();
});

test("a heading gets no second line, for the stored text has none", () => {
  const editor = open("# One");
  editor.commands.focus("end");
  fireEvent.keyDown(editor.view.dom, { ...ENTER, shiftKey: true });
  editor.commands.insertContent("Two");
  expect(textOf(editor)).toBe("# One\n\nTwo");

  // Nor does what is selected from one into the next stand in the way of whatever is typed afterwards.
  editor.commands.setContent("<h1>One</h1><h1>Two</h1>");
  // "One" stands at 1 to 4 and "Two" at 6 to 9, so this selects the "e" and the whole second
  // heading. "On" is left, and the new line must come after it.
  editor.commands.setTextSelection({ from: 3, to: 9 });
  fireEvent.keyDown(editor.view.dom, { ...ENTER, shiftKey: true });
  editor.commands.insertContent("Three");
  expect(textOf(editor)).toBe("# On\n\nThree");
  editor.destroy();
});

test("Enter takes the place of selected items, also where only a rule is left of their quote", () => {
  const editor = open("> ---\n>\n> - one\n> - two\n\nAfter");
  // The rule takes up position 1 within the quote, "one" stands at 5 to 8 and "two" at 12 to 15.
  // The selection thus holds the text of both items, and deleting it leaves the quote with its
  // rule alone.
  editor.commands.setTextSelection({ from: 5, to: 15 });
  fireEvent.keyDown(editor.view.dom, ENTER);
  expect(textOf(editor)).toBe("> ---\n\nAfter");
  editor.destroy();
});

test("Enter after the signs of a scene break leaves no empty line", () => {
  const editor = open("Dusk.\n\n---\n\nD");
  // Taking out the "D" leaves an empty paragraph right below the rule with the cursor in it, as
  // when the signs have just been typed.
  editor.chain().focus("end").deleteRange({ from: 9, to: 10 }).run();
  fireEvent.keyDown(editor.view.dom, ENTER);
  editor.commands.insertContent("Dawn.");
  // The empty string in the middle is the rule itself, which has no text.
  expect(editor.state.doc.children.map((block) => block.textContent)).toEqual(["Dusk.", "", "Dawn."]);
  editor.destroy();
});

test("Enter makes an empty line in code that begins below a scene break", () => {
  const editor = open("---\n\n```\n```");
  editor.commands.focus("end");
  // The cursor is in an empty block right below a rule here too, but that block is code and not a
  // paragraph, so Enter must still add a line.
  fireEvent.keyDown(editor.view.dom, ENTER);
  editor.commands.insertContent("a");
  expect(editor.state.doc.lastChild!.textContent).toBe("\na");
  editor.destroy();
});

test("a redo with nothing left to do undoes nothing, whatever Caps Lock makes of its letter", () => {
  const editor = open("One.");
  editor.commands.insertContentAt(5, " Two.");
  // A small "z" with Shift held is what the browser reports under Caps Lock. Nothing was undone
  // before, so an undo by mistake would show as the loss of " Two.".
  fireEvent.keyDown(editor.view.dom, { key: "z", keyCode: 90, ctrlKey: true, shiftKey: true });
  expect(textOf(editor)).toBe("One. Two.");
  editor.destroy();
});

test("Undo takes back one paragraph, however quickly many were typed", () => {
  const editor = open("One.");
  editor.commands.focus("end");
  for (const words of [" Two.", "Three.", "Four."]) {
    if (words !== " Two.") fireEvent.keyDown(editor.view.dom, ENTER);
    // Without a pause between them, the history could take all these changes for one step.
    editor.view.dispatch(editor.state.tr.insertText(words));
  }
  editor.commands.undo();
  expect(textOf(editor)).toBe("One. Two.\n\nThree.");
  editor.destroy();
});
