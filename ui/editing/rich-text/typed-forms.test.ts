// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { blocksToMarkdown } from "./markdown-out.ts";
import { typedForms, TYPING_RULES } from "./typed-forms.ts";

function type(editor: Editor, text: string): void {
  for (const letter of text) {
    const { from, to } = editor.state.selection;
    const isTaken = editor.view.someProp("handleTextInput", (handle) =>
      handle(editor.view, from, to, letter, () => editor.state.tr.insertText(letter, from, to)),
    );
    if (!isTaken) editor.view.dispatch(editor.state.tr.insertText(letter, from, to));
  }
}

test.each([
  ["2 * 3 * 4 ", "2 * 3 * 4"],
  ["a **b c** d", "a **b c** d"],
  ["a *b c* _d_ ~~e~~ f", "a *b c* *d* ~~e~~ f"],
  ["1204. The wall", "1204\\. The wall"],
  ["3. Third", "3. Third"],
  ["- one", "- one"],
])("typing %j writes %j", (typed, written) => {
  const editor = new Editor({
    extensions: [...documentNodes, typedForms],
    enableInputRules: TYPING_RULES,
  });
  type(editor, typed);
  expect(blocksToMarkdown(editor.state.doc.children)).toBe(written);
  editor.destroy();
});
