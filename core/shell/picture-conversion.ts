/**
 * Makes WebP pictures of bounded size with the decoder and encoder of the browser, so that no picture library is needed.
 * The work happens in a page that nobody sees and that can reach nothing; it is given bytes and gives bytes back.
 */
import type { Windows } from "../../runtime/index.ts";
import { createHiddenWorker } from "./hidden-worker.ts";

/** The longest side and the quality at which artwork is stored in a world. */
export const ARTWORK_MAX_EDGE = 1024;
export const ARTWORK_WEBP_QUALITY = 0.78;

export interface ConvertedPicture {
  /** The WebP file. */
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
  readonly originalWidth: number;
  readonly originalHeight: number;
}

/** Quality goes from 0 to 1. Rejects for bytes that are no picture. */
export type ConvertPictureToWebp = (
  bytes: Uint8Array,
  longestEdge: number,
  quality: number,
) => Promise<ConvertedPicture>;

interface PageAnswer extends Omit<ConvertedPicture, "bytes"> {
  readonly base64: string;
}

export function createPictureConverter(
  windows: Pick<Windows, "createHiddenPage">,
  patience?: () => number,
  onLate?: () => void,
): ConvertPictureToWebp {
  const converter = createHiddenWorker(windows, CONVERTER_PAGE, patience, onLate);
  return async (bytes, longestEdge, quality) => {
    const picture = Buffer.from(bytes).toString("base64");
    const answer = await converter("convertPicture", [picture, Number(longestEdge), Number(quality)]);
    const { base64, ...sizes } = answer as PageAnswer;
    return { bytes: Buffer.from(base64, "base64"), ...sizes };
  };
}

const CONVERTER_PAGE = `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; img-src blob: data:">
<script>
  async function convertPicture(base64, longestEdge, quality) {
    const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
    const picture = await createImageBitmap(new Blob([bytes]));
    const { width: originalWidth, height: originalHeight } = picture;
    const scale = Math.min(1, longestEdge / Math.max(originalWidth, originalHeight, 1));
    const width = Math.max(1, Math.round(originalWidth * scale));
    const height = Math.max(1, Math.round(originalHeight * scale));
    const canvas = new OffscreenCanvas(width, height);
    const pen = canvas.getContext("2d");
    pen.imageSmoothingEnabled = true;
    pen.imageSmoothingQuality = "high";
    pen.drawImage(picture, 0, 0, width, height);
    picture.close();
    const webp = await canvas.convertToBlob({ type: "image/webp", quality });
    if (webp.type !== "image/webp") throw new Error("webp unavailable");
    const encoded = new Uint8Array(await webp.arrayBuffer());
    let text = "";
    // A call takes only so many arguments.
    for (let at = 0; at < encoded.length; at += 32768)
      text += String.fromCharCode(...encoded.subarray(at, at + 32768));
    return { base64: btoa(text), width, height, originalWidth, originalHeight };
  }
</script>`;
