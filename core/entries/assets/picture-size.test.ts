/*
 * Feeds hand-built headers to the two pure readers of picture sizes, so no file is needed. Small
 * helpers put the bytes together, and zeros pad a header where a format asks for a least length.
 */
import { expect, test } from "vitest";

import { dimensionsFromImageBytes, pixelCountOf } from "./picture-size.ts";

const ascii = (text: string) => [...Buffer.from(text, "latin1")];
const zeros = (count: number) => Array<number>(count).fill(0);
const u32 = (number: number) => [number >>> 24, (number >>> 16) & 255, (number >>> 8) & 255, number & 255];

const png = (width: number, height: number) => [
  ...ascii("\x89PNG\r\n\x1a\n"),
  ...u32(13),
  ...ascii("IHDR"),
  ...u32(width),
  ...u32(height),
];
/**
 * The length of 4 counts its own two bytes, so the reader skips six bytes with the marker.
 */
const TABLE = [0xff, 0xc4, 0, 4, 1, 2];
/**
 * Height comes before width: 0x01e0 is 480 and 0x0280 is 640.
 */
const FRAME = [0, 17, 8, 0x01, 0xe0, 0x02, 0x80];
/** A table first, whose marker lies among those of frames; then the frame. */
const jpeg = (frame: number) => [0xff, 0xd8, ...TABLE, 0xff, 0xff, frame, ...FRAME, ...zeros(8)];
const webp = (kind: string, bytes: readonly number[]) => [
  ...ascii("RIFF"),
  ...zeros(4),
  ...ascii(`WEBP${kind}`),
  ...bytes,
  ...zeros(12),
];

// WebP packs its sides in three ways. VP8X and VP8L store them less one, so 0x031f is 799 and
// means 800; in VP8 the top two bits are masked off, so 0x4320 gives 800.
test.each([
  ["a PNG of one pixel", png(1, 1), "1x1"],
  ["a PNG without width", png(0, 5), null],
  ["a GIF", [...ascii("GIF89a"), 0x2c, 1, 0x0a, 0], "300x10"],
  ["another GIF version", [...ascii("GIF90a"), 1, 0, 1, 0], null],
  ["a baseline JPEG", jpeg(0xc0), "640x480"],
  ["a progressive JPEG", jpeg(0xc2), "640x480"],
  ["a JPEG that ends before its frame", jpeg(0xc0).slice(0, 12), null],
  ["an extended WebP", webp("VP8X", [...zeros(8), 0x1f, 3, 0, 0x57, 2, 0]), "800x600"],
  ["a lossy WebP", webp("VP8 ", [...zeros(10), 0x20, 0x43, 0x58, 0x42]), "800x600"],
  ["a lossless WebP", webp("VP8L", [...zeros(4), 0x2f, 0x1f, 0xc3, 0x95, 0]), "800x600"],
  ["an AVIF", [...zeros(4), ...ascii("ftypavif"), ...zeros(30)], null],
  ["nothing", [], null],
])("%s", (_what, bytes, size) => {
  expect(dimensionsFromImageBytes(Uint8Array.from(bytes))).toBe(size);
});

const sizeNote = (width: number, height: number) => [
  ...u32(20),
  ...ascii("ispe"),
  ...zeros(4),
  ...u32(width),
  ...u32(height),
];

// 0xfffffff6 is -10 as a signed number, so 100 x 10 makes 1000.
test.each([
  ["a BMP whose rows stand from the top down", [40, 0, 0, 0, 100, 0, 0, 0, 0xf6, 0xff, 0xff, 0xff], 1000],
  ["an old BMP", [12, 0, 0, 0, 100, 0, 10, 0, 1, 0, 24, 0], 1000],
])("%s counts its pixels", (_what, header, pixels) => {
  expect(pixelCountOf(Buffer.from([...ascii("BM"), ...zeros(12), ...header]))).toBe(pixels);
});

test("an AVIF counts the pixels of the whole, not of its parts", () => {
  // The largest stands in the middle, so taking the first or last would fail.
  const notes = [...sizeNote(512, 512), ...sizeNote(16_000, 15_000), ...sizeNote(160, 150)];
  const picture = Buffer.from([...u32(32), ...ascii("ftypavif"), ...zeros(20), ...notes]);
  expect(pixelCountOf(picture)).toBe(240_000_000);
});
