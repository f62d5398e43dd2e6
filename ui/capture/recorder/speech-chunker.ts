/** Cuts running sound into pieces of speech: at a pause, or at the longest length that the speech model takes. */
import type { Span } from "../../../common/capture/transcript.ts";
import { FRAME_SAMPLES, joinSamples, levelOf, SAMPLES_PER_MS, toInt16 } from "../speech/samples.ts";

const SPEECH_LEVEL = 0.01;
/** The quiet before a word, which holds its first soft sound. */
const PRE_ROLL_FRAMES = 4800 / FRAME_SAMPLES;
/** Less is a click or a cough. */
const LEAST_SPEECH_SAMPLES = 4000;

export interface SpeechChunk extends Span {
  samples: Int16Array;
  cutAtMaxLength: boolean;
}

export interface ChunkLimits {
  maxChunkMs: number;
  hangoverMs: number;
}

interface OpenChunk {
  frames: Float32Array[];
  speech: number;
  quiet: number;
}

export class SpeechChunker {
  private readonly limits: ChunkLimits;
  /** In samples. It only grows. */
  private heard = 0;
  private pending: Float32Array = new Float32Array();
  private preRoll: Float32Array[] = [];
  private open: OpenChunk | null = null;

  constructor(limits: ChunkLimits) {
    this.limits = limits;
  }

  get heardMs(): number {
    return (this.heard + this.pending.length) / SAMPLES_PER_MS;
  }

  push(samples: Float32Array): SpeechChunk[] {
    const finished: SpeechChunk[] = [];
    this.pending = joinSamples([this.pending, samples]);
    while (this.pending.length >= FRAME_SAMPLES) {
      finished.push(...this.takeFrame(this.pending.slice(0, FRAME_SAMPLES)));
      this.pending = this.pending.subarray(FRAME_SAMPLES);
    }
    return finished;
  }

  /** Forgets all that it holds. The time goes on, by `skippedMs` more when sound was lost. */
  discard(skippedMs = 0): void {
    this.heard += this.pending.length + Math.round(skippedMs * SAMPLES_PER_MS);
    this.pending = new Float32Array();
    this.preRoll = [];
    this.open = null;
  }

  flush(): SpeechChunk[] {
    return this.finish({ cutAtMaxLength: false });
  }

  private takeFrame(frame: Float32Array): SpeechChunk[] {
    const isSpeech = levelOf(frame) > SPEECH_LEVEL;
    this.heard += FRAME_SAMPLES;
    if (!this.open && !isSpeech) {
      this.preRoll = [...this.preRoll, frame].slice(-PRE_ROLL_FRAMES);
      return [];
    }
    const open = (this.open ??= { frames: this.preRoll.splice(0), speech: 0, quiet: 0 });
    open.frames.push(frame);
    open.speech += isSpeech ? FRAME_SAMPLES : 0;
    open.quiet = isSpeech ? 0 : open.quiet + FRAME_SAMPLES;
    if (open.quiet >= this.limits.hangoverMs * SAMPLES_PER_MS) return this.flush();
    const isFull = (open.frames.length + 1) * FRAME_SAMPLES >= this.limits.maxChunkMs * SAMPLES_PER_MS;
    return isFull ? this.finish({ cutAtMaxLength: true }) : [];
  }

  private finish({ cutAtMaxLength }: { cutAtMaxLength: boolean }): SpeechChunk[] {
    const { open } = this;
    // Speech that runs on goes into the next chunk, with no hole and no overlap.
    this.open = cutAtMaxLength ? { frames: [], speech: 0, quiet: 0 } : null;
    if (!open || open.speech < LEAST_SPEECH_SAMPLES) return [];
    const samples = toInt16(joinSamples(open.frames));
    const endedAtMs = Math.round(this.heard / SAMPLES_PER_MS);
    return [{ startedAtMs: endedAtMs - samples.length / SAMPLES_PER_MS, endedAtMs, samples, cutAtMaxLength }];
  }
}
