/**
 * Reads how many pixels a picture has from the first bytes of its file, by what the bytes say and not by the file's name.
 * Formats without a plain size in their header (SVG, PDF) answer null, like everything that is no picture.
 */
import { readBeginning } from "../../base/plain-files.ts";

/** Large notes, such as a camera's preview, can stand before the size of a JPEG. */
const HEADER_BYTES = 512 * 1024;

/** One gigabyte in memory. Canvases hold no larger one either. */
export const MOST_PIXELS = 16_384 * 16_384;

/** Width and height, as in "640x480". Never rejects. */
export async function readImageDimensions(absolutePath: string): Promise<string | null> {
  return dimensionsFromImageBytes(await readHeader(absolutePath));
}

/** How many pixels the browser would hold in memory for this file; null where the header does not tell. */
export async function readPixelCount(absolutePath: string): Promise<number | null> {
  return pixelCountOf(await readHeader(absolutePath));
}

/** Such a picture is decoded again for each of its frames, for as long as it is shown. Of a GIF, the header does not tell. */
export async function mayMove(absolutePath: string): Promise<boolean> {
  const header = await readHeader(absolutePath);
  if (png.matches(header)) return header.subarray(0, header.indexOf("IDAT")).includes("acTL");
  if (webp.matches(header)) return textAt(header, 12, 16) === "VP8X" && (header[20]! & 2) !== 0;
  return gif.matches(header) || textAt(header, 4, 12) === "ftypavis";
}

export function pixelCountOf(picture: Buffer): number | null {
  const size = sizeIn(picture, [...FORMATS, bmp, avif]);
  return size && size[0] * size[1];
}

/** Empty for a file that cannot be read. */
function readHeader(absolutePath: string): Promise<Buffer> {
  return readBeginning(absolutePath, HEADER_BYTES).catch(() => Buffer.alloc(0));
}

export function dimensionsFromImageBytes(bytes: Uint8Array): string | null {
  const header = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return sizeIn(header, FORMATS)?.join("x") ?? null;
}

function sizeIn(header: Buffer, formats: readonly PictureFormat[]): Size | null {
  const format = formats.find(({ matches }) => matches(header));
  const [width, height] = format?.measure(header) ?? [0, 0];
  return width > 0 && height > 0 ? [width, height] : null;
}

type Size = [width: number, height: number];

interface PictureFormat {
  matches: (header: Buffer) => boolean;
  measure: (header: Buffer) => Size | null;
}

const textAt = (header: Buffer, start: number, end: number) => header.toString("latin1", start, end);

const png: PictureFormat = {
  matches: (header) =>
    header.length >= 24 && textAt(header, 0, 4) === "\x89PNG" && textAt(header, 12, 16) === "IHDR",
  measure: (header) => [header.readUInt32BE(16), header.readUInt32BE(20)],
};

const gif: PictureFormat = {
  matches: (header) => header.length >= 10 && /^GIF8[79]a$/.test(textAt(header, 0, 6)),
  measure: (header) => [header.readUInt16LE(6), header.readUInt16LE(8)],
};

const jpeg: PictureFormat = {
  matches: (header) => header.length >= 4 && header.readUInt16BE(0) === 0xffd8,
  measure(header) {
    for (let at = 2; at + 9 < header.length;) {
      if (header[at] !== 0xff) return null;
      const marker = header[at + 1]!;
      if (marker === 0xff) at += 1;
      else if (hasNoLength(marker)) at += 2;
      else if (beginsFrame(marker)) return [header.readUInt16BE(at + 7), header.readUInt16BE(at + 5)];
      else at += 2 + header.readUInt16BE(at + 2);
    }
    return null;
  },
};

const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

/** The markers between them that begin no frame define tables or are kept for extensions. */
const beginsFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

const webp: PictureFormat = {
  matches: (header) =>
    header.length >= 30 && textAt(header, 0, 4) === "RIFF" && textAt(header, 8, 12) === "WEBP",
  measure(header) {
    switch (textAt(header, 12, 16)) {
      case "VP8X":
        return [header.readUIntLE(24, 3) + 1, header.readUIntLE(27, 3) + 1];
      case "VP8 ":
        return [header.readUInt16LE(26) & 0x3fff, header.readUInt16LE(28) & 0x3fff];
      case "VP8L": {
        const packed = header.readUInt32LE(21);
        return [(packed & 0x3fff) + 1, ((packed >>> 14) & 0x3fff) + 1];
      }
      default:
        return null;
    }
  },
};

// No entry tells the size of the next two, but the window draws them.

const OLD_BMP_HEADER = 12;

const bmp: PictureFormat = {
  matches: (header) => header.length >= 26 && textAt(header, 0, 2) === "BM",
  measure: (header) =>
    header.readUInt32LE(14) === OLD_BMP_HEADER
      ? [header.readUInt16LE(18), header.readUInt16LE(20)]
      : // Its rows may stand from the top down.
        [Math.abs(header.readInt32LE(18)), Math.abs(header.readInt32LE(22))],
};

/** Begins the note of a size: its length, its name and its version. */
const AVIF_SIZE = Buffer.from("\0\0\0\x14ispe\0\0\0\0", "latin1");

const avif: PictureFormat = {
  matches: (header) => textAt(header, 4, 8) === "ftyp",
  measure(header) {
    // The parts that a picture is put together from have sizes too.
    let largest: Size = [0, 0];
    for (let at = header.indexOf(AVIF_SIZE); at >= 0 && at + 20 <= header.length;) {
      const size: Size = [header.readUInt32BE(at + 12), header.readUInt32BE(at + 16)];
      if (size[0] * size[1] > largest[0] * largest[1]) largest = size;
      at = header.indexOf(AVIF_SIZE, at + 20);
    }
    return largest;
  },
};

const FORMATS: readonly PictureFormat[] = [png, gif, jpeg, webp];
