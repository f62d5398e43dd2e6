/**
 * The only place where the core holds audio. A chunk leaves it as text, as a gap, or unheard. It is bounded by audio
 * time, and drops the oldest first, so that the transcript stays near the present.
 */
import {
  DEFAULT_MAX_QUEUED_AUDIO_MS,
  type TranscriptionQueueStats,
} from "../../../common/capture/capture-wire.ts";
import type { Span } from "../../../common/capture/transcript.ts";
import type { CaptureAudioChunk } from "./audio-source.ts";
import type { CaptureVerdict, HostSpan } from "./product-seams.ts";
import type { TranscriptionOutcome, TranscriptionWorker } from "./remote-transcription-worker.ts";

const MAX_TRANSCRIPTION_WINDOW = 4;
/** Chunks too short to count as audio time could otherwise fill it without end. */
const MAX_QUEUED_CHUNKS = 1024;

export interface QueuedChunkFacts extends Span, HostSpan {
  userId: string;
  seq: number;
  localMicrophone: boolean;
  audioMs: number;
  /** The participants whose consent admitted it. */
  refs: readonly string[];
}

export interface TranscriptionQueueOptions {
  worker: TranscriptionWorker;
  /** Milliseconds since the capture began. */
  nowMs: () => number;
  maxQueuedMs?: number | undefined;
  /** Jobs in flight at once. */
  window?: number | undefined;
  onText: (facts: QueuedChunkFacts, text: string) => void;
  onGap: (facts: QueuedChunkFacts, reason: "backlog" | "transcription-failed") => void;
  onChange: () => void;
}

interface QueuedCaptureChunk {
  facts: QueuedChunkFacts;
  samples: Int16Array;
  sampleRate: number;
  held: boolean;
}

interface Job {
  facts: QueuedChunkFacts;
  /** A job cannot be called back from the window. Its words are thrown away when they come. */
  isDropped: boolean;
}

export class TranscriptionQueue {
  private readonly options: TranscriptionQueueOptions;
  private readonly maxQueuedMs: number;
  private readonly window: number;
  private waiting: QueuedCaptureChunk[] = [];
  private readonly inFlight = new Set<Job>();
  private drained: (() => void)[] = [];
  private nextJob = 1;
  private isClosed = false;

  constructor(options: TranscriptionQueueOptions) {
    const { maxQueuedMs = DEFAULT_MAX_QUEUED_AUDIO_MS, window = 1 } = options;
    if (!Number.isInteger(window) || window < 1 || window > MAX_TRANSCRIPTION_WINDOW)
      throw new RangeError("transcription window must be 1..4");
    if (!(maxQueuedMs >= 1000)) throw new RangeError("maxQueuedMs must be at least 1 s");
    this.options = options;
    this.maxQueuedMs = maxQueuedMs;
    this.window = window;
  }

  get idle(): boolean {
    return this.waiting.length === 0 && this.inFlight.size === 0;
  }

  get holding(): boolean {
    return this.waiting.some(({ held }) => held);
  }

  get stats(): TranscriptionQueueStats {
    const oldestEnd = Math.min(...[...this.inFlight, ...this.waiting].map(({ facts }) => facts.endedAtMs));
    return {
      queuedChunks: this.waiting.length,
      heldChunks: this.waiting.filter(({ held }) => held).length,
      queuedAudioMs: this.queuedAudioMs,
      maxQueuedAudioMs: this.maxQueuedMs,
      inFlight: this.inFlight.size,
      behindRealTimeMs: Math.max(0, this.options.nowMs() - oldestEnd),
    };
  }

