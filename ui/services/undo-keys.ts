import { useEffect, useRef } from "react";

/** They take back what was done there, or belong to a question that has to be answered first. */
const OWN_KEYS =
  'input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable="true"], [role="dialog"], [role="alertdialog"]';

export interface UndoActions {
  undo: () => void;
  redo: () => void;
}

/** The keys that undo mean the screen's own work wherever the focus is, as on a button that just changed it. */
export function useUndoKeys(actions: UndoActions | null): void {
  const latest = useRef(actions);
  useEffect(() => void (latest.current = actions));
  const isOn = actions !== null;
  useEffect(() => {
    if (!isOn) return undefined;
    const press = (event: KeyboardEvent): void => {
      const key = event.key.toLowerCase();
      const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && (key === "z" || key === "y");
      if (!isCommand || event.defaultPrevented || (event.target as Element).closest(OWN_KEYS)) return;
      event.preventDefault();
      if (key === "y" || event.shiftKey) latest.current?.redo();
      else latest.current?.undo();
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [isOn]);
}
