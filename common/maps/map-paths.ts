/** The names of a map's files. They lie beside each other in `images/maps/` and differ by their endings. */

export const MAPS_FOLDER = "images/maps/";
const DRAWING = ".map.svg";
const RENDER = ".map.png";
const LAYERS = ".layers";

export const cleanMapPath = (path: string): string => path.replaceAll("\\", "/");

function isNamed(part: string | undefined, ending: string): boolean {
  return part?.endsWith(ending) === true && !["", ".", ".."].includes(part.slice(0, -ending.length));
}

/** Whether the path is the maps' folder and then one name for each ending. */
function hasEndings(path: string, ...endings: string[]): boolean {
  const clean = cleanMapPath(path);
  const parts = clean.startsWith(MAPS_FOLDER) ? clean.slice(MAPS_FOLDER.length).split("/") : [];
  return parts.length === endings.length && endings.every((ending, place) => isNamed(parts[place], ending));
}

export const isMapDrawingPath = (path: string): boolean => hasEndings(path, DRAWING);
export const isMapRenderPath = (path: string): boolean => hasEndings(path, RENDER);
export const isMapPaintPath = (path: string): boolean => hasEndings(path, LAYERS, ".png");
export const isPaintFolder = (path: string): boolean => path.endsWith(LAYERS);

export const mapDrawingPathFor = (name: string): string =>
  MAPS_FOLDER + name.replace(/[\\/]/g, "-") + DRAWING;

/** With what the paths of all files of a map begin. */
export const mapStemOf = (drawingPath: string): string => drawingPath.slice(0, -DRAWING.length);

function withEnding(drawingPath: string, ending: string): string | null {
  return drawingPath.endsWith(DRAWING) ? cleanMapPath(drawingPath).slice(0, -DRAWING.length) + ending : null;
}

export const mapRenderPathFor = (drawingPath: string): string | null => withEnding(drawingPath, RENDER);
export const paintFolderFor = (drawingPath: string): string | null => withEnding(drawingPath, LAYERS);

export const drawingPathForPaint = (paintPath: string): string =>
  cleanMapPath(paintPath).replace(/\.layers\/[^/]+$/, DRAWING);

/** A tag may be any text, so what no file system takes is spelled out. */
export function paintPathFor(drawingPath: string, layerTag: string): string {
  const name = layerTag.replace(/[^a-z0-9-]/g, (sign) => `_${sign.charCodeAt(0).toString(16)}`);
  return `${paintFolderFor(drawingPath)}/${name}.png`;
}

/** Where a drawing is kept that a save would otherwise destroy. */
export function keptDrawingPathFor(drawingPath: string, why: "damaged" | "replaced", now: Date): string {
  return withEnding(drawingPath, `-${why}-${now.toISOString().replace(/[:.]/g, "-")}${DRAWING}`) ?? "";
}

/** A drawing, its render and the folder of its painted layers: what travels with a map. */
export function mapFilesOf(drawingPath: string): string[] {
  return [drawingPath, mapRenderPathFor(drawingPath), paintFolderFor(drawingPath)].filter(
    (path) => path !== null,
  );
}
