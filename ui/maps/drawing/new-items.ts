/** The kinds of line, wash and lettering on offer, and the items that the tools make of them. */
import {
  FILL,
  frameAt,
  INK,
  REGION_FILL_OPACITY,
  type LabelItem,
  type PathItem,
  type PathStyle,
  type Point,
  type RegionItem,
} from "./drawing.ts";
import { minus } from "./geometry.ts";

/**
 * Shared by the inks, the line presets and the letterings, so a change here reaches all three.
 */
const UMBER = "#6b4423";
const RED = "#8f3324";
const BLUE = "#2f5560";

export interface Swatch {
  name: string;
  colour: string;
}

export const INKS: readonly Swatch[] = [
  { name: "Sepia", colour: INK },
  { name: "Umber", colour: UMBER },
  { name: "Red", colour: RED },
  { name: "Green", colour: "#44582e" },
  { name: "Blue", colour: BLUE },
];

/**
 * The opacity belongs to the wash: at 0.22 or 0.3 what lies below shows through, while Island at
 * 0.9 nearly covers it.
 */
export const WASHES: readonly (Swatch & { opacity: number })[] = [
  { name: "Sea", colour: "#6f9c98", opacity: 0.3 },
  { name: "Wood", colour: "#7d9450", opacity: REGION_FILL_OPACITY },
  { name: "Sand", colour: FILL, opacity: REGION_FILL_OPACITY },
  { name: "Realm", colour: "#c45840", opacity: REGION_FILL_OPACITY },
  { name: "Island", colour: "#f1e6cd", opacity: 0.9 },
];

/**
 * A path keeps only the id of its preset, and presetOf looks it up again. Renaming an id cuts
 * existing paths off from their preset.
 */
export interface LinePreset {
  id: string;
  name: string;
  style: PathStyle;
  smooth: boolean;
  closed: boolean;
  route: boolean;
}

/**
 * Fills in the usual case, a smooth, open, solid line that is no route. Manner overrides the style
 * and more overrides the rest, so each entry below names only what differs.
 */
function preset(
  id: string,
  name: string,
  stroke: string,
  width: number,
  manner: Partial<PathStyle>,
  more: Partial<LinePreset> = {},
): LinePreset {
  const style: PathStyle = { stroke, width, dash: "solid", double: false, taper: false, ...manner };
  return { id, name, style, smooth: true, closed: false, route: false, ...more };
}

/**
 * The type demands at least one entry, so the first can be read without a check. Colours of eight
 * digits carry their opacity in the last two: 80 is 128 of 255, about half.
 */
export const LINE_PRESETS: readonly [LinePreset, ...LinePreset[]] = [
  preset("coast", "Coast", INK, 3, { outline: { stroke: "#5f8f8a47", width: 18 } }),
  preset("water-line", "Water line", "#2f556080", 1.2, {}),
  preset("river", "River", BLUE, 8, { taper: true }, { route: true }),
  preset("road", "Road", UMBER, 7, { double: true }, { route: true }),
  preset("track", "Track", UMBER, 2.5, { dash: "dashed" }, { route: true }),
  preset("sea-lane", "Sea lane", BLUE, 4, { dash: "dotted" }, { route: true }),
  preset("border", "Border", RED, 4, { dash: "dotted", outline: { stroke: "#c4584033", width: 14 } }),
  preset("rule", "Rule", "#6b442359", 1, {}, { smooth: false }),
  preset("frame", "Frame", INK, 12, { double: true }, { smooth: false, closed: true }),
];

export const presetOf = (path: PathItem): LinePreset | undefined =>
  LINE_PRESETS.find(({ id }) => id === path.preset);
/**
 * The path's own value wins, even when it is false. Only without one does the preset decide, and a
 * path with no known preset is no route.
 */
export const isRoute = (path: PathItem): boolean => path.route ?? presetOf(path)?.route ?? false;

