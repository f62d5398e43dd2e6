/** The first frame of an MP3 file, and the length that follows from it. */
import { hasTextAt, MALFORMED, unsignedAt, type MediaDuration } from "./media-bytes.ts";

export interface MpegAudioFrame {
  at: number;
  bitrateKbps: number;
  sampleRateHz: number;
  samplesPerFrame: 1152 | 576;
  frameLength: number;
  mono: boolean;
  mpeg1: boolean;
}

const MPEG1_BITRATES = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];
const LOWER_BITRATES = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
/** By version: MPEG-2.5, reserved, MPEG-2, MPEG-1. */
const SAMPLE_RATES = [[11_025, 12_000, 8000], [], [22_050, 24_000, 16_000], [44_100, 48_000, 32_000]];
/** Some encoders leave padding between the tag and the sound. */
const LONGEST_GAP = 8192;

export const hasFrameSync = (bytes: Uint8Array, at: number): boolean =>
  bytes[at] === 0xff && ((bytes[at + 1] ?? 0) & 0xe0) === 0xe0;

export function readMpegAudioFrameHeader(bytes: Uint8Array, at: number): MpegAudioFrame | null {
  if (at + 4 > bytes.length || !hasFrameSync(bytes, at)) return null;
  const [, second = 0, third = 0, fourth = 0] = bytes.subarray(at, at + 4);
  const version = (second >> 3) & 3;
  const mpeg1 = version === 3;
  const isLayerThree = ((second >> 1) & 3) === 1;
  const bitrateKbps = (mpeg1 ? MPEG1_BITRATES : LOWER_BITRATES)[third >> 4];
  const sampleRateHz = SAMPLE_RATES[version]?.[(third >> 2) & 3];
  if (!isLayerThree || !bitrateKbps || !sampleRateHz) return null;
  const samplesPerFrame = mpeg1 ? 1152 : 576;
  const frameLength = Math.floor((samplesPerFrame * bitrateKbps * 125) / sampleRateHz) + ((third >> 1) & 1);
  return { at, bitrateKbps, sampleRateHz, samplesPerFrame, frameLength, mono: fourth >> 6 === 3, mpeg1 };
}

/** Four bytes look like a header by chance, so the next frame must stand where this one says it ends. */
function checkedFrame(bytes: Uint8Array, at: number): MpegAudioFrame | null {
  const frame = readMpegAudioFrameHeader(bytes, at);
  if (!frame) return null;
  const next = at + frame.frameLength;
  const isLast = next + 4 > bytes.length || hasTextAt(bytes, next, "TAG");
  return isLast || readMpegAudioFrameHeader(bytes, next) ? frame : null;
}

export function firstMp3Frame(bytes: Uint8Array): MpegAudioFrame | "truncated" | null {
  if (!hasTextAt(bytes, 0, "ID3")) return checkedFrame(bytes, 0);
  let start = 0;
  // Some programs put a tag of their own before the one that is there.
  while (hasTextAt(bytes, start, "ID3")) {
    const head = bytes.subarray(start, start + 10);
    if (head.length < 10) return "truncated";
    // The tag's size uses seven bits of each byte and leaves out its head and its foot.
    const size = head.subarray(6).reduce((sum, byte) => sum * 128 + (byte & 0x7f), 0);
    start += 10 + size + (head[5]! & 0x10 ? 10 : 0);
  }
  if (start > bytes.length) return "truncated";
  for (let at = start; at < Math.min(bytes.length, start + LONGEST_GAP); at += 1) {
    const frame = checkedFrame(bytes, at);
    if (frame) return frame;
  }
  return null;
}

export function mp3Duration(bytes: Uint8Array): MediaDuration {
  const frame = firstMp3Frame(bytes);
  if (!frame || frame === "truncated") return MALFORMED;
  const sideInformation = frame.mpeg1 ? (frame.mono ? 17 : 32) : frame.mono ? 9 : 17;
  const tagAt = frame.at + 4 + sideInformation;
  const isTagged = hasTextAt(bytes, tagAt, "Xing") || hasTextAt(bytes, tagAt, "Info");
  const frames =
    isTagged && (unsignedAt(bytes, tagAt + 4, 4) ?? 0) & 1 ? unsignedAt(bytes, tagAt + 8, 4) : null;
  return frames
    ? {
        ok: true,
        durationMs: (frames * frame.samplesPerFrame * 1000) / frame.sampleRateHz,
        precision: "declared",
      }
    : { ok: true, durationMs: ((bytes.length - frame.at) * 8) / frame.bitrateKbps, precision: "estimated" };
}
