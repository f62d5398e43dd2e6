import { Extension, type Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { sliceFromMarkdown } from "./clipboard.ts";
import { inlineToMarkdown } from "./markdown-out.ts";

/** `|---|---|`, with which the line above becomes the head of a table. */
const TABLE_RULE = /^\|[\s:|-]+$/;
const CLOSING_FENCE = /(?:^|\n)(?:`{3,}|~{3,})$/;

/** Keys that do more here than the editor's library lets them. */
export const writingKeys = Extension.create({
  name: "writingKeys",
  // Before the library's own Enter.
  priority: 200,
  addKeyboardShortcuts() {
    const { editor } = this;
    // A heading is one line of the stored text.
    const endHeading = () => {
      if (!editor.isActive("heading")) return false;
      removeSelectedBlocks(editor);
      return editor.commands.enter();
    };
    return {
      "Shift-Enter": endHeading,
      "Mod-Enter": endHeading,
      Enter: () => {
        removeSelectedBlocks(editor);
        return beginTable(editor) || endCode(editor) || isBelowNewRule(editor);
      },
      // With Caps Lock on, the library would take a redo that has nothing left to do for an undo.
      "Shift-Mod-z": () => {
        editor.commands.redo();
        return true;
      },
    };
  },
});

/** The library's Enter removes them itself, and throws where only a rule is left of the blocks around them. */
function removeSelectedBlocks(editor: Editor): void {
  const { selection } = editor.state;
  if (selection instanceof TextSelection && !selection.$from.sameParent(selection.$to)) {
    editor.commands.deleteSelection();
  }
}

/** Two lines that begin a table in markdown become one, and its rows can follow. */
function beginTable({ state, view }: Editor): boolean {
  const { $from, empty } = state.selection;
  if (!empty || $from.depth !== 1 || $from.parent.type.name !== "paragraph") return false;
  const rule = inlineToMarkdown($from.parent);
  const head = state.doc.resolve($from.before()).nodeBefore;
  if (!TABLE_RULE.test(rule) || head?.type.name !== "paragraph") return false;
  const { content } = sliceFromMarkdown(state.schema, `${inlineToMarkdown(head)}\n${rule}`);
  const table = content.firstChild;
  if (content.childCount !== 1 || table?.type.name !== "markdownBlock") return false;

  const start = $from.before() - head.nodeSize;
  const tr = state.tr.replaceWith(start, $from.after(), table);
  const end = start + table.nodeSize - 1;
  tr.insertText("\n", end).setSelection(TextSelection.create(tr.doc, end + 1));
  view.dispatch(tr.scrollIntoView());
  return true;
}

/** A rule stands as soon as its signs are typed. The Enter after them leaves no empty line. */
function isBelowNewRule({ state: { doc, selection } }: Editor): boolean {
  const { $from, empty } = selection;
  if (!empty || $from.depth !== 1 || $from.parent.type.name !== "paragraph") return false;
  if ($from.parent.content.size > 0) return false;
  return doc.resolve($from.before()).nodeBefore?.type.name === "horizontalRule";
}

/** Whoever begins code with a fence ends it with one. */
function endCode(editor: Editor): boolean {
  const { $from, empty } = editor.state.selection;
  const { parent: code, pos } = $from;
  if (!empty || code.type.name !== "codeBlock" || $from.parentOffset !== code.content.size) return false;
  const [fence] = CLOSING_FENCE.exec(code.textContent) ?? [];
  return (
    fence !== undefined &&
    editor
      .chain()
      .deleteRange({ from: pos - fence.length, to: pos })
      .exitCode()
      .run()
  );
}
