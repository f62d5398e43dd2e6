/** The payload of an audio frame: the capture id behind its length, the fixed fields, the samples. All little-endian. */
import { frame, FRAME_KIND_AUDIO } from "./frames.ts";
import {
  type BridgeAudioChunk,
  CAPTURE_ID,
  DISCORD_AUDIO_MAX_CHUNK_MS,
  DISCORD_AUDIO_SAMPLE_RATE,
  DISCORD_BRIDGE_MAX_AUDIO_FRAME_BYTES,
  type Parsed,
} from "./protocol.ts";

/** Counted from the end of the capture id. */
const AT = { user: 0, seq: 8, start: 12, end: 16, rate: 20, count: 24, flags: 28, samples: 29 };
/**
 * The flag values are single bits, so one byte can carry both at once: 1 + 2 = 3.
 */
const LOCAL_MICROPHONE = 1;
const CUT_AT_MAX_LENGTH = 2;
/**
 * 28,000 ms is 28 seconds, and at 16,000 samples a second that makes 448,000 samples.
 */
const MAX_SAMPLES = (DISCORD_AUDIO_MAX_CHUNK_MS / 1000) * DISCORD_AUDIO_SAMPLE_RATE;

const no = (reason: string) => ({ ok: false, reason }) as const;

/**
 * Checks run from the outside in: whole size, capture id, fixed fields, then the sample count
 * against the bytes present. The sample array is made last, so a refused frame costs no such
 * allocation.
 */
export function parseAudioFrame(payload: Buffer): Parsed<BridgeAudioChunk> {
  if (payload.length > DISCORD_BRIDGE_MAX_AUDIO_FRAME_BYTES)
    return no("audio frame exceeds the protocol limit");
  if (payload.length === 0) return no("empty audio frame");
  const idLength = payload.readUInt8(0);
  if (idLength < 1 || idLength > 64) return no("audio frame with malformed capture id");
  // When the id claims more bytes than there are, subarray clamps and the rest comes out short,
  // which the next check refuses.
  const rest = payload.subarray(1 + idLength);
  // Must come before the fixed fields are read, since a Buffer read past the end throws instead of
  // giving a reason.
  if (rest.length < AT.samples) return no("truncated audio frame");
  // Latin-1 turns each byte into exactly one character, so the pattern judges every byte of the
  // id.
  const captureId = payload.toString("latin1", 1, 1 + idLength);
  if (!CAPTURE_ID.test(captureId)) return no("audio frame with malformed capture id");

  const user = rest.readBigUInt64LE(AT.user);
  const seq = rest.readUInt32LE(AT.seq);
  const startedAtMs = rest.readUInt32LE(AT.start);
  const endedAtMs = rest.readUInt32LE(AT.end);
  const sampleRate = rest.readUInt32LE(AT.rate);
  const count = rest.readUInt32LE(AT.count);
  const flags = rest.readUInt8(AT.flags);
  if (user === 0n) return no("audio frame without a user");
  if (seq === 0) return no("audio frame with malformed sequence");
  // Equal times pass; only an end before the start is refused.
  if (endedAtMs < startedAtMs) return no("audio frame with malformed times");
  if (sampleRate !== DISCORD_AUDIO_SAMPLE_RATE) return no("audio frame at an unexpected sample rate");
  if (flags > (LOCAL_MICROPHONE | CUT_AT_MAX_LENGTH)) return no("audio frame with unknown flags");
  // The length must match exactly, with no spare bytes: 3 samples need 29 + 6 = 35 bytes after the
  // id.
  if (rest.length !== AT.samples + 2 * count) return no("audio frame length does not match its sample count");
  if (count > MAX_SAMPLES) return no("audio chunk longer than the protocol maximum");

  // The samples are copied out one by one, so the result does not hold on to the payload's memory,
  // and an odd byte offset does not matter.
  const samples = new Int16Array(count);
  for (let index = 0; index < count; index++) samples[index] = rest.readInt16LE(AT.samples + 2 * index);
  const localMicrophone = (flags & LOCAL_MICROPHONE) !== 0;
  const cutAtMaxLength = (flags & CUT_AT_MAX_LENGTH) !== 0;
  // The user id is read as a bigint and handed on as decimal text, because a 64-bit id can be
  // larger than a number holds exactly.
  const heard = { captureId, userId: user.toString(), seq, startedAtMs, endedAtMs };
  return { ok: true, value: { ...heard, sampleRate, samples, localMicrophone, cutAtMaxLength } };
}

/** The bridge program's side: a whole frame, with its header. */
export function encodeAudioFrame(chunk: BridgeAudioChunk): Buffer {
  const id = Buffer.from(chunk.captureId, "latin1");
  const rest = Buffer.alloc(AT.samples + 2 * chunk.samples.length);
  rest.writeBigUInt64LE(BigInt(chunk.userId), AT.user);
  rest.writeUInt32LE(chunk.seq, AT.seq);
  rest.writeUInt32LE(chunk.startedAtMs, AT.start);
  rest.writeUInt32LE(chunk.endedAtMs, AT.end);
  rest.writeUInt32LE(chunk.sampleRate, AT.rate);
  rest.writeUInt32LE(chunk.samples.length, AT.count);
  const flags =
    (chunk.localMicrophone ? LOCAL_MICROPHONE : 0) | (chunk.cutAtMaxLength ? CUT_AT_MAX_LENGTH : 0);
  rest.writeUInt8(flags, AT.flags);
  chunk.samples.forEach((sample, index) => rest.writeInt16LE(sample, AT.samples + 2 * index));
  return frame(FRAME_KIND_AUDIO, Buffer.concat([Buffer.of(id.length), id, rest]));
}
