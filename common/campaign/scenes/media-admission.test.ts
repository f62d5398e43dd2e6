/*
 * Checks how chosen media files are judged, from their raw bytes to the words shown for them.
 * Small helpers build the files in memory: text and numbers are flattened into bytes, wrapped in
 * sized boxes or elements, and put together as films and sounds. Each built file then goes through
 * admission and description and comes out as one short string, which a table of cases compares.
 * The same table cuts its files short at many lengths to see that an answer still comes. A second
 * test holds the bytes fixed and varies only the name.
 */
import { expect, test } from "vitest";

import { admitMedia, describeMediaAdmission } from "./media-admission.ts";

type Part = string | number[];
/**
 * Letters go in by character code, so an escape such as "\x89" becomes the single byte 0x89 and
 * not a UTF-8 pair.
 */
const bytes = (...parts: Part[]) =>
  parts.flatMap((part) =>
    typeof part === "string" ? Array.from(part, (letter) => letter.charCodeAt(0)) : part,
  );
const zeros = (count: number) => Array<number>(count).fill(0);
/**
 * Four bytes, highest first. Shifting without a sign turns -1 into four bytes of 0xff, which is
 * how the cases write an unknown length.
 */
const word = (value: number) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 255);
/**
 * A box's size counts its own eight bytes of size and type, so an empty box has size 8.
 */
const box = (type: string, ...body: Part[]) => bytes(word(bytes(...body).length + 8), type, ...body);
/**
 * The two boxes in front make the reader step over others before it reaches the movie header.
 */
const mp4 = (...header: Part[]) =>
  bytes(box("ftyp", "isom"), box("free"), box("moov", box("mvhd", ...header)));
/**
 * The size is a single byte with its top bit set, which serves bodies of up to 126 bytes; 127
 * would give 0xff, the mark of an unknown size.
 */
const element = (id: number[], ...body: Part[]) => bytes(id, [0x80 + bytes(...body).length], ...body);
const ebml = (docType: string) => element([0x1a, 0x45, 0xdf, 0xa3], element([0x42, 0x82], docType));
/** With a segment of unknown size, as a recorder writes it. */
const webm = (...info: Part[]) =>
  bytes(ebml("webm"), [0x18, 0x53, 0x80, 0x67, 0xff], element([0x15, 0x49, 0xa9, 0x66], ...info));
/** 128 kbit/s at 44,100 Hz: 417 bytes. */
const frame = (...body: Part[]) => bytes([0xff, 0xfb, 0x90, 0], ...body, zeros(417)).slice(0, 417);

/**
 * The name has no extension and plays no part in the result. The description's flag does not
 * narrow the admission's type, hence the test for a reason.
 */
function verdict(file: number[]): string {
  const admission = admitMedia(Uint8Array.from(file), "file");
  const view = describeMediaAdmission(admission, "file");
  return view.admitted
    ? `${view.facts.format} ${view.facts.duration}`.trim()
    : "reason" in admission
      ? admission.reason
      : "";
}

const UNKNOWN = "The file does not say how long it is.";
const DAMAGED = "Tavro could not read how long it is.";

// The lengths can be worked out by hand: 2,297 frames of 1,152 samples at 44,100 Hz last 60
// seconds, hence "1:00".
test.each<[string, number[], string]>([
  ["nothing", [], "empty"],
  ["three bytes of a JPEG", [0xff, 0xd8, 0xff], "too-short"],
  ["four", [0xff, 0xd8, 0xff, 0], "jpeg"],
  ["a PNG", bytes("\x89PNG\r\n\x1a\n"), "png"],
  ["the start of a GIF's mark", bytes("GIF87"), "unrecognised-bytes"],
  ["a WebP", bytes("RIFF....WEBP"), "webp"],
  ["a PDF", bytes("%PDF-1.7"), "not-approved-for-campaign-media"],
  ["an SVG", bytes('<?xml version="1.0"?>\n<svg xmlns="x">'), "text-format-not-byte-verifiable"],
  ["a photograph in a film's container", box("ftyp", "heic"), "unrecognised-bytes"],
  ["a film", mp4(zeros(12), word(600), word(45_000)), "mp4 1:15"],
  ["a long film", mp4([1], zeros(19), word(1), word(0), word(3661)), "mp4 1:01:01"],
  ["a film of unknown length", mp4(zeros(12), word(600), word(-1)), `mp4 ${UNKNOWN}`],
  ["the same in the long header", mp4([1], zeros(19), word(600), word(-1), word(-1)), `mp4 ${UNKNOWN}`],
  ["a film without a time scale", mp4(zeros(20)), `mp4 ${DAMAGED}`],
  ["a WebM", webm(element([0x44, 0x89], word(0x459c4000))), "webm 0:05"],
  [
    "one with its own scale",
    webm(element([0x2a, 0xd7, 0xb1], word(2_000_000)), element([0x44, 0x89], word(0x459c4000))),
    "webm 0:10",
  ],
  ["one without a length", webm(), `webm ${UNKNOWN}`],
  ["another kind of EBML", ebml("matroska"), "unrecognised-bytes"],
  [
    "a sound that counts its frames",
    bytes(frame(zeros(32), "Xing", word(1), word(2297)), frame()),
    "mp3 1:00",
  ],
  [
    "one that does not, behind a tag",
    bytes("ID3", [3, 0, 0, 0, 0, 0, 2, 0, 0], ...Array.from({ length: 77 }, () => frame())),
    "mp3 ~0:02",
  ],
  [
    "one with a second tag, which holds a cover",
    bytes("ID3", [3, 0, 0, 0, 0, 0, 0], "ID3", [3, 0, 0, 0, 0, 70, 0], zeros(70 * 128), frame(), frame()),
    "mp3 ~0:00",
  ],
  ["a tag longer than its file", bytes("ID3", [3, 0, 0, 0, 0, 9, 0], frame()), "truncated-container"],
  ["one frame by chance", bytes(frame(), "and then some text"), "unrecognised-bytes"],
])("%s", (_name, file, expected) => {
  expect(verdict(file)).toBe(expected);
  // Wherever a file is cut off, there is an answer.
  for (let length = 0; length < Math.min(file.length, 80); length += 1)
    expect(verdict(file.slice(0, length))).not.toBe("");
});

// The names cover the last of several dots, capital letters, a bare ".png" that counts as no
// extension, and an ending no format has.
test("the bytes decide, and a name that says otherwise is only remarked on", () => {
  const png = Uint8Array.from(bytes("\x89PNG\r\n\x1a\n"));
  const names = ["a.b.PNG", "a.jpg", ".png", "a.xyz"];
  expect(names.map((name) => admitMedia(png, name))).toMatchObject(
    ["agrees", "disagrees", "absent", "unknown-extension"].map((extension) => ({
      admitted: true,
      extension,
    })),
  );
});
