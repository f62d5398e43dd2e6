import { Editor, type EditorOptions } from "@tiptap/core";
import type { EditorView } from "@tiptap/pm/view";
import { useEffect, useInsertionEffect, useState } from "react";

import { coveredTopOf, scrollerOf } from "../../entries/home-grid-window.ts";

/**
 * An editor that lives as long as its component. The library has a hook for this too, which ends an editor that is not on
 * the page within a millisecond of being made. A novel takes longer.
 */
export function useTextEditor(options: Partial<EditorOptions>): Editor {
  // React may give a drawing up, and then no effect ends what it made. Without a view nothing holds on to an editor.
  // What tells of everything that was deleted takes the whole text apart at each key, and nobody listens.
  const [editor] = useState(
    () =>
      new Editor({
        ...options,
        editorProps: { ...options.editorProps, handleScrollToSelection: leaveToolbar },
        element: null,
        enableCoreExtensions: { delete: false },
      }),
  );
  // The element around it looks for the view in the first of the other effects.
  useInsertionEffect(() => {
    editor.mount(document.createElement("div"));
    const { view } = editor;
    // Whoever gives the focus back: marks that were drawn meanwhile, or words that changed, took the browser's caret to
    // another place, and the editor would follow it there.
    view.dom.addEventListener("focus", () => view.focus(), { capture: true });
    // For a moment after that, the library takes a step to the start of the text, as by Ctrl+Home, for the browser's too.
    Object.defineProperty(view["input" as keyof typeof view], "lastFocus", { get: () => 0, set: () => {} });
    // Where something is pasted above the caret, the browser names its new place, but would write at the old one.
    view.dom.addEventListener("paste", ({ defaultPrevented }) => {
      if (!defaultPrevented) return;
      getSelection()?.removeAllRanges();
      view.focus();
    });
    // The browser's own undo reaches the text from a button beside it, but its redo does not.
    const takeKeys = ({ inputType }: InputEvent) => inputType === "historyUndo" && view.focus();
    view.dom.addEventListener("beforeinput", takeKeys, { capture: true });
  }, [editor]);
  useEffect(
    () => () => {
      // What else was drawn for it lets go of it first.
      setTimeout(() => editor.destroy());
    },
    [editor],
  );
  return editor;
}

/** The library does not know of a toolbar over the text, and would leave the caret behind it. */
function leaveToolbar(view: EditorView): boolean {
  const scroller = scrollerOf(view.dom);
  const covered = scroller ? coveredTopOf(scroller) : 0;
  if (!scroller || covered === 0) return false;
  const above = view.coordsAtPos(view.state.selection.head).top - scroller.getBoundingClientRect().top;
  if (above >= covered) return false;
  scroller.scrollBy({ top: above - covered, behavior: "instant" });
  return true;
}
