/**
 * A drawing's file: an SVG picture that any viewer shows, with the drawing as JSON inside its metadata. Only that block
 * is read back; the picture is painted anew at each save.
 */
import { drawingBlock, splitDrawingFile } from "../../../common/maps/drawing-block.ts";
import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import {
  DEFAULT_SHEET,
  formatMapNumber,
  type MapDrawing,
  type MapItem,
  type Size,
} from "../drawing/drawing.ts";
import { repairMapDrawing } from "../drawing/repair-drawing.ts";
import { paintMapDrawing } from "../picture/paint-drawing.ts";
import { serialiseSvgElement, sheetAttributes, SVG_NAMESPACE } from "../picture/svg-element.ts";
import { isWorldPath } from "./world-pictures.ts";

/**
 * Written on the svg tag at each save. When the data block is missing, it tells a damaged drawing
 * from any other SVG.
 */
const MARK = "data-tavro-map";

export interface ParsedDrawing {
  /** Null for a file that is no drawing of ours. */
  drawing: MapDrawing | null;
  warnings: string[];
}

/**
 * Blank input gives no drawing and no warning. A damaged drawing gives an empty one with a single
 * warning, so a caller must look at the warnings to notice that the content was not read.
 */
export function parseMapDrawing(text: unknown): ParsedDrawing {
  if (typeof text !== "string" || !text.trim()) return { drawing: null, warnings: [] };
  // The list handed over here is thrown away, so only the actual reason is reported and not what
  // repairing an empty record might add.
  const emptied = (warning: string) => ({
    drawing: repairMapDrawing({}, [], pictureSize(text)),
    warnings: [warning],
  });
  const file = splitDrawingFile(text);
  if (!file) {
    return text.includes(MARK)
      ? emptied("drawing data block missing, started an empty drawing of the same size")
      : { drawing: null, warnings: ["not a Tavro map drawing (no tavro:document block)"] };
  }
  let raw: unknown;
  try {
    raw = JSON.parse(file.json);
  } catch (error) {
    return emptied(`drawing data block could not be read (${messageOf(error)}); started an empty drawing`);
  }
  // Valid JSON may also be a list, a number or null, none of which has keys to repair.
  if (!isMapping(raw)) return emptied("drawing data block is not an object; started an empty drawing");
  const warnings: string[] = [];
  return { drawing: repairMapDrawing(raw, warnings), warnings };
}

function pictureSize(text: string): Size {
  // Works on the text alone, so a file that breaks off later still gives its size. The space
  // demanded before the key keeps `stroke-width` from being taken for `width`; a missing, zero or
  // unreadable number falls back to the default.
  const root = /<svg\b[^>]{0,2000}/.exec(text)?.[0] ?? "";
  const edge = (key: keyof Size) =>
    Number(new RegExp(`\\s${key}="([\\d.]{1,12})`).exec(root)?.[1]) || DEFAULT_SHEET[key];
  return { width: edge("width"), height: edge("height") };
}

/** Only ours are rounded: a key of a newer Tavro keeps its value. */
const ROUNDED = new Set(
  `width height scale pixels distance speeds perDay layers items opacity x y rotation scaleX scaleY fillOpacity
  strokeWidth cornerRadius points shapes size letterSpacing pathOffset style outline`.split(/\s+/),
);

/**
 * Goes down only through keys in `ROUNDED`, but through every entry of a list it has reached. A
 * number under any other key, at any depth, stays exact.
 */
function rounded(value: unknown): unknown {
  if (typeof value === "number") return Number(formatMapNumber(value));
  if (Array.isArray(value)) return value.map(rounded);
  if (!isMapping(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, part]) => [key, ROUNDED.has(key) ? rounded(part) : part]),
  );
}

export const normaliseMapNumbers = (drawing: MapDrawing): MapDrawing => rounded(drawing) as MapDrawing;

/**
 * An item of unknown kind is written as it was read, without the wrapper it has in memory.
 */
const storedItem = (item: MapItem) => (item.kind === "unknown" ? item.raw : item);

/** What `repairMapDrawing` reads. */
export function storedDrawing({ version, width, height, base, scale, speeds, layers, ...newer }: MapDrawing) {
  const stored = layers.map(({ id, name, visible, locked, opacity, paint, items, ...more }) => ({
    id,
    name,
    visible,
    locked,
    opacity,
    paint,
    items: items.map(storedItem),
    ...more,
  }));
  // Keys this code does not know come last, after the layers, and likewise after the items within
  // a layer.
  return { version, width, height, base, scale, speeds, layers: stored, ...newer };
}

/** The address of a file of the world as seen from a drawing, so that a browser shows it too. */
export function hrefFromDrawing(drawingPath: string, file: string | undefined): string | undefined {
  if (file === undefined || !isWorldPath(file)) return undefined;
  const folders = drawingPath.split("/").slice(0, -1);
  const parts = file.split("/");
  // Drops the folders both paths share. From "images/maps/drawing.map.svg" to "images/a b.png",
  // "maps" and "a b.png" remain, which gives "../a%20b.png".
  while (folders.length > 0 && folders[0] === parts[0]) {
    folders.shift();
    parts.shift();
  }
  // Each part is encoded by itself, since encoding the whole path would also turn its slashes into
  // %2F.
  return [...folders.map(() => ".."), ...parts.map(encodeURIComponent)].join("/");
}

export function serialiseMapDrawing(
  drawing: MapDrawing,
  {
    drawingPath = "images/maps/drawing.map.svg",
    imageHref,
  }: { drawingPath?: string; imageHref?: string | undefined } = {},
): string {
  // Rounding must come before `storedDrawing`: an unknown item still sits under `raw` here, which
  // is not rounded. Picture and data block both use the rounded drawing, so they agree.
  const exact = normaliseMapNumbers(drawing);
  const picture = paintMapDrawing(exact, {
    imageHref,
    stampImageHref: (file) => hrefFromDrawing(drawingPath, file),
    paintHref: (_layer, file) => hrefFromDrawing(drawingPath, file),
  });
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    "<!-- Tavro map drawing. The picture below is what Tavro draws; the",
    "     <tavro:document> block is how Tavro reads it back. Edit it in",
    "     Tavro; other tools can open it to view, print or trace. -->",
    `<svg xmlns="${SVG_NAMESPACE}" xmlns:tavro="urn:tavro:map-drawing" ${sheetAttributes(exact)} ${MARK}="1">`,
    "  <metadata>",
    `    ${drawingBlock(storedDrawing(exact))}`,
    "  </metadata>",
    ...picture.map((element) => serialiseSvgElement(element, "  ")),
    "</svg>",
    "",
  ].join("\n");
}
