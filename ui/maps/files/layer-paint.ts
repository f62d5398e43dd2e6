/** The painted ground of a map's layers: each layer's file, with the strokes since the last save on top. */
import { isMapPaintPath, paintFolderFor, paintPathFor } from "../../../common/maps/map-paths.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { decodePicture } from "../../services/decode-picture.ts";
import type { LayerPaint, MapDrawing, Size } from "../drawing/drawing.ts";
import type { MapWork, PaintStroke } from "../maker/map-editor.ts";
import { canvasOf, heldSize, pngOf } from "./map-picture.ts";

const LONGEST_EDGE = 4096;

interface Surface {
  context: CanvasRenderingContext2D;
  /** What its file holds. */
  saved: CanvasImageSource | null;
  paint: LayerPaint | undefined;
  /** Its file could not be read, or another drawing needs it too, so it is never written over. */
  isForeign: boolean;
  drawn: readonly PaintStroke[];
}

export function traceStroke(
  context: CanvasRenderingContext2D,
  points: PaintStroke["points"],
  width: number,
): void {
  Object.assign(context, { lineWidth: width, lineCap: "round", lineJoin: "round" });
  context.beginPath();
  // A line of no length would leave no dot.
  points.forEach(([x, y], place) =>
    place === 0 ? (context.moveTo(x, y), context.lineTo(x + 0.01, y)) : context.lineTo(x, y),
  );
  context.stroke();
}

function drawStroke(context: CanvasRenderingContext2D, { colour, size, points, sheet }: PaintStroke): void {
  context.save();
  context.scale(context.canvas.width / sheet.width, context.canvas.height / sheet.height);
  if (colour === null) context.globalCompositeOperation = "destination-out";
  else context.strokeStyle = colour;
  traceStroke(context, points, size);
  context.restore();
}

function redraw(surface: Surface): void {
  const { context, saved } = surface;
  context.clearRect(0, 0, context.canvas.width, context.canvas.height);
  if (saved) context.drawImage(saved, 0, 0, context.canvas.width, context.canvas.height);
  surface.drawn = [];
}

/** The layer's own file, or else one that holds nobody's paint: a lost or damaged drawing leaves its layers behind. */
async function fileToWrite(drawingPath: string, layer: string, own: string | undefined): Promise<string> {
  if (own && isMapPaintPath(own) && own.startsWith(`${paintFolderFor(drawingPath)}/`)) return own;
  const plain = paintPathFor(drawingPath, layer);
  const isFree = await bridge()
    .readAttachmentBytes(plain)
    .then(
      (bytes) => bytes === null,
      () => false,
    );
  return isFree ? plain : paintPathFor(drawingPath, `${layer}-${Date.now()}`);
}

export type LayerPaints = ReturnType<typeof createLayerPaints>;

export function createLayerPaints() {
  const surfaces = new Map<string, Surface>();

  function addSurface(layer: string, size: Size, paint?: LayerPaint): Surface {
    const surface = {
      context: canvasOf(heldSize(size, 1, LONGEST_EDGE)),
      saved: null,
      paint,
      isForeign: false,
      drawn: [],
    };
    surfaces.set(layer, surface);
    return surface;
  }

  function surfaceOf(layer: string, allStrokes: readonly PaintStroke[]): Surface | undefined {
    const strokes = allStrokes.filter((stroke) => stroke.layer === layer);
    const surface = surfaces.get(layer) ?? (strokes[0] && addSurface(layer, strokes[0].sheet));
    if (!surface) return undefined;
    if (surface.drawn.some((stroke, place) => stroke !== strokes[place])) redraw(surface);
    for (const stroke of strokes.slice(surface.drawn.length)) drawStroke(surface.context, stroke);
    surface.drawn = strokes;
    return surface;
  }

  const canvasFor = (layer: string, strokes: readonly PaintStroke[]) =>
    surfaceOf(layer, strokes)?.context.canvas;

  return {
    canvasFor,

    /** The files belong to another drawing, or to one that is kept aside, so the next save makes new ones. */
    leaveFilesAlone(): void {
      for (const surface of surfaces.values()) surface.isForeign = true;
    },

    /** False when the file could not be read. */
    async loadLayerPaint(layer: string, paint: LayerPaint): Promise<boolean> {
      const surface = addSurface(layer, paint, paint);
      try {
        const bytes = isMapPaintPath(paint.file) ? await bridge().readAttachmentBytes(paint.file) : null;
        if (!bytes?.length) return true;
        surface.saved = await decodePicture(new Blob([bytes.slice()], { type: "image/png" })).catch(
          (cause: unknown) => {
            throw new Error("paint could not be read", { cause });
          },
        );
        redraw(surface);
        return true;
      } catch (error) {
        console.warn("[tavro] map paint not loaded", error);
        surface.isForeign = true;
        return false;
      }
    },

    /** For a picture: the drawing with a paint record on every painted layer, and their `data:` addresses. */
    embedded({ drawing, strokes }: MapWork) {
      const hrefs = new Map(
        drawing.layers.map(({ id }) => {
          const onScreen = surfaces.get(id)?.drawn;
          const href = canvasFor(id, strokes)?.toDataURL();
          // The maker shows this very canvas, maybe with strokes made during a save.
          if (onScreen) canvasFor(id, onScreen);
          return [id, href];
        }),
      );
      const layers = drawing.layers.map((layer) => ({ ...layer, paint: { file: "", width: 1, height: 1 } }));
      return { drawing: { ...drawing, layers }, paintHref: (layer: string) => hrefs.get(layer) };
    },

    /**
     * Writes each layer that has new strokes or no file of its own, and answers the drawing that names the files.
     * `settle` takes the strokes as saved; until it is called, another try paints them anew on the ground as it was.
     */
    async saveLayerPaint(
      { drawing, strokes }: MapWork,
      drawingPath: string,
      write: (path: string, bytes: Uint8Array) => Promise<void>,
    ) {
      // Copied before the first wait: the person paints on.
      const painting = drawing.layers.flatMap(({ id }) => {
        const surface = surfaceOf(id, strokes);
        // What lies in the file of another drawing would change with that one.
        const isBorrowed = surface?.isForeign && surface.saved !== null;
        if (!surface || (surface.drawn.length === 0 && !isBorrowed)) return [];
        const copy = canvasOf(surface.context.canvas);
        copy.drawImage(surface.context.canvas, 0, 0);
        return [{ id, surface, canvas: copy.canvas }];
      });
      const copies = await Promise.all(
        painting.map(async ({ id, surface, canvas }) => {
          const file = await fileToWrite(
            drawingPath,
            id,
            surface.isForeign ? undefined : surface.paint?.file,
          );
          await write(file, await pngOf(canvas));
          const paint = { ...surface.paint, file, width: canvas.width, height: canvas.height };
          return { id, surface, canvas, paint };
        }),
      );
      const paintOf = (id: string) => copies.find((copy) => copy.id === id)?.paint ?? surfaces.get(id)?.paint;
      const painted: MapDrawing = {
        ...drawing,
        layers: drawing.layers.map((layer) => ({ ...layer, paint: paintOf(layer.id) ?? layer.paint })),
      };
      function settle(): void {
        for (const { surface, canvas, paint } of copies)
          redraw(Object.assign(surface, { saved: canvas, paint, isForeign: false }));
      }
      return { painted, settle };
    },
  };
}
