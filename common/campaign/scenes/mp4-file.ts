/** The length that an MP4 film declares in its movie header (ISO/IEC 14496-12). */
import {
  hasTextAt,
  MALFORMED,
  MOST_ELEMENTS,
  NOT_DECLARED,
  unsignedAt,
  type MediaDuration,
} from "./media-bytes.ts";

interface BoxBody {
  start: number;
  length: number;
}

/**
 * Looks through one level of boxes and does not go into them. Null means that the type was not
 * met, also when the limit on elements ends the walk.
 */
function findBox(bytes: Uint8Array, within: BoxBody, type: string): BoxBody | "malformed" | null {
  const end = within.start + within.length;
  for (let at = within.start, seen = 0; at < end && seen < MOST_ELEMENTS; seen += 1) {
    const declared = unsignedAt(bytes, at, 4);
    // A size of 1 says that a longer number follows the type, 0 that the box takes all that is left.
    const head = declared === 1 ? 16 : 8;
    const size = declared === 1 ? unsignedAt(bytes, at + 8, 8) : declared === 0 ? end - at : declared;
    // A size smaller than the box's own head could leave the walk standing still or give a body of
    // negative length.
    if (size === null || size < head || at + size > end) return "malformed";
    if (hasTextAt(bytes, at + 4, type)) return { start: at + head, length: size - head };
    at += size;
  }
  return null;
}

export function mp4Duration(bytes: Uint8Array): MediaDuration {
  let body: BoxBody = { start: 0, length: bytes.length };
  // The second search stays inside the body found by the first, so a movie header elsewhere does
  // not count.
  for (const type of ["moov", "mvhd"]) {
    const found = findBox(bytes, body, type);
    if (found === "malformed") return MALFORMED;
    if (!found) return NOT_DECLARED;
    body = found;
  }
  return mp4DeclaredDuration(bytes, body);
}

/** By the header's version. Offsets count from the body's start. */
const LAYOUTS = [
  { shortest: 20, scaleAt: 12, durationAt: 16, durationLength: 4 },
  { shortest: 32, scaleAt: 20, durationAt: 24, durationLength: 8 },
];

export function mp4DeclaredDuration(bytes: Uint8Array, { start, length }: BoxBody): MediaDuration {
  // The body's first byte is the version; one without a layout is malformed.
  const layout = LAYOUTS[bytes[start] ?? -1];
  if (!layout || length < layout.shortest) return MALFORMED;
  const durationAt = start + layout.durationAt;
  const scale = unsignedAt(bytes, start + layout.scaleAt, 4);
  const duration = unsignedAt(bytes, durationAt, layout.durationLength);
  // A scale of 0 would mean a division by zero. With 600 units a second, 45,000 units give 75,000
  // ms.
  if (!scale || duration === null) return MALFORMED;
  // Tested byte by byte, because eight bytes of 0xff are too large for a number to hold exactly.
  const isUnknown = bytes
    .subarray(durationAt, durationAt + layout.durationLength)
    .every((byte) => byte === 0xff);
  return isUnknown
    ? NOT_DECLARED
    : { ok: true, durationMs: (duration / scale) * 1000, precision: "declared" };
}
