/** The picture that the broker's stand-in draws for any description: a real WebP of one colour. */
import { createHash } from "node:crypto";

import type { PictureShape } from "../../common/ai/ai-call.ts";

const SIZES: Readonly<Record<PictureShape, readonly [width: number, height: number]>> = {
  portrait: [1024, 1536],
  square: [1024, 1024],
  landscape: [1536, 1024],
};

export function plainPicture(prompt: string, shape: PictureShape): Buffer {
  const [width, height] = SIZES[shape];
  const [red = 0, green = 0, blue = 0] = createHash("sha256").update(prompt).digest();
  const fields: (readonly [value: number, bits: number])[] = [
    [0x2f, 8],
    [width - 1, 14],
    [height - 1, 14],
    // No transparency, version 0, no transform, no colour cache, one set of codes.
    [0, 7],
    // Each of the five codes has a single symbol, so the pixels themselves take no bits.
    ...[green, red, blue, 255, 0].map((symbol) => [0b101 | (symbol << 3), 11] as const),
  ];
  const packed = fields.reduceRight((rest, [value, bits]) => (rest << BigInt(bits)) | BigInt(value), 0n);
  const image = Buffer.from(packed.toString(16).padStart(32, "0"), "hex").reverse();
  const head = Buffer.from("RIFF....WEBPVP8L....");
  head.writeUInt32LE(12 + image.length, 4);
  head.writeUInt32LE(image.length, 16);
  return Buffer.concat([head, image]);
}
