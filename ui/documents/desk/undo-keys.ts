import type { Editor } from "@tiptap/core";
import { useEffect } from "react";

/** They take back what was done there, or belong to a question that has to be answered first. */
const OWN_KEYS = 'input, textarea, select, [contenteditable="true"], [role="dialog"], [role="alertdialog"]';

/** A button beside the text may have changed it, and keeps the focus. The keys that undo still mean the text. */
export function useUndoKeys(editor: Editor | null): void {
  useEffect(() => {
    if (!editor) return;
    const press = (event: KeyboardEvent): void => {
      const key = event.key.toLowerCase();
      const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && (key === "z" || key === "y");
      if (!isCommand || event.defaultPrevented || !editor.isEditable) return;
      if ((event.target as Element).closest(OWN_KEYS)) return;
      event.preventDefault();
      editor.view.focus();
      if (key === "y" || event.shiftKey) editor.commands.redo();
      else editor.commands.undo();
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [editor]);
}
