/** What each kind of item looks like. */
import {
  colourOr,
  FILL,
  formatMapNumber,
  INK,
  isClosed,
  PAPER,
  PICTURE_STAMP,
  type Dash,
  type KnownItem,
  type LabelItem,
  type LineItem,
  type PathItem,
  type Point,
  type RegionItem,
  type ShapeItem,
  type Size,
  type StampItem,
} from "../drawing/drawing.ts";
import { toSheet } from "../drawing/geometry.ts";
import { pathData, taperOutline } from "./path-data.ts";
import { stampById } from "./stamp-set.ts";
import { element, type Attributes, type SvgElement } from "./svg-element.ts";

/**
 * Both painting of single items and paintMapDrawing pass this on. Without guideIds, a label stands
 * at its own place even if it names a line.
 */
export interface ItemContext {
  stampImageHref?: ((file: string) => string | undefined) | undefined;
  paperColour?: string;
  /** The tags of the lines that a label can run along. */
  guideIds?: { has(tag: string): boolean };
}

export const FONT_STACKS = {
  display: "'Alegreya Variable', Alegreya, Georgia, serif",
  sans: "'Inter Variable', Inter, Arial, sans-serif",
};
export const LINE_HEIGHT = 1.2;
/**
 * Stands in for the paper where the context gives no colour.
 */
const PLAIN_PAPER = "#e6d8b8";

/** A tag may be any text; an id must be safe inside `url(#…)`. */
export const pictureId = (kind: "stamp" | "hatch" | "guide", tag: string): string =>
  `tavro-${kind}-${tag.replace(/[^a-zA-Z0-9-]/g, (sign) => `_${sign.charCodeAt(0).toString(16)}_`)}`;

/**
 * SVG applies the last step first: the item is scaled, then turned, then moved. Another order
 * would shift or skew it. Steps that change nothing are left out, and with none left the result is
 * false, so no transform is written.
 */
function transformOf({ x, y, rotation, scaleX, scaleY }: KnownItem): string | false {
  const step = (name: string, ...numbers: number[]) => `${name}(${numbers.map(formatMapNumber).join(" ")})`;
  const steps = [
    (x !== 0 || y !== 0) && step("translate", x, y),
    rotation !== 0 && step("rotate", rotation),
    (scaleX !== 1 || scaleY !== 1) && step("scale", scaleX, scaleY),
  ];
  return steps.filter(Boolean).join(" ") || false;
}

const marks = (item: KnownItem): Attributes => ({ "data-tavro-item": item.id, "data-kind": item.kind });
/**
 * An opacity of 1 is left out as the default, but 0 is written, because 0 is not false to element.
 */
const frame = (item: KnownItem): Attributes => ({
  transform: transformOf(item),
  opacity: item.opacity !== 1 && item.opacity,
});
/**
 * The box lies around the origin, so that rotation and scale work about the item's middle and x
 * and y place that middle.
 */
const centredBox = ({ width, height }: Size): Attributes => ({
  x: -width / 2,
  y: -height / 2,
  width,
  height,
});

/**
 * Lengths grow with the stroke: at a width of 2, "dashed" gives 8 on and 6 off, "dotted" 0 on and
 * 5 off. Solid gives false and so no attribute.
 */
function dashes(dash: Dash, width: number): string | false {
  return (
    dash !== "solid" &&
    (dash === "dashed" ? [4, 3] : [0, 2.5]).map((part) => formatMapNumber(part * width)).join(" ")
  );
}

export function paintShape(shape: ShapeItem): SvgElement {
  // The non-scaling stroke keeps its width when the shape's scale stretches the outline.
  const look = {
    ...marks(shape),
    fill: colourOr(shape.fill, FILL),
    "fill-opacity": shape.fillOpacity,
    stroke: colourOr(shape.stroke, INK),
    "stroke-width": shape.strokeWidth,
    "vector-effect": "non-scaling-stroke",
    ...frame(shape),
  };
  // A radius of 0 or less becomes false, which leaves rx and ry out of the rect.
  const radius = shape.cornerRadius > 0 && shape.cornerRadius;
  return shape.shape === "ellipse"
    ? element("ellipse", { ...look, cx: 0, cy: 0, rx: shape.width / 2, ry: shape.height / 2 })
    : element("rect", { ...look, ...centredBox(shape), rx: radius, ry: radius });
}

/**
 * Tries a picture first, then a built-in stamp, and ends with an empty dashed box, so an item
 * whose stamp can't be found still shows its place and size.
 */
