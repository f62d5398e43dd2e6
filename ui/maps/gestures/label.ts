/*
 * Answers a press with the label tool at once, with no drag to follow. A label under the pointer
 * is selected; elsewhere a new one is made, and if a path lies there it gets a hidden guide beside
 * that path to run along. Guide and label enter the drawing in a single replace, so no state holds
 * a label whose guide is absent.
 */
import { addItem, newTag } from "../drawing/drawing-edits.ts";
import { sheetFactor, type MapLayer, type PathItem, type Point } from "../drawing/drawing.ts";
import { distance, minus, nearestOnLine, samplePoints, stretchesOf } from "../drawing/geometry.ts";
import { newLabel, pathFromWorldPoints } from "../drawing/new-items.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import { guidePoints } from "../picture/paint-items.ts";
import type { Pointer } from "./gesture.ts";
import { itemAt, reachableItems } from "./reachable-items.ts";

/** An unseen twin of a line, `gap` above it, and how far along it the point lies. On the line itself a name would be struck through. */
function guideBeside(id: string, line: PathItem, point: Point, gap: number) {
  const points = guidePoints(line);
  const stretches = stretchesOf(samplePoints(points, line, 8), line.closed);
  const near = nearestOnLine(point, stretches);
  const [start, end] = stretches[near.place] ?? [point, point];
  const [dx, dy] = minus(end, start);
  // The 1 stands in for a stretch of no length, which would otherwise divide by zero.
  const reach = gap / (Math.hypot(dx, dy) || 1);
  // The whole line is shifted at right angles to the stretch nearest the press. For a stretch 10
  // to the right and a gap of 7, reach is 0.7 and each y becomes 7 less, which is higher on the
  // sheet.
  const beside = points.map(([x, y]): Point => [x + dy * reach, y - dx * reach]);
  const lengthOf = (part: typeof stretches) => part.reduce((sum, stretch) => sum + distance(...stretch), 0);
  const before = lengthOf(stretches.slice(0, near.place)) + distance(start, near.point);
  const { style, smooth, closed } = line;
  return {
    guide: { ...pathFromWorldPoints(id, beside, { style, smooth, closed }), opacity: 0 },
    pathOffset: Math.round((100 * before) / (lengthOf(stretches) || 1)),
  };
}

/** A press on a label opens it; one on a line begins a label that runs beside it. */
export function pressLabel(editor: MapEditor, layer: MapLayer, { sheet }: Pointer): void {
  const state = editor.get();
  const { drawing, lettering } = state;
  const labels = reachableItems(state).filter(({ kind }) => kind === "label");
  const written = itemAt(state, sheet, labels);
  if (written) return editor.setSelection([written.id]);
  // Lines on locked layers count too, as the line is only read and its guide goes to the label's
  // layer.
  const lines = reachableItems(state, { evenLocked: true }).filter(({ kind }) => kind === "path");
  const line = itemAt(state, sheet, lines);
  const label = newLabel(newTag(drawing, "label"), sheet, lettering, sheetFactor(drawing));
  if (line?.kind === "path") {
    const { guide, pathOffset } = guideBeside(
      newTag(drawing, "path"),
      line,
      sheet,
      label.size * 0.7 + line.style.width / 2,
    );
    editor.replace({
      drawing: addItem(addItem(drawing, layer.id, guide), layer.id, {
        ...label,
        pathId: guide.id,
        pathOffset,
      }),
    });
  } else editor.replace({ drawing: addItem(drawing, layer.id, label) });
  editor.setSelection([label.id]);
}
