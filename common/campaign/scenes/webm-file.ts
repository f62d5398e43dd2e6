/** What a WebM film says of itself. It is EBML (RFC 8794): each element is an id, a size and a body. */
import {
  floatAt,
  MALFORMED,
  MOST_ELEMENTS,
  NOT_DECLARED,
  unsignedAt,
  type MediaDuration,
} from "./media-bytes.ts";

export const EBML_HEADER = 0x1a45dfa3;
const DOC_TYPE = 0x4282;
const SEGMENT = 0x18538067;
const INFO = 0x1549a966;
const TIMECODE_SCALE = 0x2ad7b1;
const DURATION = 0x4489;

interface Body {
  bodyAt: number;
  bodyEnd: number;
}

/** The zeros before the first one-bit say how many more bytes belong to the number. */
const lengthAt = (bytes: Uint8Array, at: number) => Math.clz32(bytes[at] ?? 0) - 23;

/** A size of null is one that the writer did not know. */
function elementAt(
  bytes: Uint8Array,
  at: number,
): { id: number; bodyAt: number; size: number | null } | null {
  // The length of an id or a size follows from its first byte: 0x1a has three leading zeros, so
  // clz32 gives 27 and the length is 4. A missing byte counts as 0 and gives 9, which the checks
  // on both lengths refuse.
  const idLength = lengthAt(bytes, at);
  const id = idLength > 4 ? null : unsignedAt(bytes, at, idLength);
  const sizeAt = at + idLength;
  const sizeLength = lengthAt(bytes, sizeAt);
  const bodyAt = sizeAt + sizeLength;
  if (id === null || sizeLength > 8 || bodyAt > bytes.length) return null;
  // The size drops its marker bit, whereas the id keeps it and so matches the constants above. One
  // byte 0x84 is masked with 0x7f and gives 4; the pair 0x40 0x02 gives 0 * 256 + 2 = 2.
  const valueBits = 0xff >> sizeLength;
  const first = bytes[sizeAt]! & valueBits;
  const rest = bytes.subarray(sizeAt + 1, bodyAt);
  // Unknown means that every value bit is set, as in the single byte 0xff, where `rest` is empty
  // and `every` holds.
  const isUnknown = first === valueBits && rest.every((byte) => byte === 0xff);
  return { id, bodyAt, size: isUnknown ? null : rest.reduce((size, byte) => size * 256 + byte, first) };
}

/** Ends with null at the first child that cannot be stepped over. */
function* childrenOf(bytes: Uint8Array, { bodyAt, bodyEnd }: Body) {
  // Reaching MOST_ELEMENTS ends the walk without a null, so callers see it as an ordinary end.
  for (let at = bodyAt, seen = 0; at < bodyEnd && seen < MOST_ELEMENTS; seen += 1) {
    const child = elementAt(bytes, at);
    if (!child || child.size === null || child.bodyAt + child.size > bodyEnd) {
      yield null;
      return;
    }
    yield { id: child.id, bodyAt: child.bodyAt, size: child.size };
    at = child.bodyAt + child.size;
  }
}

export function ebmlDocType(bytes: Uint8Array): string | null {
  const header = elementAt(bytes, 0);
  if (header?.id !== EBML_HEADER || header.size === null) return null;
  const bodyEnd = header.bodyAt + header.size;
  if (bodyEnd > bytes.length) return null;
  for (const child of childrenOf(bytes, { bodyAt: header.bodyAt, bodyEnd })) {
    // The null for a broken child has no id, so it is skipped here, the generator ends and the
    // answer is null.
    if (child?.id !== DOC_TYPE) continue;
    const body = bytes.subarray(child.bodyAt, child.bodyAt + child.size);
    // The text stops at the first zero byte, so padding after the name is not part of it.
    const end = body.indexOf(0);
    return Array.from(end < 0 ? body : body.subarray(0, end), (byte) => String.fromCharCode(byte)).join("");
  }
  return null;
}

export function findEbmlChild(
  bytes: Uint8Array,
  start: number,
  end: number,
  target: number,
): Body | "malformed" | null {
  for (let at = start, seen = 0; at < end && seen < MOST_ELEMENTS; seen += 1) {
    const child = elementAt(bytes, at);
    if (!child) return "malformed";
    const { id, bodyAt, size } = child;
    // A recording that was written as it ran never went back to fill its size in.
    if (size === null) return id === target ? { bodyAt, bodyEnd: end } : "malformed";
    // This comes before the match, so even the target is malformed when its body runs past `end`.
    if (bodyAt + size > end) return "malformed";
    if (id === target) return { bodyAt, bodyEnd: bodyAt + size };
    at = bodyAt + size;
  }
  return null;
}

export function webmDeclaredDuration(bytes: Uint8Array): MediaDuration {
  let body: Body = { bodyAt: 0, bodyEnd: bytes.length };
  // The first search starts at byte 0 and steps over the EBML header as a sibling of the Segment;
  // the second looks only inside the Segment.
  for (const id of [SEGMENT, INFO]) {
    const found = findEbmlChild(bytes, body.bodyAt, body.bodyEnd, id);
    if (found === "malformed") return MALFORMED;
    if (!found) return NOT_DECLARED;
    body = found;
  }
  // One tick is a millisecond unless the file gives its own scale.
  let nanosecondsPerTick = 1_000_000;
  let ticks: number | null = null;
  for (const child of childrenOf(bytes, body)) {
    if (!child) return MALFORMED;
    if (child.id === TIMECODE_SCALE) {
      nanosecondsPerTick = unsignedAt(bytes, child.bodyAt, child.size) ?? 0;
      if (nanosecondsPerTick <= 0) return MALFORMED;
    } else if (child.id === DURATION) {
      ticks = floatAt(bytes, child.bodyAt, child.size);
      if (ticks === null || !Number.isFinite(ticks) || ticks < 0) return MALFORMED;
    }
  }
  if (ticks === null) return NOT_DECLARED;
  // Computed after the loop, since the scale may follow the duration. With 5000 ticks of 500,000
  // nanoseconds the result is 2500 ms.
  return { ok: true, durationMs: (ticks * nanosecondsPerTick) / 1_000_000, precision: "declared" };
}
