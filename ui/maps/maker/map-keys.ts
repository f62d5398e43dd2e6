/** The map maker's own keys. */
import type { Point } from "../drawing/drawing.ts";
import { chooseTool, finishPenDraft } from "../gestures/pen.ts";
import { press } from "../gestures/press.ts";
import type { MapEditor } from "./map-editor.ts";
import { deleteSelection, duplicateSelection, nudgeSelection } from "./selection-edits.ts";
import { TOOL_GROUPS, type ToolId } from "./tools.ts";
import { sheetPointAt } from "./viewport.ts";

const ARROWS = new Map<string, Point>([
  ["ArrowLeft", [-1, 0]],
  ["ArrowRight", [1, 0]],
  ["ArrowUp", [0, -1]],
  ["ArrowDown", [0, 1]],
]);

/** What these make with one click, Enter makes in the middle of the canvas. The arrows then move it. */
const PLACED: readonly ToolId[] = ["stamp", "label", "pin", "rect", "ellipse"];

type Key = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

/** What a key does at this moment; null for one that is not ours. */
export function actionOfKey(
  editor: MapEditor,
  { key, ctrlKey, metaKey, shiftKey, altKey }: Key,
  middle: Point = [0, 0],
): (() => void) | null {
  const { penDraft, selection, selectedPin, tool: inHand, viewport } = editor.get();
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
  if (key === "Enter" && penDraft) return () => finishPenDraft(editor, { close: false });
  if (key === "Enter" && PLACED.includes(inHand)) {
    const there = { screen: middle, sheet: sheetPointAt(viewport, middle), shift: false, alt: false };
    return () => press(editor, there).release();
  }
  if (key === "Delete" || key === "Backspace")
    return () => (penDraft ? editor.undo() : deleteSelection(editor));
  const arrow = ARROWS.get(key);
  // On a sheet seen from afar, one of its pixels is no step that anybody sees.
  const step = (shiftKey ? 10 : 1) * Math.max(1, Math.round(1 / viewport.zoom));
  if (arrow && (selection.length > 0 || selectedPin !== null))
    return () => nudgeSelection(editor, [arrow[0] * step, arrow[1] * step]);
  const tool = TOOL_GROUPS.flat().find((one) => one.key === letter);
  return tool ? () => chooseTool(editor, tool.id) : null;
}
