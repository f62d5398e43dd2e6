/**
 * The drawing of a map, as plain data that is never changed in place. Coordinates are pixels of the sheet. Each record
 * may carry further keys of a newer Tavro; whoever changes one spreads the old.
 */

export type Point = readonly [x: number, y: number];
export interface Size {
  width: number;
  height: number;
}

export const DASHES = ["solid", "dashed", "dotted"] as const;
export const HATCHES = ["none", "lines", "cross"] as const;
export const FONT_IDS = ["display", "sans"] as const;
export type Dash = (typeof DASHES)[number];

/** An item is moved to its centre, turned, then scaled. */
export interface ItemFrame {
  id: string;
  name?: string | undefined;
  x: number;
  y: number;
  rotation: number;
  scaleX: number;
  scaleY: number;
  opacity: number;
  from?: string | undefined;
  to?: string | undefined;
}

export interface ShapeItem extends ItemFrame, Size {
  kind: "shape";
  shape: "rect" | "ellipse";
  fill: string;
  fillOpacity: number;
  stroke: string;
  strokeWidth: number;
  cornerRadius: number;
}

export interface StampItem extends ItemFrame, Size {
  kind: "stamp";
  /** An id of the stamp set, or `image:` and a picture of the world. */
  stamp: string;
  tint?: string | undefined;
}

export interface PathStyle {
  stroke: string;
  width: number;
  dash: Dash;
  double: boolean;
  taper: boolean;
  outline?: { stroke: string; width: number } | undefined;
}

export interface PathItem extends ItemFrame {
  kind: "path";
  points: readonly Point[];
  smooth: boolean;
  closed: boolean;
  style: PathStyle;
  preset?: string | undefined;
  route?: boolean | undefined;
}

export interface RegionShape {
  at: string;
  points: readonly Point[];
}

export interface RegionItem extends ItemFrame {
  kind: "region";
  points: readonly Point[];
  smooth: boolean;
  label: string;
  fill: string;
  fillOpacity: number;
  stroke: string;
  strokeWidth: number;
  dash: Dash;
  hatch: (typeof HATCHES)[number];
  linked_entry: string;
  linked_entries?: readonly string[] | undefined;
  shapes?: readonly RegionShape[] | undefined;
}

export interface LabelItem extends ItemFrame, Size {
  kind: "label";
  text: string;
  size: number;
  font: (typeof FONT_IDS)[number];
  fill: string;
  letterSpacing: number;
  bold: boolean;
  italic: boolean;
  uppercase: boolean;
  halo: boolean;
  pathId?: string | undefined;
  pathOffset?: number | undefined;
}

/** Of a newer Tavro: neither drawn nor selected, and written back as it was read. */
export interface UnknownItem {
  kind: "unknown";
  id: string;
  raw: Record<string, unknown>;
}

export type LineItem = PathItem | RegionItem;
export type KnownItem = ShapeItem | StampItem | LineItem | LabelItem;
export type MapItem = KnownItem | UnknownItem;

/** `file` is a path in the world. */
export interface LayerPaint extends Size {
  file: string;
}

export interface MapLayer {
  id: string;
  name: string;
  visible: boolean;
  locked: boolean;
  opacity: number;
  paint?: LayerPaint | undefined;
  /** Back to front. */
  items: readonly MapItem[];
}

export type MapBase = { kind: "paper" | "colour"; colour: string } | { kind: "image" };
export interface MapScale {
  pixels: number;
  distance: number;
  unit: string;
}
export interface TravelSpeed {
  id: string;
  name: string;
  perDay: number;
}

export interface MapDrawing extends Size {
  version: 1;
  base: MapBase;
  scale?: MapScale | undefined;
  /** Absent: the usual ones for the scale's unit. */
  speeds?: readonly TravelSpeed[] | undefined;
  /** Bottom first; never empty. */
  layers: readonly MapLayer[];
}

export const DEFAULT_SHEET: Size = { width: 2000, height: 1640 };
export const PAPER = "#f1e6cd";
export const INK = "#33261a";
export const FLAT_COLOUR = "#c8d0bf";
export const FILL = "#c9a55c";
export const REGION_FILL_OPACITY = 0.22;
export const PICTURE_STAMP = "image:";

/** Hex alone: any other text in a colour's place could name something to fetch. */
export function colourOr<Other>(value: unknown, other: Other): string | Other {
  return typeof value === "string" && /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(value)
    ? value
    : other;
}

/** With two digits a channel. */
export const longColour = (colour: string): string =>
  colour.length > 5 ? colour : colour.replace(/\w/g, "$&$&");

export const channelsOf = (colour: string): number[] =>
  [1, 3, 5].map((at) => Number.parseInt(longColour(colour).slice(at, at + 2), 16));

export const paperColourOf = ({ base }: MapDrawing): string =>
  base.kind === "image" ? PAPER : colourOr(base.colour, PAPER);

/** The one form of a number, in the picture and in the data. */
export const formatMapNumber = (number: number): string => String(Number(number.toFixed(3)));

export const clamp = (number: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, number));

export const isLine = (item: MapItem | undefined): item is LineItem =>
  item?.kind === "path" || item?.kind === "region";
export const isClosed = (line: LineItem): boolean => line.kind === "region" || line.closed;

/** New lines, labels and stamps grow with the sheet. */
export const sheetFactor = ({ width }: Size): number => clamp(width / DEFAULT_SHEET.width, 0.5, 3);

export const frameAt = (id: string, [x, y]: Point): ItemFrame => ({
  id,
  x,
  y,
  rotation: 0,
  scaleX: 1,
  scaleY: 1,
  opacity: 1,
});

export const emptyLayer = (id: string, name: string): MapLayer => ({
  id,
  name,
  visible: true,
  locked: false,
  opacity: 1,
  items: [],
});

/** The layers of a new map, bottom first. */
export const LAND_LAYER = "layer-1";
export const STAMP_LAYER = "layer-2";
export const NAME_LAYER = "layer-3";

export function newDrawing(
  { width, height }: Size = DEFAULT_SHEET,
  base: MapBase = { kind: "paper", colour: PAPER },
): MapDrawing {
  return {
    version: 1,
    width,
    height,
    base,
    layers: [
      emptyLayer(LAND_LAYER, "Land and water"),
      emptyLayer(STAMP_LAYER, "Hills, woods and towns"),
      emptyLayer(NAME_LAYER, "Names and frame"),
    ],
  };
}

/** Random, so that a tag never comes back: a layer's names its paint file, a line's is named by labels. */
export function freshTag(prefix: string, used: { has(tag: string): boolean }): string {
  for (;;) {
    const tag = `${prefix}-${Math.random().toString(36).slice(2, 8)}`;
    if (!used.has(tag)) return tag;
  }
}
