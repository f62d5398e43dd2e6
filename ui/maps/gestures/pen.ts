/** The two pens: points gather in a draft until it is finished or dropped. */
import { addItem, newTag } from "../drawing/drawing-edits.ts";
import {
  sheetFactor,
  type LineItem,
  type MapDrawing,
  type MapLayer,
  type Point,
} from "../drawing/drawing.ts";
import { distance } from "../drawing/geometry.ts";
import { pathFromWorldPoints, regionFromWorldPoints, scaledStyle } from "../drawing/new-items.ts";
import type { MapEditor, PenDraft } from "../maker/map-editor.ts";
import type { ToolId } from "../maker/tools.ts";
import { REACH, type Gesture, type Pointer } from "./gesture.ts";

/** Screen pixels between the points of a line that is drawn freehand. */
const FREEHAND_STEP = 12;

/**
 * What a press does depends on whether it meets a point of the draft: Alt removes that point, the
 * first of three or more closes the draft, and any other is dragged. A press elsewhere adds a
 * point and may go on as a freehand stroke.
 */
export function pressPen(
  editor: MapEditor,
  layer: MapLayer,
  mode: PenDraft["mode"],
  press: Pointer,
): Gesture | null {
  const { penDraft, viewport } = editor.get();
  // A draft under way keeps the mode and the layer that it began with.
  const draft = penDraft ?? { mode, layer: layer.id, points: [] };
  // Read anew each time, since the draft may be finished or dropped while the pointer is down, and
  // a later move must not bring it back.
  const pointsNow = () => editor.get().penDraft?.points;
  const setPoints = (points: readonly Point[]) =>
    editor.set({ penDraft: points.length > 0 ? { ...draft, points } : null });
  // The reach is in screen pixels: at zoom 0.5 its 6 become 12 on the sheet.
  const place = draft.points.findIndex((point) => distance(point, press.sheet) <= REACH / viewport.zoom);
  if (place >= 0 && press.alt) setPoints(draft.points.toSpliced(place, 1));
  else if (place === 0 && draft.points.length >= 3) finishPenDraft(editor, { close: true });
  else if (place >= 0)
    return { move: ({ sheet }) => pointsNow() && setPoints(draft.points.with(place, sheet)) };
  else {
    editor.setSelection([]);
    setPoints([...draft.points, press.sheet]);
    return {
      move({ sheet }) {
        const points = pointsNow();
        if (points && distance(points.at(-1)!, sheet) * viewport.zoom >= FREEHAND_STEP)
          setPoints([...points, sheet]);
      },
      release() {
        const points = pointsNow() ?? [];
        // Only a stroke that began the draft and gathered three points ends here; after a click
        // the draft waits for more.
        if (draft.points.length > 0 || points.length < 3) return;
        finishPenDraft(editor, {
          close: distance(points[0]!, points.at(-1)!) * viewport.zoom <= FREEHAND_STEP,
        });
        // The next line may begin on this one, and would only bend it.
        if (mode === "line") editor.setSelection([]);
      },
    };
  }
  return null;
}

/**
 * Takes the lowest free number: beside "Region 1" and "Region 3" the next is "Region 2".
 */
function freeRegionName({ layers }: MapDrawing): string {
  const taken = new Set(
    layers.flatMap(({ items }) => items).map((item) => item.kind === "region" && item.label),
  );
  let number = 1;
  while (taken.has(`Region ${number}`)) number += 1;
  return `Region ${number}`;
}

export function finishPenDraft(editor: MapEditor, { close }: { close: boolean }): void {
  const { penDraft, drawing, activePreset: kind } = editor.get();
  // Cleared before the points are counted, so a draft too short to become an item vanishes.
  editor.set({ penDraft: null });
  if (!penDraft) return;
  const { mode, points, layer } = penDraft;
  // A region is closed by nature and needs three points, like a closed line; an open line needs
  // two.
  if (points.length < (close || mode === "region" ? 3 : 2)) return;
  const item: LineItem =
    mode === "region"
      ? regionFromWorldPoints(newTag(drawing, "region"), points, freeRegionName(drawing))
      : pathFromWorldPoints(newTag(drawing, "path"), points, {
          style: scaledStyle(kind.style, sheetFactor(drawing)),
          smooth: kind.smooth,
          closed: close || kind.closed,
          preset: kind.id,
        });
  editor.commit({ drawing: addItem(drawing, layer, item) });
  editor.setSelection([item.id]);
}

/** Only Esc lets go of the line that a pen is at; another tool finishes it. */
export function chooseTool(editor: MapEditor, tool: ToolId): void {
  // Must come before the tool changes, while the draft is still there to be committed.
  finishPenDraft(editor, { close: false });
  editor.setTool(tool);
}
