/** Reading inside a media file. A read that would run past the end answers null, never part of a value. */

export function hasTextAt(bytes: Uint8Array, at: number, text: string): boolean {
  for (let index = 0; index < text.length; index += 1) {
    if (bytes[at + index] !== text.charCodeAt(index)) return false;
  }
  return true;
}

/** Big-endian, of one to eight bytes. */
export function unsignedAt(bytes: Uint8Array, at: number, length: number): number | null {
  if (length < 1 || length > 8 || at + length > bytes.length) return null;
  return bytes.subarray(at, at + length).reduce((value, byte) => value * 256 + byte, 0);
}

export function floatAt(bytes: Uint8Array, at: number, length: number): number | null {
  if ((length !== 4 && length !== 8) || at + length > bytes.length) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset + at, length);
  return length === 4 ? view.getFloat32(0) : view.getFloat64(0);
}

/** No walk through a container visits more elements, whatever the file claims. */
export const MOST_ELEMENTS = 4096;

export type MediaDuration =
  | { ok: true; durationMs: number; precision: "declared" | "estimated" }
  | { ok: false; reason: "malformed-container" | "not-declared" };

export const MALFORMED: MediaDuration = { ok: false, reason: "malformed-container" };
export const NOT_DECLARED: MediaDuration = { ok: false, reason: "not-declared" };
