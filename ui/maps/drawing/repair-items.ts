/** One stored item of a known kind: mended where that is possible, else dropped with a warning. */
import {
  isFilledText,
  isFiniteNumber,
  isMapping,
  listOrNone,
  textOrEmpty,
} from "../../../common/unknown-values.ts";
import {
  clamp,
  colourOr,
  DASHES,
  FILL,
  FONT_IDS,
  HATCHES,
  INK,
  PAPER,
  REGION_FILL_OPACITY,
  type ItemFrame,
  type KnownItem,
  type PathStyle,
  type RegionShape,
} from "./drawing.ts";
import { numberOr, oneOf, opacityOr, pointsIn, quoted, recordOrEmpty, type Raw } from "./repair-values.ts";

/**
 * It returns null so that a reader can report a problem and drop the item in one statement,
 * `return warn(...)`. Where the result is ignored, the item stays with a mended value.
 */
type Warn = (problem: string) => null;
type ItemReader = (raw: Raw, id: string, warn: Warn) => KnownItem | null;

const dateIn = (value: unknown) => textOrEmpty(value).trim() || undefined;
const hasPosition = (raw: Raw) => isFiniteNumber(raw["x"]) && isFiniteNumber(raw["y"]);
/**
 * `numberOr` applies the least value to stored numbers too: a missing width becomes 100, but a
 * stored 0 or -5 becomes 1.
 */
const boxOf = (raw: Raw) => ({
  width: numberOr(raw["width"], 100, 1),
  height: numberOr(raw["height"], 100, 1),
});

/**
 * The stored keys are spread first, so keys this code does not know survive and the mended ones
 * below win over them. The id comes from the caller, not from `raw`. A scale of 0 is a finite
 * number and passes `numberOr`, so `|| 1` is what catches it; a negative scale is kept.
 */
function frameOf(raw: Raw, id: string): ItemFrame {
  return {
    ...raw,
    id,
    name: textOrEmpty(raw["name"]) || undefined,
    x: numberOr(raw["x"], 0),
    y: numberOr(raw["y"], 0),
    rotation: numberOr(raw["rotation"], 0),
    scaleX: numberOr(raw["scaleX"], 1) || 1,
    scaleY: numberOr(raw["scaleY"], 1) || 1,
    opacity: opacityOr(raw["opacity"], 1),
    from: dateIn(raw["from"]),
    to: dateIn(raw["to"]),
  };
}

/**
 * The fallback opacity differs by kind: 1 for shapes, `REGION_FILL_OPACITY` for regions. A stroke
 * width of 0 is allowed.
 */
function areaOf(raw: Raw, fillOpacity: number) {
  return {
    fill: colourOr(raw["fill"], FILL),
    fillOpacity: opacityOr(raw["fillOpacity"], fillOpacity),
    stroke: colourOr(raw["stroke"], INK),
    strokeWidth: numberOr(raw["strokeWidth"], 2, 0),
  };
}

/**
 * `frameOf` must be spread first here and in the other readers: it carries every raw key along,
 * and the mended size and colours have to overwrite those.
 */
const readShape: ItemReader = (raw, id, warn) => {
  const { shape } = raw;
  if (shape !== "rect" && shape !== "ellipse")
    return warn(`shape ${quoted(shape)} is not rect or ellipse, dropped`);
  if (!hasPosition(raw)) return warn("has no position, dropped");
  return {
    ...frameOf(raw, id),
    kind: "shape",
    shape,
    ...boxOf(raw),
    ...areaOf(raw, 1),
    cornerRadius: numberOr(raw["cornerRadius"], 0, 0),
  };
};

const readStamp: ItemReader = (raw, id, warn) => {
  const { stamp } = raw;
  if (!isFilledText(stamp)) return warn(`(tag "${id}") is a stamp with no art named, dropped`);
  if (!hasPosition(raw)) return warn("has no position, dropped");
  const tint = colourOr(raw["tint"], undefined);
  // A bad tint does not cost the stamp: it is reported and left undefined. A missing or null tint
  // is normal and gives no warning.
  if (!tint && (raw["tint"] ?? null) !== null)
    warn(`tint ${quoted(raw["tint"])} is not a colour, using the default ink`);
  return { ...frameOf(raw, id), kind: "stamp", stamp, ...boxOf(raw), tint };
};

/**
 * The line is at least 0.5 wide, so a stored 0.2 becomes 0.5, while the outline may go down to 0.
 * An outline that is no record is left out without a warning.
 */
function styleOf(raw: Raw): PathStyle {
  const { outline } = raw;
  return {
    ...raw,
    stroke: colourOr(raw["stroke"], INK),
    width: numberOr(raw["width"], 3, 0.5),
    dash: oneOf(raw["dash"], DASHES),
    double: raw["double"] === true,
    taper: raw["taper"] === true,
    outline: isMapping(outline)
      ? { ...outline, stroke: colourOr(outline["stroke"], PAPER), width: numberOr(outline["width"], 4, 0) }
      : undefined,
  };
}

