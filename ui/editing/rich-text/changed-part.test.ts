// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import { Transform } from "@tiptap/pm/transform";
import { expect, test } from "vitest";

import { changedPart, replaceChanged } from "./changed-part.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { MarkdownSession } from "./markdown-session.ts";

/**
 * The editor is made only for its schema, so that the test documents have the same node types as
 * real ones.
 */
const { schema } = new Editor(new MarkdownSession("", {}).editorOptions);
const documentOf = (text: string) => parseEditorHtml(schema, markdownToEditorHtml(text));

test.each([
  ["She ran.", "She ran. He fell.", " He fell."],
  ["She ran.", "She ran.\n\nHe fell.", "He fell."],
  ["One, two.", "One, one, two.", "one, "],
  ["One, one, two.", "One, two.", ""],
])("what changed from %j to %j ends behind its last letter", (before, after, words) => {
  const document = documentOf(after);
  // For "One, two." and "One, one, two." the first difference is at 6, but the equal endings reach
  // back to 2 and 7. The overlap of 4 moves the ends to 6 and 11, and 6 to 11 in the new text is
  // "one, ".
  const { start, endAfter } = changedPart(documentOf(before), document)!;
  expect(document.textBetween(start, endAfter)).toBe(words);
});

// The caret stands at "|", and "·" is a space that no text keeps.
test.each([
  ["One two |three four.", "A two three five.", "A two |three five."],
  [
    "One.·\n\nTwo.\n\nThree |men ran.·\n\nFour.",
    "One.\n\nNew.\n\nSo three men ran.\n\nFour!\n\nFive.\n\nSix.",
    "One.·\nNew.\nSo three |men ran.·\nFour!\nFive.\nSix.",
  ],
  [
    "> - one\n> - two |two\n> - four",
    "> - new\n> - one\n> - two two!\n> - five",
    "new\none\ntwo |two!\nfive",
  ],
])("%j gets the words of %j around the caret", (before, after, shown) => {
  const { tr } = EditorState.create({ doc: documentOf(before) });
  const placeOf = (sign: string) => {
    let place = 0;
    tr.doc.descendants(({ text = "" }, at) => {
      if (text.includes(sign)) place = at + text.indexOf(sign);
    });
    return place;
  };
  // Turns each sign into a real space, which parsing the Markdown would have dropped. `placeOf`
  // answers 0 when no sign is left, and that ends the loop.
  for (let at = placeOf("·"); at > 0; at = placeOf("·")) tr.insertText(" ", at, at + 1);
  const caret = placeOf("|");
  tr.delete(caret, caret + 1).setSelection(TextSelection.create(tr.doc, caret));
  // `reading` leads from the editor's document to what its text reads as, without the extra
  // spaces. The second call can then tell those spaces from real differences and leave them.
  const reading = new Transform(tr.doc);
  replaceChanged(reading, documentOf(before.replaceAll(/[|·]/g, "")));
  replaceChanged(tr, documentOf(after), reading);
  tr.insertText("|");
  expect(tr.doc.textBetween(0, tr.doc.content.size, "\n").replace(/ $/gm, "·")).toBe(shown);
});

test("a program that changes hundreds of paragraphs leaves the caret at its word, and takes no step for each", () => {
  const textOf = (said: string, above: string) =>
    above + Array.from({ length: 500 }, (_, index) => `Man ${index} ${said} that day.`).join("\n\n");
  const { tr } = EditorState.create({ doc: documentOf(textOf("ran", "")) });
  // Sums the sizes of paragraphs 0 to 299, which gives the place just before "Man 300". The "x"
  // below stands for the one position that opens the paragraph.
  const size = tr.doc.children.slice(0, 300).reduce((sum, { nodeSize }) => sum + nodeSize, 0);
  tr.setSelection(TextSelection.create(tr.doc, size + "xMan 300 ran that ".length));
  const after = documentOf(textOf("sat", "New.\n\n"));
  replaceChanged(tr, after);
  expect(tr.doc.eq(after)).toBe(true);
  expect(tr.steps.length).toBeLessThan(10);
  tr.insertText("|");
  expect(tr.doc.textContent).toContain("Man 300 sat that |day.");
});

test("names that are linked around the caret leave it in its place, and the space before it", () => {
  const session = new MarkdownSession("Odo ran.\n\nThen\n\n- Odo", {});
  const editor = new Editor(session.editorOptions);
  // "Odo ran." takes 10 positions with its two ends, and "Then" runs from 11 to 15, so the space
  // is typed right behind "Then".
  editor.chain().setTextSelection(15).insertContent(" ").run();
  session.receive(editor, "[[odo]] ran.\n\nThen\n\n- [[odo]]");
  editor.commands.insertContent("he fell.");
  expect(editor.getText()).toContain("[[odo]] ran.\n\nThen he fell.");
});
