import { Editor, type EditorOptions } from "@tiptap/core";
import { useEffect, useState } from "react";

/**
 * An editor that lives as long as its component. The library has a hook for this too, which ends an editor that is not on
 * the page within a millisecond of being made. A novel takes longer.
 */
export function useTextEditor(options: Partial<EditorOptions>): Editor {
  const [editor] = useState(() => new Editor(options));
  useEffect(
    () => () => {
      // What else was drawn for it lets go of it first.
      setTimeout(() => editor.destroy());
    },
    [editor],
  );
  return editor;
}