const readPath: ItemReader = (raw, id, warn) => {
  const { points: stored, route } = raw;
  if (!Array.isArray(stored)) return warn(`(tag "${id}") is a path with no points, dropped`);
  const points = pointsIn(stored);
  if (points.length < 2) return warn(`(tag "${id}") is a path with fewer than two usable points, dropped`);
  // With [0, 1], {x: 2, y: 3} and ["4", 5] stored, two points are usable, so the path stays and 3
  // - 2 = 1 is reported. Text is not turned into a number.
  if (points.length < stored.length)
    warn(`(tag "${id}") had ${stored.length - points.length} unreadable point(s), skipped`);
  // `route` has three outcomes: true, false, and undefined for anything else, so a stored false is
  // not mistaken for no answer.
  return {
    ...frameOf(raw, id),
    kind: "path",
    points,
    smooth: raw["smooth"] === true,
    closed: raw["closed"] === true,
    style: styleOf(recordOrEmpty(raw["style"])),
    preset: textOrEmpty(raw["preset"]) || undefined,
    route: typeof route === "boolean" ? route : undefined,
  };
};

/**
 * A missing list is silent, but any other value that is no list, null included, is reported. An
 * entry that is no record becomes an empty one, so it fails the date check and is dropped with its
 * place in the list, counted from 1.
 */
function datedOutlines(stored: unknown, warn: Warn): RegionShape[] {
  if (stored !== undefined && !Array.isArray(stored)) warn("shapes is not a list, dropped");
  return listOrNone(stored)
    .map(recordOrEmpty)
    .flatMap((raw, place) => {
      const at = dateIn(raw["at"]);
      const points = pointsIn(raw["points"]);
      if (at && points.length >= 3) return [{ ...raw, at, points }];
      warn(`shape ${place + 1} has no day or too few points, dropped`);
      return [];
    });
}

const readRegion: ItemReader = (raw, id, warn) => {
  if (!Array.isArray(raw["points"])) return warn(`(tag "${id}") is a region with no points, dropped`);
  const points = pointsIn(raw["points"]);
  if (points.length < 3)
    return warn(`(tag "${id}") is a region with fewer than three usable points, dropped`);
  // From ["", 7, "a"] only "a" is left. The single `linked_entry` takes the first of these when it
  // has no text of its own.
  const links = listOrNone(raw["linked_entries"]).filter(isFilledText);
  // `datedOutlines` does not know the region, so its warnings get the tag here. Losing every
  // outline still leaves the region itself.
  const shapes = datedOutlines(raw["shapes"], (problem) => warn(`(tag "${id}") ${problem}`));
  return {
    ...frameOf(raw, id),
    kind: "region",
    points,
    smooth: raw["smooth"] === true,
    label: textOrEmpty(raw["label"]),
    ...areaOf(raw, REGION_FILL_OPACITY),
    dash: oneOf(raw["dash"], DASHES),
    hatch: oneOf(raw["hatch"], HATCHES),
    linked_entry: textOrEmpty(raw["linked_entry"]) || (links[0] ?? ""),
    linked_entries: links.length > 0 ? links : undefined,
    shapes: shapes.length > 0 ? shapes : undefined,
  };
};

/**
 * A label is never dropped: without a position it lands at 0, 0, and without text it stays empty.
 * Width and height follow the size, whatever was stored for them.
 */
const readLabel: ItemReader = (raw, id) => {
  const size = numberOr(raw["size"], 48, 4);
  const pathId = textOrEmpty(raw["pathId"]) || undefined;
  // The halo is on unless false is stored. `pathOffset` exists only together with a `pathId`: it
  // is 50 by default, and 130 becomes 100.
  return {
    ...frameOf(raw, id),
    kind: "label",
    text: textOrEmpty(raw["text"]),
    size,
    width: size,
    height: size,
    font: oneOf(raw["font"], FONT_IDS),
    fill: colourOr(raw["fill"], INK),
    letterSpacing: numberOr(raw["letterSpacing"], 0),
    bold: raw["bold"] === true,
    italic: raw["italic"] === true,
    uppercase: raw["uppercase"] === true,
    halo: raw["halo"] !== false,
    pathId,
    pathOffset: pathId === undefined ? undefined : clamp(numberOr(raw["pathOffset"], 50), 0, 100),
  };
};

/**
 * A map and not a plain object, because the kind comes from the file: "constructor" finds nothing
 * here, but would find an inherited member on an object.
 */
export const ITEM_READERS: ReadonlyMap<string, ItemReader> = new Map([
  ["shape", readShape],
  ["stamp", readStamp],
  ["path", readPath],
  ["region", readRegion],
  ["label", readLabel],
]);
