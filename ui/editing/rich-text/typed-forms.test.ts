// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { alertDialog } from "../../services/dialogs.tsx";
import { documentNodes } from "./document-nodes.ts";
import { blocksToMarkdown } from "./markdown-out.ts";
import { typeLetter, whileHoldingLetters } from "./typed-ahead.ts";
import { typedForms, TYPING_RULES } from "./typed-forms.ts";

/**
 * Each letter goes through `typeLetter`, so the rules for typing see it as they would a real key.
 * A rule looks at what stands before the caret at that moment, so the letters must come one by
 * one.
 */
function type(editor: Editor, text: string): void {
  for (const letter of text) {
    if (letter === "\n") editor.commands.enter();
    else typeLetter(editor, letter);
  }
}

// In "- one\n- two" Enter has already begun the second item, so the typed "- " is dropped. "-
// three" keeps its sign because that list is numbered, and "3. May" keeps its number because it
// stands in the fourth item, whose own sign would be "4.".
test.each([
  ["2 * 3 * 4 ", "2 * 3 * 4"],
  ["a **b c** d", "a **b c** d"],
  ["a *b c* _d_ ~~e~~ f", "a *b c* *d* ~~e~~ f"],
  ["see [the sea](https://sea.org/a_b) now", "see [the sea](https://sea.org/a_b) now"],
  ["1204. The wall", "1204\\. The wall"],
  ["3. Third", "3. Third"],
  ["- one", "- one"],
  ["- one\n- two", "- one\n- two"],
  ["1. one\n2. two\n- three\n3. May", "1. one\n2. two\n3. \\- three\n4. 3\\. May"],
  ["Dusk.\n* * *Dawn.", "Dusk.\n\n---\n\nDawn."],
  ["- one\n- two\n\n* * *Dawn.", "- one\n- two\n\n---\n\nDawn."],
  ["- one\n---Dawn.", "- one\n\n---\n\nDawn."],
  ["1. ---Dawn.", "---\n\nDawn."],
  ["> One\n> ---Two", "> One\n>\n> > ---\n> >\n> > Two"],
  ["- one\n- 2 - 2", "- one\n- 2 - 2"],
])("typing %j writes %j", (typed, written) => {
  const editor = new Editor({
    extensions: [...documentNodes, typedForms],
    enableInputRules: TYPING_RULES,
  });
  type(editor, typed);
  expect(blocksToMarkdown(editor.state.doc.children)).toBe(written);
  editor.destroy();
});

test.each([
  ["* *", "\\* \\*"],
  ["---", "---"],
])("%j takes nothing with it that stands behind the caret", (typed, written) => {
  const editor = new Editor({
    extensions: [...documentNodes, typedForms],
    enableInputRules: TYPING_RULES,
    content: "<ul><li>one</li><li>two</li></ul>",
  });
  // Right before "two": "one" fills 3 to 6, and two closings and two openings follow. With words
  // behind the caret the item is more than the sign, and must not be replaced by a scene break.
  editor.commands.setTextSelection(10);
  type(editor, typed);
  expect(blocksToMarkdown(editor.state.doc.children)).toBe(`- one\n- ${written}two`);
  editor.destroy();
});

test("a question that comes before the text of a new entry takes the keys", async () => {
  const enter = () => new KeyboardEvent("keydown", { key: "Enter", cancelable: true });
  // Nothing calls `typeHeldLetters` here, so the keys are still held when this returns.
  await whileHoldingLetters(async () => {});
  // `dispatchEvent` gives false once a listener has prevented the default, which works only on a
  // cancelable event. So false means that the key was held, and true that it got through.
  expect(window.dispatchEvent(enter())).toBe(false);
  void alertDialog("Save your changes?");
  expect(window.dispatchEvent(enter())).toBe(true);
});
