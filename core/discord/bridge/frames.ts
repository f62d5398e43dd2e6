/** The bridge program's output: one byte of kind, four of length, then the payload. */
import { DISCORD_BRIDGE_MAX_AUDIO_FRAME_BYTES, DISCORD_BRIDGE_MAX_JSON_FRAME_BYTES } from "./protocol.ts";

const DISCORD_BRIDGE_FRAME_HEADER_BYTES = 5;
export const FRAME_KIND_JSON = 1;
export const FRAME_KIND_AUDIO = 2;

export type Frame =
  | { kind: "json"; text: string }
  | { kind: "audio"; payload: Buffer }
  | { kind: "violation"; reason: string };

/** One for each process. After a violation nobody knows where a frame begins, so it decodes nothing more. */
export class FrameDecoder {
  #held: Buffer = Buffer.alloc(0);
  #isBroken = false;

  /** The bytes of an unfinished frame. */
  get pending(): number {
    return this.#held.length;
  }

  push(bytes: Uint8Array): Frame[] {
    if (this.#isBroken) return [];
    const frames: Frame[] = [];
    let held = Buffer.concat([this.#held, bytes]);
    while (held.length >= DISCORD_BRIDGE_FRAME_HEADER_BYTES) {
      const [kind, length] = [held.readUInt8(0), held.readUInt32LE(1)];
      const reason = violationOf(kind, length);
      if (reason) {
        this.#isBroken = true;
        this.#held = Buffer.alloc(0);
        return [...frames, { kind: "violation", reason }];
      }
      const end = DISCORD_BRIDGE_FRAME_HEADER_BYTES + length;
      if (held.length < end) break;
      const payload = held.subarray(DISCORD_BRIDGE_FRAME_HEADER_BYTES, end);
      frames.push(
        kind === FRAME_KIND_JSON
          ? { kind: "json", text: payload.toString("utf8") }
          : { kind: "audio", payload: Buffer.from(payload) },
      );
      held = held.subarray(end);
    }
    // Even an empty view would keep somebody's voice in memory.
    this.#held = frames.length > 0 ? Buffer.from(held) : held;
    return frames;
  }
}

function violationOf(kind: number, length: number): string | null {
  if (kind === FRAME_KIND_JSON)
    return length > DISCORD_BRIDGE_MAX_JSON_FRAME_BYTES ? "oversized JSON frame" : null;
  if (kind !== FRAME_KIND_AUDIO) return "unknown frame kind";
  return length > DISCORD_BRIDGE_MAX_AUDIO_FRAME_BYTES ? "oversized audio frame" : null;
}

/** This and the next are the bridge program's side, for whatever stands in for it. */
export function frame(kind: number, payload: Uint8Array): Buffer {
  const header = Buffer.alloc(DISCORD_BRIDGE_FRAME_HEADER_BYTES);
  header.writeUInt8(kind, 0);
  header.writeUInt32LE(payload.length, 1);
  return Buffer.concat([header, payload]);
}

export function encodeJsonFrame(message: unknown): Buffer {
  return frame(FRAME_KIND_JSON, Buffer.from(JSON.stringify(message)));
}
