/** A whole drawing as picture elements: for its file, the screen and an exported picture alike. */
import {
  isLine,
  paperColourOf,
  type LineItem,
  type MapDrawing,
  type MapLayer,
  type Size,
} from "../drawing/drawing.ts";
import { paintBase, paperDefs } from "./paint-ground.ts";
import { guidePath, hatchPattern, paintItem, pictureId, type ItemContext } from "./paint-items.ts";
import { stampBody, STAMPS, type Stamp } from "./stamp-set.ts";
import { element, type SvgElement } from "./svg-element.ts";

export interface PaintContext extends ItemContext {
  imageHref?: string | undefined;
  /**
   * Gets a layer's id and the file of its paint. Undefined leaves that layer without a painted
   * ground.
   */
  paintHref?: ((layerTag: string, file: string) => string | undefined) | undefined;
  /** Out of time on the chosen day. */
  hiddenItems?: ReadonlySet<string> | undefined;
  /**
   * Counts for the items in hiddenItems alone. Absent works as "hide": paintLayer keeps such an
   * item just for "fade", at an opacity of 0.2.
   */
  hiddenStyle?: "hide" | "fade";
}

/** What the items of a drawing refer to. */
export function referencesOf({ layers }: Pick<MapDrawing, "layers">) {
  const stampIds = new Set<string>();
  // A label that follows no line adds undefined here, which equals no line's id.
  const named = new Set<string | undefined>();
  const lines: LineItem[] = [];
  for (const item of layers.flatMap(({ items }) => items)) {
    if (item.kind === "stamp") stampIds.add(item.stamp);
    else if (item.kind === "label") named.add(item.pathId);
    else if (isLine(item)) lines.push(item);
  }
  // Filtering STAMPS, not the items, defines a stamp once however often it is placed, and drops
  // ids that STAMPS lacks. guideIds and the guides in lineDefs rest on the same test of named, so
  // a label is never sent to a guide that was not defined.
  return {
    stamps: STAMPS.filter(({ id }) => stampIds.has(id)),
    guideIds: new Set(lines.map(({ id }) => id).filter((id) => named.has(id))),
    lineDefs: lines.flatMap((line) => [
      ...(line.kind === "region" && line.hatch !== "none" ? [hatchPattern(line)] : []),
      ...(named.has(line.id) ? [guidePath(line)] : []),
    ]),
  };
}

/**
 * The paper colour is written into the body, so a symbol fits one drawing's paper. Its id has to
 * be built as paintStamp builds its href.
 */
export function stampSymbol(stamp: Stamp, paper: string): SvgElement {
  return element(
    "symbol",
    { id: pictureId("stamp", stamp.id), viewBox: "0 0 100 100" },
    stampBody(stamp, paper),
  );
}

export function paintLayer(layer: MapLayer, { width, height }: Size, context: PaintContext): SvgElement {
  const href = layer.paint && context.paintHref?.(layer.id, layer.paint.file);
  // A false entry is dropped by element, so unknown and hidden items leave no trace in the group.
  const items = layer.items.map((item) => {
    if (item.kind === "unknown") return false;
    if (!context.hiddenItems?.has(item.id)) return paintItem(item, context);
    return (
      context.hiddenStyle === "fade" &&
      element("g", { "data-out-of-time": item.id, opacity: 0.2 }, [paintItem(item, context)])
    );
  });
  // Defaults become false and are left out, while an opacity of 0 is kept. An invisible layer is
  // still written, with display="none".
  const attributes = {
    "data-tavro-layer": layer.id,
    "data-name": layer.name,
    "data-locked": layer.locked && "true",
    display: !layer.visible && "none",
    opacity: layer.opacity !== 1 && layer.opacity,
  };
  const ground =
    href !== undefined &&
    element("image", {
      "data-tavro-paint": layer.id,
      href,
      x: 0,
      y: 0,
      width,
      height,
      preserveAspectRatio: "none",
    });
  // The painted ground comes first, so the items lie on top of it.
  return element("g", attributes, [ground, ...items]);
}

export function paintMapDrawing(drawing: MapDrawing, context: PaintContext = {}): SvgElement[] {
  const paperColour = paperColourOf(drawing);
  const { stamps, guideIds, lineDefs } = referencesOf(drawing);
  const defs = [
    ...(drawing.base.kind === "paper" ? paperDefs(paperColour) : []),
    ...stamps.map((stamp) => stampSymbol(stamp, paperColour)),
    ...lineDefs,
  ];
  // Later elements cover earlier ones: the base lies lowest, then the layers in their stored
  // order. paperColour and guideIds come after the spread, so the drawing's own values win over
  // those in the context.
  return [
    ...(defs.length > 0 ? [element("defs", {}, defs)] : []),
    element("g", { "data-tavro-base-group": "true" }, paintBase(drawing, context.imageHref)),
    ...drawing.layers.map((layer) => paintLayer(layer, drawing, { ...context, paperColour, guideIds })),
  ];
}