  /** With `heldFor`, the chunk waits until `reconsider` releases it. */
  push(chunk: CaptureAudioChunk, heldFor?: HostSpan & { refs: readonly string[] }): void {
    if (this.isClosed) return;
    const { userId, seq, startedAtMs, endedAtMs, localMicrophone, samples, sampleRate } = chunk;
    const audioMs = sampleRate > 0 ? Math.round((samples.length / sampleRate) * 1000) : 0;
    const admission = heldFor ?? { hostStartMs: startedAtMs, hostEndMs: endedAtMs, refs: [] };
    const facts = { userId, seq, startedAtMs, endedAtMs, localMicrophone, audioMs, ...admission };
    this.waiting.push({ facts, samples, sampleRate, held: heldFor !== undefined });
    while (
      this.waiting.length > 1 &&
      (this.queuedAudioMs > this.maxQueuedMs || this.waiting.length > MAX_QUEUED_CHUNKS)
    ) {
      const oldest = this.waiting.shift();
      if (oldest) this.options.onGap(oldest.facts, "backlog");
    }
    this.moveOn();
  }

  /** Everything of one stream that ended after the cutoff, on the host's clock. The caller records the gap. */
  discardUser(userId: string, cutoffMs = -Infinity): QueuedChunkFacts[] {
    const isGone = ({ facts }: { facts: QueuedChunkFacts }) =>
      facts.userId === userId && facts.hostEndMs > cutoffMs;
    const jobs = [...this.inFlight].filter((job) => !job.isDropped && isGone(job));
    for (const job of jobs) job.isDropped = true;
    const discarded = [...jobs, ...this.waiting.filter(isGone)].map(({ facts }) => facts);
    this.waiting = this.waiting.filter((chunk) => !isGone(chunk));
    if (discarded.length > 0) this.moveOn();
    return discarded;
  }

  /** Asks once for each held chunk, and answers those that were discarded. */
  reconsider(verdictOn: (facts: QueuedChunkFacts) => CaptureVerdict): QueuedChunkFacts[] {
    const discarded = new Set<QueuedCaptureChunk>();
    let hasChanged = false;
    for (const chunk of this.waiting.filter(({ held }) => held)) {
      const verdict = verdictOn(chunk.facts);
      if (verdict === "release") chunk.held = false;
      if (verdict === "discard") discarded.add(chunk);
      hasChanged ||= verdict !== "hold";
    }
    this.waiting = this.waiting.filter((chunk) => !discarded.has(chunk));
    if (hasChanged) this.moveOn();
    return [...discarded].map(({ facts }) => facts);
  }

  /** Closes for good, and answers what was lost by it. */
  abort(): QueuedChunkFacts[] {
    const lost = [...[...this.inFlight].filter((job) => !job.isDropped), ...this.waiting].map(
      ({ facts }) => facts,
    );
    this.isClosed = true;
    this.waiting = [];
    this.inFlight.clear();
    this.moveOn();
    return lost;
  }

  drain(): Promise<void> {
    return this.idle ? Promise.resolve() : new Promise((resolve) => this.drained.push(resolve));
  }

  private get queuedAudioMs(): number {
    return this.waiting.reduce((total, { facts }) => total + facts.audioMs, 0);
  }

  private moveOn(): void {
    while (this.inFlight.size < this.window) {
      const next = this.waiting.find(({ held }) => !held);
      if (!next) break;
      this.waiting = this.waiting.filter((chunk) => chunk !== next);
      const job = { facts: next.facts, isDropped: false };
      this.inFlight.add(job);
      void this.send(next).then((outcome) => this.take(job, outcome));
    }
    if (this.idle) for (const resolve of this.drained.splice(0)) resolve();
    this.options.onChange();
  }

  private async send({ sampleRate, samples }: QueuedCaptureChunk): Promise<TranscriptionOutcome> {
    try {
      return await this.options.worker.transcribe({ jobId: `j${this.nextJob++}`, sampleRate, samples });
    } catch {
      return { ok: false, reason: "failed" };
    }
  }

  private take(job: Job, outcome: TranscriptionOutcome): void {
    if (!this.inFlight.delete(job)) return;
    if (!job.isDropped) {
      if (outcome.ok && outcome.text.trim() !== "") this.options.onText(job.facts, outcome.text.trim());
      if (!outcome.ok && outcome.reason !== "silent") this.options.onGap(job.facts, "transcription-failed");
    }
    this.moveOn();
  }
}
