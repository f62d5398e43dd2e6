/** Whether a picture's first bytes are what its name promises. The sender, the service and the owner all ask this. */
import { extensionOf } from "../../../common/collab/proposal-files.ts";

/**
 * Bounds the decoding; an `<svg` that starts only after these bytes is not found.
 */
const SVG_HEAD_BYTES = 4096;

/**
 * `latin1` turns each character into one byte, so `\xff` is the byte ff. A file shorter than the
 * signature yields a shorter slice, which is never equal, so no length check is needed.
 */
const holds = (bytes: Uint8Array, at: number, ...signatures: string[]) =>
  signatures.some((signature) =>
    Buffer.from(signature, "latin1").equals(bytes.subarray(at, at + signature.length)),
  );
const isJpeg = (bytes: Uint8Array) => holds(bytes, 0, "\xff\xd8\xff");

/**
 * WebP has a four-byte length between its two marks, and AVIF begins with one, hence the offsets 8
 * and 4.
 */
const SIGNATURES = new Map<string, (bytes: Uint8Array) => boolean>([
  [".png", (bytes) => holds(bytes, 0, "\x89PNG\r\n\x1a\n")],
  [".jpg", isJpeg],
  [".jpeg", isJpeg],
  [".gif", (bytes) => holds(bytes, 0, "GIF87a", "GIF89a")],
  [".webp", (bytes) => holds(bytes, 0, "RIFF") && holds(bytes, 8, "WEBP")],
  [".avif", (bytes) => holds(bytes, 4, "ftypavif", "ftypavis")],
  [".pdf", (bytes) => holds(bytes, 0, "%PDF-")],
  [".svg", isSvg],
]);

export function stagedImageContentProblem(bytes: Uint8Array, filename: string): string | null {
  const extension = extensionOf(filename);
  const matches = SIGNATURES.get(extension);
  if (!matches) return "that is not a picture format Tavro accepts";
  if (matches(bytes)) return null;
  return `the file’s content is not a ${extension.slice(1).toUpperCase()} picture, whatever its name says`;
}

/** Step by step: as one regular expression, each further comment would double the time. */
function isSvg(bytes: Uint8Array): boolean {
  let rest = new TextDecoder().decode(bytes.subarray(0, SVG_HEAD_BYTES)).toLowerCase().trimStart();
  const skip = (opening: string, closing: string) => {
    // Searches behind the opening, so that `<!-->` does not close itself. Without a closing,
    // `rest` stays as it is and the answer is false, which ends the loop over comments.
    const end = rest.startsWith(opening) ? rest.indexOf(closing, opening.length) : -1;
    if (end >= 0) rest = rest.slice(end + closing.length).trimStart();
    return end >= 0;
  };
  skip("<?xml", ">");
  while (skip("<!--", "-->"));
  skip("<!doctype", ">");
  // The character after the name is required, so `<svgx>` does not pass.
  return /^<svg[\s>]/.test(rest);
}