/**
 * The line itself never gets thinner than 0.5: a width of 1 at factor 0.25 becomes 0.5, not 0.25.
 * The outline has no such floor, and a missing one stays missing.
 */
export function scaledStyle({ outline, ...style }: PathStyle, factor: number): PathStyle {
  return {
    ...style,
    width: Math.max(0.5, style.width * factor),
    outline: outline && { ...outline, width: outline.width * factor },
  };
}

/**
 * Turns sheet points into a frame at their mean and points relative to it. [0, 0], [30, 0] and [0,
 * 30] give the centre [10, 10] and the points [-10, -10], [20, -10] and [-10, 20]. The frame is
 * neither turned nor scaled, so toSheet gives the old places back.
 */
function centred(id: string, points: readonly Point[]) {
  // The mean of the points, not the middle of their box, so many points close together pull the
  // centre towards them. Dividing by at least 1 puts an empty list at [0, 0] instead of NaN.
  const mean = (axis: 0 | 1) =>
    points.reduce((sum, point) => sum + point[axis], 0) / Math.max(1, points.length);
  const centre: Point = [mean(0), mean(1)];
  return { ...frameAt(id, centre), points: points.map((point) => minus(point, centre)) };
}

/**
 * The points are in sheet pixels and are copied, but the style object is taken over as it is. A
 * preset's style is then shared by its paths, which holds as long as styles are replaced and not
 * changed in place.
 */
export function pathFromWorldPoints(
  id: string,
  points: readonly Point[],
  manner: Pick<PathItem, "style" | "smooth" | "closed" | "preset">,
): PathItem {
  return { kind: "path", ...centred(id, points), ...manner };
}

/**
 * The points need not repeat the first at the end, since isClosed counts every region as closed.
 */
export function regionFromWorldPoints(id: string, points: readonly Point[], label = ""): RegionItem {
  return {
    kind: "region",
    ...centred(id, points),
    smooth: false,
    label,
    fill: FILL,
    fillOpacity: REGION_FILL_OPACITY,
    stroke: INK,
    strokeWidth: 2,
    dash: "solid",
    hatch: "none",
    linked_entry: "",
  };
}

/**
 * The name is also the text that a new label starts with.
 */
export type Lettering = { name: string; size: number } & Partial<
  Pick<LabelItem, "fill" | "letterSpacing" | "bold" | "italic" | "uppercase" | "halo">
>;

/** The smallest can be read while the whole sheet is in the window. */
export const LETTERINGS: readonly [Lettering, ...Lettering[]] = [
  { name: "Town", size: 36 },
  { name: "City", size: 38, bold: true, uppercase: true, letterSpacing: 3 },
  { name: "Realm", size: 58, fill: RED, uppercase: true, letterSpacing: 24 },
  { name: "Land", size: 40, italic: true, letterSpacing: 3 },
  { name: "River", size: 36, italic: true, fill: BLUE },
  { name: "Sea", size: 54, italic: true, fill: BLUE, letterSpacing: 4, halo: false },
];

/**
 * Keeps width and height equal to the letter size. They are not the extent of the text, which
 * sizeOf reckons from the letters.
 */
export const labelSize = (size: number) => ({ size, width: size, height: size });

export function newLabel(
  id: string,
  at: Point,
  { name, size, letterSpacing = 0, ...manner }: Lettering,
  factor: number,
): LabelItem {
  // The order of the spreads matters: the lettering's manner overrides the defaults, and the
  // scaled sizes come last. Realm at factor 0.5 gets size 29 and letterSpacing 12. Only the size
  // is rounded.
  return {
    kind: "label",
    ...frameAt(id, at),
    text: name,
    font: "display",
    fill: INK,
    bold: false,
    italic: false,
    uppercase: false,
    halo: true,
    ...manner,
    ...labelSize(Math.round(size * factor)),
    letterSpacing: letterSpacing * factor,
  };
}
