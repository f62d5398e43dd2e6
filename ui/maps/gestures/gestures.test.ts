/*
 * Plays presses, drags and keys against a real map editor and checks the drawing, pins and strokes
 * that come out. Strokes are written as short strings, which a helper turns into pointers and
 * sends through the same press, move and release that a canvas would use. Most expected numbers
 * follow from the distances in those strings, so a change to a reach, a default size or a layer
 * order shows up here. The later tests cover dates and sheets that change size.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { resolveDateValue } from "../../store/rules/calendar.ts";
import { changeItems, changeLayer, knownItems, resizeSheet } from "../drawing/drawing-edits.ts";
import {
  isLine,
  newDrawing,
  type LabelItem,
  type MapDrawing,
  type Point,
  type Size,
} from "../drawing/drawing.ts";
import { toSheet } from "../drawing/geometry.ts";
import { outOfTime, timeExtent } from "../drawing/map-time.ts";
import { normaliseMapNumbers } from "../files/drawing-file.ts";
import { createMapEditor } from "../maker/map-editor.ts";
import { actionOfKey } from "../maker/map-keys.ts";
import { curveLabel, deleteSelection, duplicateSelection } from "../maker/selection-edits.ts";
import type { ToolId } from "../maker/tools.ts";
import { finishPenDraft } from "./pen.ts";
import { press } from "./press.ts";

/** `draw("line", "0,0 50,0>60,10")` clicks at the first place, then drags from the second to the third. */
function mapMaker(width = 2000) {
  const editor = createMapEditor(newDrawing({ width, height: 1000 }));
  // Spaces part the strokes and each ">" is one move within a stroke. The keys given hold for
  // every pointer of the call, so a plain and a Shift stroke need two calls.
  function draw(tool: ToolId, strokes: string, keys = {}): void {
    editor.setTool(tool);
    for (const stroke of strokes.split(" ")) {
      const [first, ...rest] = stroke.split(">").map((pair) => {
        const at = pair.split(",").map(Number) as unknown as Point;
        // Sheet and screen get the same place, so a distance counts the same on both.
        return { sheet: at, screen: at, shift: false, alt: false, ...keys };
      });
      const gesture = press(editor, first!);
      for (const pointer of rest) gesture.move(pointer);
      gesture.release();
    }
    // Clicks with a pen only gather a draft, which becomes an item here. With no draft this does
    // nothing, so it may follow any tool.
    finishPenDraft(editor, { close: false });
  }
  return { editor, draw, items: () => editor.get().drawing.layers.flatMap(({ items }) => items) };
}

// The strokes are chosen to change the editor many times in one gesture, or over several clicks of
// a pen, and still a single undo must bring back the state before.
test.each<[ToolId, string]>([
  ["line", "0,0 50,0>80,0>120,9"],
  ["region", "0,0 90,0 0,90 1,1"],
  ["stamp", "9,9>30,30>50,50"],
  ["rect", "9,9>30,30>50,50"],
  ["brush", "9,9>30,30>50,50"],
  ["pin", "9,9>30,30>50,50"],
  ["label", "9,9"],
])("what the %s tool makes is one step of the history", (tool, strokes) => {
  const { editor, draw } = mapMaker();
  // Pins and strokes are kept beside the drawing, so comparing the drawing alone would miss the
  // pin and the brush.
  const work = () => [editor.get().drawing, editor.get().pins, editor.get().strokes];
  const before = work();
  draw(tool, strokes);
  const after = work();
  expect(after).not.toEqual(before);
  editor.undo();
  expect(work()).toEqual(before);
  editor.redo();
  expect(work()).toEqual(after);
});

test("after a save each press of Undo takes something back, also a painted layer that was deleted", () => {
  const { editor, draw, items } = mapMaker();
  const { drawing } = editor.get();
  const [ground] = drawing.layers;
  draw("stamp", "9,9");
  draw("brush", "9,9>30,30 50,50>60,60");
  // The strokes let go of here leave no empty steps behind: the one undo that follows must reach
  // past both of them and take back the stamp.
  editor.letGoOfSavedStrokes(editor.get());
  editor.undo();
  expect(items()).toEqual([]);

  editor.commit({ drawing: { ...drawing, layers: [ground!, { ...ground!, id: "moor" }] } });
  editor.set({ activeLayer: "moor" });
  draw("brush", "9,9>30,30");
  // The first drawing has no layer "moor", so committing it deletes that layer together with the
  // paint on it.
  editor.commit({ drawing });
  editor.letGoOfSavedStrokes(editor.get());
  expect(editor.get().strokes).toEqual([]);
  editor.undo();
  // The stroke had already been let go of, yet undoing the deletion must bring it back, or the
  // layer would return without its paint.
  expect(editor.get().strokes).toMatchObject([{ layer: "moor" }]);
});

