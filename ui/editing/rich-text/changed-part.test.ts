// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { changedPart } from "./changed-part.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { MarkdownSession } from "./markdown-session.ts";

const { schema } = new Editor(new MarkdownSession("", {}).editorOptions);
const documentOf = (text: string) => parseEditorHtml(schema, markdownToEditorHtml(text));

test.each([
  ["She ran.", "She ran. He fell.", " He fell."],
  ["She ran.", "She ran.\n\nHe fell.", "He fell."],
  ["One, two.", "One, one, two.", "one, "],
  ["One, one, two.", "One, two.", ""],
])("what changed from %j to %j ends behind its last letter", (before, after, words) => {
  const document = documentOf(after);
  const { start, endAfter } = changedPart(documentOf(before), document)!;
  expect(document.textBetween(start, endAfter)).toBe(words);
});

test("names that are linked around the caret leave it in its place, and the space before it", () => {
  const session = new MarkdownSession("Odo ran.\n\nThen\n\n- Odo", {});
  const editor = new Editor(session.editorOptions);
  editor.chain().setTextSelection(15).insertContent(" ").run();
  session.receive(editor, "[[odo]] ran.\n\nThen\n\n- [[odo]]");
  editor.commands.insertContent("he fell.");
  expect(editor.getText()).toContain("[[odo]] ran.\n\nThen he fell.");
});
