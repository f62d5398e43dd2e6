/** A drawing as PNG. An SVG that is loaded as a picture fetches nothing, so its pictures and fonts go inside it. */
import { bridge } from "../../bridge/devadidov.ts";
import type { MapPin } from "../../store/rules/map-pins.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { paperColourOf, PICTURE_STAMP, type MapDrawing, type Size } from "../drawing/drawing.ts";
import { paintMapDrawing, type PaintContext } from "../picture/paint-drawing.ts";
import { FONT_STACKS } from "../picture/paint-items.ts";
import { paintPins } from "../picture/paint-pins.ts";
import { element, serialiseSvgElement, sheetAttributes, SVG_NAMESPACE } from "../picture/svg-element.ts";
import { normaliseMapNumbers } from "./drawing-file.ts";
import { startPngWorker } from "./png-packing.ts";
import { isPictureHidden, isWorldPath } from "./world-pictures.ts";

type ExportOptions = Pick<PaintContext, "imageHref" | "stampImageHref" | "paintHref"> & {
  pins?: readonly MapPin[] | undefined;
  fontFaces?: string;
};

/**
 * The sheet's attributes, the drawing and the pins all come from the same normalised drawing, so
 * they agree on its numbers. Later parts lie on top in SVG, which is why the pins come last.
 */
export function exportMapSvg(
  drawing: MapDrawing,
  { pins = [], fontFaces, ...hrefs }: ExportOptions = {},
): string {
  const exact = normaliseMapNumbers(drawing);
  const parts = [
    ...(fontFaces ? [element("style", {}, [fontFaces])] : []),
    ...paintMapDrawing(exact, hrefs),
    ...paintPins(exact, pins, paperColourOf(exact)),
  ];
  return [
    `<svg xmlns="${SVG_NAMESPACE}" ${sheetAttributes(exact)}>`,
    ...parts.map((part) => serialiseSvgElement(part, "  ")),
    "</svg>",
    "",
  ].join("\n");
}

/**
 * The canvas starts out blank. Another canvas can be passed as the size, as saving a layer's paint
 * does; only its measures are taken, not what is drawn on it.
 */
export function canvasOf({ width, height }: Size): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  // It is drawn to be read back, so the graphics card would only be a detour.
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("no drawing surface");
  return context;
}

/**
 * A canvas that may not be read makes toBlob throw, which rejects the promise and is logged; an
 * encoding that fails hands over null. Both end in the one error below.
 */
export async function pngOf(canvas: HTMLCanvasElement): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png")).catch(
    (error: unknown) => {
      console.warn("[tavro] map picture not encoded", error);
      return null;
    },
  );
  if (!blob) throw new Error("the picture could not be saved as PNG");
  return new Uint8Array(await blob.arrayBuffer());
}

/** For a picture that takes long. */
export interface DrawingWatch {
  /** How much is drawn, from 0 to 1. What then remains is to encode it. */
  onDrawn?: (share: number) => void;
  signal?: AbortSignal;
}

/** Drawn at a time, so that the window answers in between. */
const PIXELS_AT_ONCE = 4_000_000;

/**
 * The SVG is drawn band by band, and the worker puts the bands together. With a width of 8000 a
 * band has 500 rows, so a height of 1200 gives bands at 0, 500 and 1000, the last with 200 rows.
 */
export async function rasteriseSvg(
  text: string,
  width: number,
  height: number,
  { onDrawn, signal }: DrawingWatch = {},
): Promise<Uint8Array> {
  const address = URL.createObjectURL(new Blob([text], { type: "image/svg+xml;charset=utf-8" }));
  const worker = startPngWorker(signal);
  try {
    const picture = new Image();
    picture.src = address;
    await picture.decode().catch((cause: unknown) => {
      throw new Error("the picture could not be drawn", { cause });
    });
    // The worker makes its canvas from this message, so it must come before any band. Each ask is
    // awaited because the next one replaces the handler that takes the answer.
    await worker.ask({ width, height });
    const rows = Math.ceil(PIXELS_AT_ONCE / width);
    for (let top = 0; top < height; top += rows) {
      const canvas = new OffscreenCanvas(width, Math.min(rows, height - top));
      const context = canvas.getContext("2d", { willReadFrequently: true });
      if (!context) throw new Error("no drawing surface");
      // The whole picture is drawn shifted up by the rows already done; the canvas cuts off what
      // lies outside this band.
      context.drawImage(picture, 0, -top, width, height);
      const band = canvas.transferToImageBitmap();
      await worker.ask({ band, top }, [band]);
      // The last band may be shorter than the others: at a height of 1200, 1000 + 500 rows would
      // give 1.25 without the cap.
      onDrawn?.(Math.min(1, (top + rows) / height));
    }
    // Without the await, the finally block would end the worker before it had packed.
    return await worker.pack();
  } finally {
    worker.end();
    URL.revokeObjectURL(address);
  }
}