// The usual width is 120 times the sheet's factor, so 360 and 60 stand for factors of 3 and 0.5.
// The stamp at y 100 is drawn second but comes first in the list, behind the one at 200.
test.each([
  [6000, 360],
  [500, 60],
])("a stamp on a sheet %i wide is %i wide, and stands behind lower ones", (sheet, width) => {
  const { draw, items } = mapMaker(sheet);
  draw("stamp", "0,200 0,100");
  expect(items()).toMatchObject([{ y: 100, width }, { y: 200 }]);
});

// Scaling is about the centre: the corner starts 50 to the right of it and ends 100 away, hence 2.
// Shift works the opposite way for the two kinds: a stamp keeps its proportions without it, a
// rectangle with it.
test.each<[ToolId, string, boolean, object]>([
  ["stamp", "100,100>150,150", false, { scaleX: 2, scaleY: 2 }],
  ["stamp", "100,100>150,150", true, { scaleX: 2, scaleY: 1 }],
  ["rect", "50,50>150,150", false, { scaleX: 2, scaleY: 1 }],
  ["rect", "50,50>150,150", true, { scaleX: 2, scaleY: 2 }],
])("the corner of a %s (%s), Shift %s", (tool, made, shift, scale) => {
  const { draw, items } = mapMaker();
  draw(tool, made);
  draw("select", "150,150>200,150", { shift });
  expect(items()).toMatchObject([scale]);
});

test("items are turned, gathered and moved; a locked layer is left alone", () => {
  const { editor, draw, items } = mapMaker();
  draw("rect", "50,50>150,150");
  // The rectangle's top is at 50 and its turning handle 18 above, at 32. The pointer ends a little
  // below the height of the centre, and Shift must round the turn to 90.
  draw("select", "100,32>200,104", { shift: true });
  draw("stamp", "300,100 900,900");
  // The first stroke starts on bare sheet and gathers the rectangle and the stamp at 300; the
  // second drags both by 10, 30. The stamp at 900 lies outside and stays.
  draw("select", "0,0>400,200 100,100>110,130");
  const moved = items();
  expect(moved).toMatchObject([{ rotation: 90, x: 110, y: 130 }, { x: 310 }, { x: 900 }]);
  editor.commit({ drawing: changeLayer(editor.get().drawing, "layer-2", { locked: true }) });
  draw("stamp", "5,5");
  expect(editor.get().refusal).toContain("locked");
  draw("select", "900,900>950,950");
  expect(items()).toEqual(moved);
});

// Points are kept relative to the line's centre, here 50, 0, so its ends read -50 and 50. A press
// at 50,1 is near enough to the line to put a new point between them, which the drag takes to 0,
// 40.
test("the pen adds, moves and removes the points of a selected line", () => {
  const { draw, items } = mapMaker();
  draw("line", "0,0 100,0");
  draw("line", "50,1>50,40");
  expect(items()).toMatchObject([
    {
      points: [
        [-50, 0],
        [0, 40],
        [50, 0],
      ],
    },
  ]);
  // The first press takes away the point at 0,0. The second takes nothing, since an open line
  // keeps at least two points.
  draw("line", "0,0 100,0", { alt: true });
  expect(items()).toMatchObject([
    {
      points: [
        [0, 40],
        [50, 0],
      ],
    },
  ]);
});

test("a line drawn freehand ends with its stroke, closed where it comes back to its start", () => {
  const { draw, items } = mapMaker();
  // The second begins on the first.
  draw("line", "0,0>50,0>50,50>0,50>2,2 50,0>90,0>200,9");
  // The first stroke ends under 3 pixels from its start, within the freehand step of 12, and
  // closes; the second ends 150 away and stays open.
  expect(items()).toMatchObject([{ closed: true }, { closed: false }]);
});

// The first region is clicked and closed by a fifth press on its first point, which adds none. The
// other two are drawn freehand, each with four points and its end 2 from its start.
test("a region that begins on the border or at a corner of the last one leaves that one as it is", () => {
  const { draw, items } = mapMaker();
  draw("region", "0,0 99,0 99,99 0,99 0,0 99,50>150,50>150,90>99,52 150,90>200,90>200,150>152,90");
  expect(items().map((item) => isLine(item) && item.points.length)).toEqual([4, 4, 4]);
});

test.each([
  ["v", 1],
  ["Escape", 0],
])("a line that the pen is still at, then the key %s: %i lines", (key, count) => {
  // The draft is set by hand, as the draw helper would finish it before the key could be pressed.
  const { editor, items } = mapMaker();
  editor.setTool("line");
  editor.set({
    penDraft: {
      mode: "line",
      layer: "layer-1",
      points: [
        [0, 0],
        [50, 0],
      ],
    },
  });
  actionOfKey(editor, { key, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false })?.();
  expect(items()).toHaveLength(count);
});

