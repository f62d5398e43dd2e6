import type { Editor } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";

import { isForTyping } from "../../widgets/typing-target.ts";

/** Puts dictated words at the caret, as one step that can be undone. */
export function insertSpoken(editor: Editor, words: string): void {
  if (editor.isDestroyed) return;
  const { selection, tr } = editor.state;
  const { $from, $to } = selection;
  const textOf = (from: number, to: number, parent = $from.parent) =>
    parent.textBetween(from, to, "", ({ type }) => (type.name === "hardBreak" ? "\n" : "link"));
  const before = /\S$/.test(textOf(0, $from.parentOffset)) ? " " : "";
  const after = /^[\p{L}\p{N}]/u.test(textOf($to.parentOffset, $to.parent.content.size, $to.parent))
    ? " "
    : "";
  editor.view.dispatch(tr.insertText(before + words + after).scrollIntoView());
  // Undo and the next sentence are at hand, unless the person has gone on to write elsewhere.
  if (!isForTyping(document.activeElement)) editor.view.focus();
}

/** For a text that one opens to add to: a caret at the very start is where nobody has put it yet. */
export function appendSpoken(editor: Editor, words: string): void {
  if (editor.isDestroyed) return;
  const { doc, selection, tr } = editor.state;
  if (selection.empty && selection.from === Selection.atStart(doc).from)
    editor.view.dispatch(tr.setSelection(Selection.atEnd(doc)));
  insertSpoken(editor, words);
}
