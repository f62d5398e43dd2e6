/** Reading a map's drawing, naming its files and copying them. */
import type { FrontMatter } from "../../../common/entries.ts";
import {
  isMapDrawingPath,
  isMapPaintPath,
  mapDrawingPathFor,
  mapRenderPathFor,
  paintPathFor,
} from "../../../common/maps/map-paths.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DEFAULT_SHEET, newDrawing, type MapDrawing } from "../drawing/drawing.ts";
import { hrefFromDrawing, parseMapDrawing, serialiseMapDrawing } from "./drawing-file.ts";
import { backingPictureOf, drawingPathOf, naturalSize } from "./world-pictures.ts";

export interface OpenedDrawing {
  drawing: MapDrawing;
  /** Null while the map has no file. */
  text: string | null;
  warnings: string[];
}

/** The sheet of a map without a drawing: its picture, or bare paper. */
export async function blankDrawingFor(entry: FrontMatter): Promise<MapDrawing> {
  const backing = backingPictureOf(entry, "all");
  return backing
    ? newDrawing((await naturalSize(backing.path)) ?? DEFAULT_SHEET, { kind: "image" })
    : newDrawing();
}

/** Throws when the file is there and cannot be read. */
export async function openDrawing(entry: FrontMatter): Promise<OpenedDrawing> {
  const path = drawingPathOf(entry);
  const text = path ? await bridge().readAttachmentText(path) : null;
  const { drawing, warnings } = parseMapDrawing(text);
  if (path && text === null) warnings.push(`its file ${path} is missing`);
  return { drawing: drawing ?? (await blankDrawingFor(entry)), text, warnings };
}

/** Capitals do not tell two files apart on every computer. */
function drawingsOfMaps(exceptOf?: string): Set<string> {
  const maps = useWorldStore.getState().entries.filter(({ type }) => type === "map");
  return new Set(
    maps.filter(({ entry }) => entry.id !== exceptOf).map(({ entry }) => drawingPathOf(entry).toLowerCase()),
  );
}

/** Whoever copies a map's entry outside Tavro has two maps that name one drawing. */
export const isDrawingOfAnother = (path: string, id: string): boolean =>
  drawingsOfMaps(id).has(path.toLowerCase());

/** The first name that no file and no map has. A map in the Bin still has its file. */
export async function freeDrawingPath(id: string): Promise<string> {
  const taken = drawingsOfMaps();
  for (let number = 1; ; number += 1) {
    const path = mapDrawingPathFor(number === 1 ? id : `${id}-${number}`);
    if (!taken.has(path.toLowerCase()) && (await bridge().readAttachmentBytes(path)) === null) return path;
  }
}

/** Writes into the world that is open now, and throws when another has taken its place or the core refuses. */
export function mapWriter() {
  const world = useWorldStore.getState().path;
  return async (path: string, content: string | Uint8Array): Promise<void> => {
    if (useWorldStore.getState().path !== world)
      throw new Error("Another world was opened, so nothing was saved.");
    const answer = await (typeof content === "string"
      ? bridge().writeMapDrawing(path, content)
      : bridge().writeMapRender(path, content));
    if (!answer.ok) throw new Error(answer.reason);
  };
}

export function drawingText(drawing: MapDrawing, drawingPath: string, entry: FrontMatter): string {
  return serialiseMapDrawing(drawing, {
    drawingPath,
    imageHref: hrefFromDrawing(drawingPath, backingPictureOf(entry, "all")?.path),
  });
}

/** Gives the copy of a map files of its own, and answers the fields that name them. */
export async function copyMapFiles(entry: FrontMatter, copyId: string): Promise<FrontMatter> {
  const write = mapWriter();
  const source = drawingPathOf(entry);
  if (!source) return {};
  const { drawing, text, warnings } = await openDrawing(entry);
  const path = await freeDrawingPath(copyId);
  async function copy(from: string | null, to: string | null): Promise<void> {
    const bytes = from && (await bridge().readAttachmentBytes(from));
    if (bytes && to) await write(to, bytes);
  }
  const layers = await Promise.all(
    drawing.layers.map(async (layer) => {
      if (!layer.paint || !isMapPaintPath(layer.paint.file)) return layer;
      const file = paintPathFor(path, layer.id);
      await copy(layer.paint.file, file);
      return { ...layer, paint: { ...layer.paint, file } };
    }),
  );
  await copy(mapRenderPathFor(source), mapRenderPathFor(path));
  // A damaged drawing with no paint to rename is copied as it is: what we cannot read may still be rescued.
  // Not so any other file of the world, which a stranger's map may name.
  const isAsItIs = isMapDrawingPath(source) && warnings.length > 0 && !layers.some(({ paint }) => paint);
  if (text !== null) await write(path, isAsItIs ? text : drawingText({ ...drawing, layers }, path, entry));
  return { drawing: path };
}