export function paintStamp(stamp: StampItem, context: ItemContext): SvgElement {
  const placed = { ...marks(stamp), ...frame(stamp) };
  const box = centredBox(stamp);
  // False for a stamp without the picture prefix. The callback gets the rest of the id after that
  // prefix, and an empty or absent answer falls through to the choices below.
  const href =
    stamp.stamp.startsWith(PICTURE_STAMP) &&
    context.stampImageHref?.(stamp.stamp.slice(PICTURE_STAMP.length));
  if (href) return element("image", { ...placed, ...box, href, preserveAspectRatio: "xMidYMid meet" });
  // The use element points at the symbol that stampSymbol defines under the same pictureId. The
  // tint travels as color, for parts of the symbol that draw in the current colour.
  return stampById(stamp.stamp)
    ? element("use", {
        ...placed,
        href: `#${pictureId("stamp", stamp.stamp)}`,
        ...box,
        color: colourOr(stamp.tint, INK),
      })
    : element("rect", { ...placed, ...box, fill: "none", stroke: INK, "stroke-dasharray": "6 4" });
}

/**
 * Stacks strokes along one path: the outline lowest, then the ink, then a paper stripe for a
 * double line. Transform and opacity sit on the group, so the stack fades as a whole and the lower
 * strokes don't show through.
 */
export function paintPath(path: PathItem, { paperColour = PLAIN_PAPER }: ItemContext): SvgElement {
  const { style, points, smooth, closed } = path;
  const ink = colourOr(style.stroke, INK);
  // Keeps a width of 0 or less visible as a thin line.
  const width = Math.max(0.5, style.width);
  const d = pathData(points, { smooth, closed });
  const stroked = (stroke: string, strokeWidth: number, dash: Dash = "solid") =>
    element("path", {
      d,
      fill: "none",
      stroke,
      "stroke-width": strokeWidth,
      "stroke-linecap": "round",
      "stroke-linejoin": "round",
      "stroke-dasharray": dashes(dash, strokeWidth),
    });
  // A taper needs an open line of two points or more and is drawn as a filled shape, so dash and
  // double have no effect on it. Otherwise a double line of width 10 gets a paper stripe of 4.5,
  // which leaves 2.75 of ink on either side.
  const line =
    style.taper && !closed && points.length >= 2
      ? [
          element("path", {
            d: pathData(taperOutline(points, { smooth }, width), { closed: true }),
            fill: ink,
            stroke: "none",
          }),
        ]
      : [stroked(ink, width, style.dash), style.double && stroked(paperColour, Math.max(0.5, 0.45 * width))];
  // The outline's width is shared by both sides: a line of 4 with an outline of 2 is backed by a
  // stroke of 6, showing 1 at each edge. The backing stays solid under a dashed line.
  return element("g", { ...marks(path), ...frame(path) }, [
    style.outline && stroked(colourOr(style.outline.stroke, PAPER), width + Math.max(0, style.outline.width)),
    ...line,
  ]);
}

export function paintRegion(region: RegionItem): SvgElement {
  const d = pathData(region.points, { smooth: region.smooth, closed: true });
  // The set drops repeats and the filter drops empty links: "a" with ["a", "b"] gives "a, b".
  const links = [...new Set([region.linked_entry, ...(region.linked_entries ?? [])])].filter(Boolean);
  const facts: Attributes = {
    "data-links": links.join(", ") || false,
    "data-shapes": region.shapes?.map(({ at }) => at).join("; ") || false,
  };
  // The hatch is a second path over the fill, because one path can hold one fill only. Its pattern
  // has to be among the definitions, where referencesOf puts it under the same condition.
  return element("g", { ...marks(region), ...frame(region), ...facts }, [
    region.label !== "" && element("title", {}, [region.label]),
    element("path", {
      d,
      fill: colourOr(region.fill, FILL),
      "fill-opacity": region.fillOpacity,
      stroke: region.strokeWidth > 0 ? colourOr(region.stroke, INK) : "none",
      "stroke-width": Math.max(0, region.strokeWidth),
      "stroke-linejoin": "round",
      "stroke-dasharray": dashes(region.dash, Math.max(1, region.strokeWidth)),
      // A dot is a dash of no length: without round ends there would be nothing to see.
      "stroke-linecap": region.dash === "dotted" && "round",
    }),
    region.hatch !== "none" &&
      element("path", { d, fill: `url(#${pictureId("hatch", region.id)})`, stroke: "none" }),
  ]);
}

