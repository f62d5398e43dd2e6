/** The places at which the one selected item can be gripped. They are drawn and pressed by the same list. */
import { guideOf, isBareGuide, knownItems } from "../drawing/drawing-edits.ts";
import { isLine, type KnownItem, type LineItem, type Point } from "../drawing/drawing.ts";
import { distance, toSheet } from "../drawing/geometry.ts";
import { frameBox } from "../drawing/hit-test.ts";
import type { MapMakerState } from "../maker/map-editor.ts";

export type Handle = { at: Point } & (
  | { kind: "node"; line: LineItem; place: number }
  | { kind: "scale"; item: KnownItem; side: string }
  | { kind: "rotate"; item: KnownItem; stem: Point }
);

const nodesOf = (line: LineItem): Handle[] =>
  line.points.map((point, place) => ({ kind: "node", line, place, at: toSheet(line, point) }));

export function handlesOf(
  { drawing, selection, tool }: Pick<MapMakerState, "drawing" | "selection" | "tool">,
  zoom: number,
): Handle[] {
  const [item] = selection.length === 1 ? knownItems(drawing, selection) : [];
  if (!item) return [];
  // With the region pen the next region may begin on the border of this one, and would only bend it.
  if (tool === "line") return isLine(item) ? nodesOf(item) : [];
  if (tool !== "select") return [];
  const guide = guideOf(drawing, item);
  if (guide) return isBareGuide(guide) ? nodesOf(guide) : [];

  const { left, top, right, bottom } = frameBox(item);
  const on = (side: string) =>
    toSheet(item, [
      side.includes("w") ? left : side.includes("e") ? right : (left + right) / 2,
      side.includes("n") ? top : side.includes("s") ? bottom : (top + bottom) / 2,
    ]);
  // Handles that crowd a small item would leave nothing of it to drag; a straight line has no height to scale.
  const shortest = Math.min(distance(on("w"), on("e")), distance(on("n"), on("s"))) * zoom;
  const sides = shortest < 14 ? [] : ["nw", "ne", "se", "sw", ...(shortest < 36 ? [] : ["n", "e", "s", "w"])];
  return [
    ...(isLine(item) ? nodesOf(item) : []),
    ...sides.map((side): Handle => ({ kind: "scale", item, side, at: on(side) })),
    {
      kind: "rotate",
      item,
      stem: on("n"),
      at: toSheet(item, [(left + right) / 2, top - 18 / zoom / Math.abs(item.scaleY)]),
    },
  ];
}
