import { Extension } from "@tiptap/core";

/** Where a text begins or ends with code or a table, the arrow keys lead on to a new line, and so does a blank one in a table. */
export const linesAroundCode = Extension.create({
  name: "linesAroundCode",
  addKeyboardShortcuts() {
    const { editor } = this;
    /** The code that the caret is in, as long as nothing is selected. */
    const codeAtCaret = () => {
      const { $from, empty } = editor.state.selection;
      return empty && $from.depth === 1 && $from.parent.type.spec.code ? $from : null;
    };
    const addLineAt = (place: number) =>
      editor
        .chain()
        .insertContentAt(place, { type: "paragraph" })
        .setTextSelection(place + 1)
        .scrollIntoView()
        .run();
    return {
      ArrowUp: () => (codeAtCaret()?.pos === 1 ? addLineAt(0) : false),
      ArrowDown: () => {
        const end = editor.state.doc.content.size;
        return codeAtCaret()?.pos === end - 1 ? addLineAt(end) : false;
      },
      Enter: () => {
        const caret = codeAtCaret();
        const isAtBlankEnd =
          caret?.parent.type.name === "markdownBlock" &&
          caret.parentOffset === caret.parent.content.size &&
          caret.parent.textContent.endsWith("\n");
        // No table or tag goes on after a blank line.
        return isAtBlankEnd
          ? editor
              .chain()
              .deleteRange({ from: caret.pos - 1, to: caret.pos })
              .exitCode()
              .run()
          : false;
      },
    };
  },
});
