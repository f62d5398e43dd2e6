/** The map maker's own keys. */
import type { Point } from "../drawing/drawing.ts";
import { chooseTool, finishPenDraft } from "../gestures/pen.ts";
import type { MapEditor } from "./map-editor.ts";
import { deleteSelection, duplicateSelection, nudgeSelection } from "./selection-edits.ts";
import { TOOL_GROUPS } from "./tools.ts";

const ARROWS = new Map<string, Point>([
  ["ArrowLeft", [-1, 0]],
  ["ArrowRight", [1, 0]],
  ["ArrowUp", [0, -1]],
  ["ArrowDown", [0, 1]],
]);

type Key = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

/** What a key does at this moment; null for one that is not ours. */
export function actionOfKey(
  editor: MapEditor,
  { key, ctrlKey, metaKey, shiftKey, altKey }: Key,
): (() => void) | null {
  const { penDraft, selection, selectedPin } = editor.get();
  const letter = key.toUpperCase();
  if (altKey) return null;
  if (ctrlKey || metaKey) {
    if (letter === "Y" || (letter === "Z" && shiftKey)) return () => editor.redo();
    if (letter === "Z") return () => editor.undo();
    return letter === "D" ? () => duplicateSelection(editor) : null;
  }
  if (key === "Escape")
    return () =>
      editor.set(penDraft ? { penDraft: null } : { selection: [], selectedPin: null, measured: [] });
  if (key === "Enter") return penDraft && (() => finishPenDraft(editor, { close: false }));
  if (key === "Delete" || key === "Backspace")
    return () => (penDraft ? editor.undo() : deleteSelection(editor));
  const arrow = ARROWS.get(key);
  const step = shiftKey ? 10 : 1;
  if (arrow && (selection.length > 0 || selectedPin !== null))
    return () => nudgeSelection(editor, [arrow[0] * step, arrow[1] * step]);
  const tool = TOOL_GROUPS.flat().find((one) => one.key === letter);
  return tool ? () => chooseTool(editor, tool.id) : null;
}