test("each mark goes to the layer for its kind, until the person chooses one", () => {
  const { editor, draw } = mapMaker();
  const kinds = () => editor.get().drawing.layers.map(({ items }) => items.map(({ kind }) => kind).join(" "));
  draw("label", "500,500");
  draw("stamp", "200,200");
  draw("line", "0,0 50,0");
  // Layers are listed from the first to the last, so the order of drawing does not matter here.
  // Once a layer is chosen, it takes a stamp even though another one holds stamps.
  expect(kinds()).toEqual(["path", "stamp", "label"]);
  editor.set({ activeLayer: "layer-1" });
  draw("stamp", "900,200");
  expect(kinds()).toEqual(["path stamp", "stamp", "label"]);
});

test("without a mouse a pin is set in the middle of the canvas and moved to its place", () => {
  const { editor } = mapMaker();
  editor.set({ viewport: { x: 100, y: 0, zoom: 0.5 } });
  for (const key of ["n", "Enter", "ArrowRight"]) {
    const pressed = { key, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
    actionOfKey(editor, pressed, [600, 250])?.();
  }
  // The middle at 600, 250 lies on the sheet at (600 - 100) / 0.5 = 1000 and 250 / 0.5 = 500. The
  // arrow key then adds 2, and the position is kept as a share of the sheet.
  expect(editor.get().pins).toMatchObject([{ position: { x: 1002 / 2000, y: 500 / 1000 } }]);
});

test("a curved label takes its curve along when it is copied and deleted", () => {
  const { editor, draw, items } = mapMaker();
  draw("label", "500,500");
  curveLabel(editor, items()[0] as LabelItem);
  const original = items();
  duplicateSelection(editor);
  // The copy must point to a copied curve of its own; if it shared the first one, deleting the
  // copy could take the curve from the original.
  expect(items()[1]).toMatchObject({ pathId: items()[3]?.id });
  deleteSelection(editor);
  expect(items()).toEqual(original);
});

test("a thing exists through the whole of its last year; what is no date hides nothing", () => {
  const { editor, draw, items } = mapMaker();
  draw("stamp", "0,0");
  const drawing = changeItems(editor.get().drawing, [items()[0]!.id], { from: "once", to: "754" });
  const resolve = (date: unknown) => resolveDateValue(date, GREGORIAN_DEFINITION);
  const { low, high } = timeExtent(drawing, resolve)!;
  // The year 754 has 365 days, and the high end is the first day after it: on the day before
  // nothing is hidden, on that day the stamp is. As "once" is no date, the day before the low end
  // hides nothing either.
  expect([
    high - low,
    ...[low - 1, high - 1, high].map((day) => outOfTime(drawing, day, resolve).size),
  ]).toEqual([365, 0, 0, 1]);
});

test("what is drawn keeps its place on a sheet of another size, as pins do", () => {
  const { editor, draw, items } = mapMaker();
  draw("line", "0,0 200,100");
  draw("region", "0,0 300,0 300,150 1,1");
  draw("rect", "100,100>300,200");
  draw("stamp", "200,100");
  const tags = items().map(({ id }) => id);
  // Turned and mirrored items show whether the resizing reckons with each item's own frame, where
  // the sheet's width no longer runs along x.
  const drawing = changeItems(editor.get().drawing, tags, { rotation: 90, scaleX: -2 });
  // Points are compared on the sheet, as frames and scales may change while the places agree. A
  // shape is judged by a corner, a stamp by its centre.
  const places = (on: MapDrawing) =>
    knownItems(on, tags).map((item) => {
      const corner: Point = item.kind === "shape" ? [item.width / 2, item.height / 2] : [0, 0];
      const points = isLine(item) ? item.points : [corner];
      return points.map((point) => toSheet(item, point).map(Math.round));
    });
  const doubled = places(drawing).map((points) => points.map(([x = 0, y]) => [x * 2, y]));
  expect(places(resizeSheet(drawing, { width: 4000, height: 1000 }))).toEqual(doubled);
});

test("a name on a curve grows with its sheet, and a sheet that gets its old size back shows the old drawing", () => {
  const { editor, draw, items } = mapMaker();
  draw("label", "500,500");
  curveLabel(editor, items()[0] as LabelItem);
  draw("rect", "100,100>300,200");
  const tags = items().map(({ id }) => id);
  const drawing = normaliseMapNumbers(changeItems(editor.get().drawing, tags, { rotation: 30 }));
  const nameSizes = (on: MapDrawing) =>
    knownItems(on, tags).flatMap((item) => (item.kind === "label" ? item.size : []));
  /** As the person does it: first the width, then the height. */
  const resized = (on: MapDrawing, { width, height }: Size) =>
    resizeSheet(resizeSheet(on, { width, height: on.height }), { width, height });

  const doubled = resized(drawing, { width: 4000, height: 2000 });
  expect(nameSizes(doubled)).toEqual(nameSizes(drawing).map((size) => expect.closeTo(2 * size) as number));
  // Numbers are normalised on both sides, since doubling and halving in two steps may leave tiny
  // differences.
  expect(normaliseMapNumbers(resized(doubled, drawing))).toEqual(drawing);
});