/**
 * In user space the tile follows the region's own transform, so the hatching turns and scales with
 * it. "cross" adds a second line at right angles to the first.
 */
export function hatchPattern({ id, hatch, stroke }: RegionItem): SvgElement {
  const line = (d: string) => element("path", { d, stroke: colourOr(stroke, INK), "stroke-width": 1.2 });
  return element(
    "pattern",
    {
      id: pictureId("hatch", id),
      patternUnits: "userSpaceOnUse",
      width: 12,
      height: 12,
      patternTransform: "rotate(45)",
    },
    [line("M0 0L0 12"), hatch === "cross" && line("M0 0L12 0")],
  );
}

/** On the sheet, and from left to right whichever way the line was drawn, so that no name stands on its head. */
export function guidePoints(line: LineItem): Point[] {
  // A guide stands in the definitions, outside the line's group and its transform, so its points
  // are turned into sheet coordinates here.
  const points = line.points.map((point) => toSheet(line, point));
  // Only the ends are compared: a line from x 300 to x 100 is reversed. Equal ends keep the drawn
  // order, and so does a closed line.
  const isBackwards = !isClosed(line) && (points[0]?.[0] ?? 0) > (points.at(-1)?.[0] ?? 0);
  return isBackwards ? points.toReversed() : points;
}

export function guidePath(line: LineItem): SvgElement {
  return element("path", {
    id: pictureId("guide", line.id),
    d: pathData(guidePoints(line), { smooth: line.smooth, closed: isClosed(line) }),
  });
}

/**
 * Runs the text along a guide if that was defined, else sets it at the label's own place. Along a
 * guide, the label's position, rotation and scale are not used, since the guide is already in
 * sheet coordinates.
 */
export function paintLabel(
  label: LabelItem,
  { paperColour = PLAIN_PAPER, guideIds }: ItemContext,
): SvgElement {
  // The halo is a stroke in the paper's colour. paint-order puts it beneath the letters, which it
  // would otherwise eat into. A size of 20 gives a stroke of 2.4, and small letters get at least
  // 1.
  const look = {
    ...marks(label),
    "font-family": FONT_STACKS[label.font],
    "font-size": label.size,
    fill: colourOr(label.fill, INK),
    "text-anchor": "middle",
    "dominant-baseline": "middle",
    "letter-spacing": label.letterSpacing !== 0 && label.letterSpacing,
    "font-weight": label.bold && "bold",
    "font-style": label.italic && "italic",
    ...(label.halo && {
      "paint-order": "stroke",
      stroke: paperColour,
      "stroke-width": Math.max(1, 0.12 * label.size),
      "stroke-linejoin": "round",
    }),
    opacity: label.opacity !== 1 && label.opacity,
  };
  const text = label.uppercase ? label.text.toUpperCase() : label.text;
  if (label.pathId !== undefined && guideIds?.has(label.pathId)) {
    // Without an offset the text sits at 50%, and the middle anchor centres it on that point.
    const along = {
      href: `#${pictureId("guide", label.pathId)}`,
      startOffset: `${formatMapNumber(label.pathOffset ?? 50)}%`,
    };
    return element("text", look, [element("textPath", along, [text])]);
  }
  const lines = text.split("\n");
  // Spreads the rows evenly about the origin: three lines at size 10 stand at -12, 0 and 12. x is
  // repeated because a row would otherwise go on where the last one ended.
  const rows = lines.map((line, place) =>
    element("tspan", { x: 0, y: (place - (lines.length - 1) / 2) * LINE_HEIGHT * label.size }, [line]),
  );
  return element("text", { ...look, transform: transformOf(label) }, lines.length === 1 ? lines : rows);
}

/**
 * There is no default, so a new kind of item needs a case of its own here.
 */
function paintByKind(item: KnownItem, context: ItemContext): SvgElement {
  switch (item.kind) {
    case "shape":
      return paintShape(item);
    case "stamp":
      return paintStamp(item, context);
    case "path":
      return paintPath(item, context);
    case "region":
      return paintRegion(item);
    case "label":
      return paintLabel(item, context);
  }
}

export function paintItem(item: KnownItem, context: ItemContext): SvgElement {
  const painted = paintByKind(item, context);
  // The nameless element is never drawn. It serves to drop absent dates and format the rest, as
  // for other attributes.
  const dates = element("", { "data-from": item.from, "data-to": item.to }).attributes;
  return { ...painted, attributes: [...painted.attributes, ...dates] };
}
