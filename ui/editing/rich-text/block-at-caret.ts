import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

/**
 * Marks the block that holds the caret, so that a long text never puts off its layout. In a block that is not laid out
 * yet, the browser leaves the caret in front of the letter that was just typed.
 */
export const blockAtCaret = Extension.create({
  name: "blockAtCaret",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        decorations({ doc, selection: { $head } }) {
          if ($head.depth === 0) return null;
          return DecorationSet.create(doc, [
            Decoration.node($head.before(1), $head.after(1), { "data-caret": "" }),
          ]);
        },
      },
    }),
  ],
});
