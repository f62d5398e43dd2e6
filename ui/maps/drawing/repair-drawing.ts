/** Makes a valid drawing of any record, with one warning for each repair. */
import { cleanMapPath } from "../../../common/maps/map-paths.ts";
import { isMapping, listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import {
  colourOr,
  DEFAULT_SHEET,
  emptyLayer,
  FLAT_COLOUR,
  freshTag,
  PAPER,
  type LayerPaint,
  type MapBase,
  type MapDrawing,
  type MapItem,
  type MapLayer,
  type MapScale,
  type Size,
  type TravelSpeed,
} from "./drawing.ts";
import { ITEM_READERS } from "./repair-items.ts";
import { numberOr, opacityOr, quoted, recordOrEmpty, wordsOr, type Raw } from "./repair-values.ts";

/**
 * Returns null so that a reader can warn and give up in one statement.
 */
type Warn = (problem: string) => null;
/**
 * Puts the subject before the problem. Nested, the subjects line up from the outside in, as in:
 * layer "Roads" items[2] has no kind, dropped.
 */
const about =
  (warn: Warn, subject: string): Warn =>
  (problem) =>
    warn(`${subject} ${problem}`);

/**
 * Adds to the caller's warnings and leaves the raw record alone. The spread of raw comes first in
 * the result, so further keys survive while every checked field overrides its raw value.
 */
export function repairMapDrawing(raw: Raw, warnings: string[], fallback: Size = DEFAULT_SHEET): MapDrawing {
  function warn(problem: string): null {
    warnings.push(problem);
    return null;
  }
  // A width of -5 warns and becomes the fallback, as does 0. The fallback is not checked, so it
  // must be positive itself.
  function edge(key: keyof Size): number {
    const length = numberOr(raw[key], fallback[key]);
    if (length <= 0) warn(`${key} ${length} is not positive, using ${fallback[key]}`);
    return length > 0 ? length : fallback[key];
  }
  const version = numberOr(raw["version"], 1);
  if (version > 1) {
    warn(
      `drawing was saved by a newer Tavro (version ${version}); things this build does not understand are kept but not shown`,
    );
  }
  const size = { width: edge("width"), height: edge("height") };
  const base = readBase(raw["base"], warn);
  // One set for layers and items alike, filled in reading order: the first holder of a tag keeps
  // it and later ones are renamed.
  const tags = new Set<string>();
  const layers = listIn(raw["layers"], "layers is not a list, dropped", warn).flatMap(
    (layer, place) => readLayer(layer, place, tags, warn) ?? [],
  );
  // Keeps the rule that a drawing has at least one layer, also when every stored one was dropped.
  if (layers.length === 0) layers.push(emptyLayer(freshTag("layer", tags), "Layer 1"));
  return {
    ...raw,
    version: 1,
    ...size,
    base,
    scale: readScale(raw["scale"], warn),
    speeds: readSpeeds(raw["speeds"], warn),
    layers,
  };
}

/**
 * A missing value passes in silence; anything else that is not a list, null included, is worth a
 * warning.
 */
function listIn(value: unknown, problem: string, warn: Warn): readonly unknown[] {
  if (value !== undefined && !Array.isArray(value)) warn(problem);
  return listOrNone(value);
}

/**
 * A missing base quietly becomes paper. An unusable colour is replaced by the default of its kind,
 * and an image base needs none.
 */
function readBase(raw: unknown, warn: Warn): MapBase {
  if (isMapping(raw)) {
    const { kind, colour } = raw;
    if (kind === "image") return { ...raw, kind };
    if (kind === "paper" || kind === "colour")
      return { ...raw, kind, colour: colourOr(colour, kind === "paper" ? PAPER : FLAT_COLOUR) };
    warn(`base kind ${quoted(kind)} is not known, using paper`);
  } else if (raw !== undefined) warn("base is not an object, using paper");
  return { kind: "paper", colour: PAPER };
}

function readScale(stored: unknown, warn: Warn): MapScale | undefined {
  if (stored === undefined || stored === null) return undefined;
  const raw = recordOrEmpty(stored);
  // Unreadable numbers become 0, which the test below refuses. So 100 pixels without a distance
  // give no scale at all.
  const scale = {
    ...raw,
    pixels: numberOr(raw["pixels"], 0),
    distance: numberOr(raw["distance"], 0),
    unit: wordsOr(raw["unit"], "miles"),
  };
  if (scale.pixels > 0 && scale.distance > 0) return scale;
  // The warning returns null, but an absent scale is undefined in a drawing.
  return warn("scale is not two positive numbers, ignored") ?? undefined;
}

function readSpeeds(stored: unknown, warn: Warn): TravelSpeed[] | undefined {
  const speeds = listIn(stored, "speeds is not a list, ignored", warn).flatMap((raw, place) =>
    isMapping(raw)
      ? [
          {
            ...raw,
            id: textOrEmpty(raw["id"]) || `speed-${place + 1}`,
            name: wordsOr(raw["name"], `Speed ${place + 1}`),
            perDay: numberOr(raw["perDay"], 0, 0),
          },
        ]
      : [],
  );
  // Without a stored list the result is undefined, which means the usual speeds. An empty stored
  // list stays empty, which is not the same.
  return Array.isArray(stored) ? speeds : undefined;
}

/**
 * Claims the tag as well as reading it, so it must run just once for each record; a second call
 * would find the tag taken and rename it.
 */
function takeTag(raw: Raw, prefix: string, tags: Set<string>, warn: Warn): string {
  const stored = textOrEmpty(raw["id"]);
  const tag = stored && !tags.has(stored) ? stored : freshTag(prefix, tags);
  if (!stored) warn(`has no tag, given "${tag}"`);
  else if (tag !== stored) warn(`tag "${stored}" is already used, renamed "${tag}"`);
  tags.add(tag);
  return tag;
}

function readLayer(raw: unknown, place: number, tags: Set<string>, warn: Warn): MapLayer | null {
  if (!isMapping(raw)) return warn(`layers[${place}] is not an object, dropped`);
  // Claimed before the items are read, so a layer keeps its tag against an item inside it. The
  // warning names the position, as the layer's name is not read yet.
  const id = takeTag(raw, "layer", tags, about(warn, `layers[${place}]`));
  const name = wordsOr(raw["name"], `Layer ${place + 1}`);
  const warnOfLayer = about(warn, `layer "${name}"`);
  const items = listIn(raw["items"], "items is not a list, dropped", warnOfLayer).flatMap(
    (item, position) => readItem(item, tags, about(warnOfLayer, `items[${position}]`)) ?? [],
  );
  const paint = readPaint(raw["paint"], warnOfLayer) ?? undefined;
  // Only an explicit false hides a layer and only an explicit true locks it; any other value
  // leaves it visible and unlocked.
  return {
    ...raw,
    id,
    name,
    visible: raw["visible"] !== false,
    locked: raw["locked"] === true,
    opacity: opacityOr(raw["opacity"], 1),
    paint,
    items,
  };
}

function readPaint(raw: unknown, warn: Warn): LayerPaint | null {
  if (raw === undefined || raw === null) return null;
  if (!isMapping(raw)) return warn("paint is not an object, dropped");
  const file = cleanMapPath(textOrEmpty(raw["file"])).trim();
  // Rounded before the test, so a width of 0.4 becomes 0 and the paint is dropped.
  const width = Math.round(numberOr(raw["width"], 0));
  const height = Math.round(numberOr(raw["height"], 0));
  // Two dots in a row are refused anywhere in the path, even within a file name.
  if (!file || file.includes("..") || width < 1 || height < 1)
    return warn("paint has no usable file or size, dropped");
  return { ...raw, file, width, height };
}

function readItem(raw: unknown, tags: Set<string>, warn: Warn): MapItem | null {
  if (!isMapping(raw)) return warn("is not an object, dropped");
  const kind = textOrEmpty(raw["kind"]);
  const id = takeTag(raw, kind || "item", tags, warn);
  if (!kind) return warn("has no kind, dropped");
  const read = ITEM_READERS.get(kind);
  if (read) return read(raw, id, warn);
  warn(`kind "${kind}" is not known to this build, kept but not shown`);
  // The record goes into raw whole, so its own keys cannot clash with those of the item. The id is
  // written into it again, as takeTag may have changed it.
  return { kind: "unknown", id, raw: { ...raw, id } };
}
