import { Editor, type EditorOptions } from "@tiptap/core";
import { useEffect, useInsertionEffect, useState } from "react";

/**
 * An editor that lives as long as its component. The library has a hook for this too, which ends an editor that is not on
 * the page within a millisecond of being made. A novel takes longer.
 */
export function useTextEditor(options: Partial<EditorOptions>): Editor {
  // React may give a drawing up, and then no effect ends what it made. Without a view nothing holds on to an editor.
  // What tells of everything that was deleted takes the whole text apart at each key, and nobody listens.
  const [editor] = useState(
    () => new Editor({ ...options, element: null, enableCoreExtensions: { delete: false } }),
  );
  // The element around it looks for the view in the first of the other effects.
  useInsertionEffect(() => editor.mount(document.createElement("div")), [editor]);
  useEffect(
    () => () => {
      // What else was drawn for it lets go of it first.
      setTimeout(() => editor.destroy());
    },
    [editor],
  );
  return editor;
}