/** The sheet times `scale`, or as much of that as the longer edge allows. */
export function heldSize({ width, height }: Size, scale: number, longestEdge: number): Size {
  // The sides keep their ratio: 8192 by 100 at scale 1 with a limit of 4096 is halved to 4096 by
  // 50. The shorter side of a very thin sheet could round to 0, hence the lower bound of 1.
  const factor = Math.min(scale, longestEdge / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) };
}

function dataAddress(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () => resolve(reader.result as string));
    reader.addEventListener("error", () => reject(new Error("a picture could not be read")));
    reader.readAsDataURL(blob);
  });
}

/** A canvas on which HTML was drawn cannot be read any more, and drawing programs leave some in their files. */
function withoutHtml(svg: Uint8Array): Uint8Array {
  const text = new TextDecoder().decode(svg);
  if (!text.includes("foreignObject")) return svg;
  const file = new DOMParser().parseFromString(text, "image/svg+xml");
  // The list shrinks with each that goes.
  const parts = file.getElementsByTagNameNS("*", "foreignObject");
  while (parts[0]) parts[0].remove();
  return new TextEncoder().encode(new XMLSerializer().serializeToString(file));
}

async function embeddedPicture(path: string | undefined): Promise<string | undefined> {
  if (path === undefined || !isWorldPath(path)) return undefined;
  const bytes = await bridge().readAttachmentBytes(path);
  // The browser tells the other kinds by their first bytes.
  const isSvg = /\.svg$/i.test(path);
  const type = isSvg ? "image/svg+xml" : "image/png";
  return bytes ? dataAddress(new Blob([(isSvg ? withoutHtml(bytes) : bytes).slice()], { type })) : undefined;
}

async function embeddedFonts(): Promise<string> {
  const stacks = Object.values(FONT_STACKS).join();
  const faces = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .filter(({ style }) => stacks.includes(`'${style.getPropertyValue("font-family").replaceAll('"', "")}'`));
  const rules = faces.map(async ({ cssText, parentStyleSheet }) => {
    // The first value is the whole url(...) text to replace, the second the address inside it. A
    // relative address counts from its style sheet, or from the page when the sheet has no
    // address.
    const [source = "", file = ""] = /url\("([^"]+)"\)/.exec(cssText) ?? [];
    const font = await fetch(new URL(file, parentStyleSheet?.href ?? location.href));
    return cssText.replace(source, `url(${await dataAddress(await font.blob())})`);
  });
  return (await Promise.all(rules)).join("\n");
}

/**
 * The threshold is applied to stamps alone. Backing path, paint and pins are taken as handed in,
 * so the caller decides beforehand what of them may show.
 */
export interface PictureParts {
  /** What the picture may show. */
  threshold: SpoilerThreshold;
  backingPath: string | undefined;
  /** The painted ground of a layer, as a `data:` address. */
  paintHref: (layerTag: string) => string | undefined;
  pins?: readonly MapPin[];
}

export async function renderMapPng(
  drawing: MapDrawing,
  size: Size,
  { threshold, backingPath, paintHref, pins }: PictureParts,
  watch?: DrawingWatch,
): Promise<Uint8Array> {
  const files = drawing.layers
    .flatMap(({ items }) => items)
    .flatMap((item) =>
      item.kind === "stamp" && item.stamp.startsWith(PICTURE_STAMP)
        ? [item.stamp.slice(PICTURE_STAMP.length)]
        : [],
    )
    .filter((file) => !isPictureHidden(file, threshold));
  // The set has each stamp's file read once, however often it is stamped. All parts load side by
  // side, and one rejection fails the whole picture.
  const [fontFaces, imageHref, stamps] = await Promise.all([
    embeddedFonts(),
    drawing.base.kind === "image" ? embeddedPicture(backingPath) : undefined,
    Promise.all([...new Set(files)].map(async (file) => [file, await embeddedPicture(file)] as const)),
  ]);
  const hrefs = new Map(stamps);
  const text = exportMapSvg(drawing, {
    fontFaces,
    imageHref,
    paintHref,
    pins,
    // Undefined for a hidden stamp, which was filtered out above, and for one whose file is
    // missing.
    stampImageHref: (file) => hrefs.get(file),
  });
  return rasteriseSvg(text, size.width, size.height, watch);
}
