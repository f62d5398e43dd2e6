/** Sound as numbers: mono, and at 16 kHz once it has passed the down-sampler. */
import { CAPTURE_SAMPLE_RATE } from "../../../common/capture/capture-wire.ts";

export const SAMPLES_PER_MS = CAPTURE_SAMPLE_RATE / 1000;
export const FRAME_SAMPLES = 20 * SAMPLES_PER_MS;
/** Below the level at which the chunker hears speech, or real speech would vanish without a gap. */
const SILENCE_LEVEL = 0.005;

export const toFloat = (samples: Int16Array): Float32Array =>
  Float32Array.from(samples, (sample) => sample / 32_768);

export const toInt16 = (samples: Float32Array): Int16Array =>
  Int16Array.from(samples, (sample) => Math.round(Math.max(-1, Math.min(1, sample)) * 32_767));

/** The root of the mean square. */
export function levelOf(samples: Float32Array): number {
  return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(1, samples.length));
}

/** Given silence, a speech model invents words. */
export function isSilent(samples: Float32Array): boolean {
  for (let at = 0; at < samples.length; at += FRAME_SAMPLES) {
    if (levelOf(samples.subarray(at, at + FRAME_SAMPLES)) > SILENCE_LEVEL) return false;
  }
  return true;
}

export function joinSamples(pieces: readonly Float32Array[]): Float32Array {
  const joined = new Float32Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    joined.set(piece, at);
    at += piece.length;
  }
  return joined;
}
