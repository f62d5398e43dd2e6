/** The audio source of a recording on this computer. The recorder is in the window; what it sends is checked here. */
import { CAPTURE_SAMPLE_RATE, MAX_CHUNK_MS } from "../../../common/capture/capture-wire.ts";
import {
  type CaptureSourceState,
  isLocalStream,
  LOCAL_LOBBY_ID,
  LOCAL_MICROPHONE_STREAM,
  LOCAL_STREAMS,
  type RecorderCommand,
} from "../../../common/capture/local-capture-wire.ts";
import type { Span } from "../../../common/capture/transcript.ts";
import { anyText, finiteNumber, flag, oneOf, record, where, wholeNumber } from "../../../common/readers.ts";
import type {
  CaptureAudioChunk,
  CaptureAudioSource,
  CaptureSourceGap,
  CaptureSourceParams,
} from "../engine/audio-source.ts";
import { captureListeners } from "../listeners.ts";

/** How far a chunk may run past the longest length, and its samples stray from its times. */
const CHUNK_SLACK_MS = 250;

const heard = {
  captureId: anyText,
  stream: oneOf(...LOCAL_STREAMS),
  startedAtMs: finiteNumber,
  endedAtMs: finiteNumber,
};
const lasts = ({ startedAtMs, endedAtMs }: Span) => startedAtMs >= 0 && endedAtMs > startedAtMs;
const readGap = where(record({ ...heard, reason: oneOf("overload", "error") }), lasts);
const readChunk = where(
  record({
    ...heard,
    seq: wholeNumber(1, Number.MAX_SAFE_INTEGER),
    samples: (value) => (value instanceof Int16Array && value.length > 0 ? value : undefined),
    sampleRate: oneOf(CAPTURE_SAMPLE_RATE),
    cutAtMaxLength: flag,
  }),
  lasts,
);

function parseLocalChunk(raw: unknown, maxChunkMs: number): CaptureAudioChunk | null {
  const read = readChunk(raw);
  if (!read) return null;
  const { stream, ...chunk } = read;
  const lengthMs = chunk.endedAtMs - chunk.startedAtMs;
  const audioMs = chunk.samples.length / (CAPTURE_SAMPLE_RATE / 1000);
  if (lengthMs > maxChunkMs + CHUNK_SLACK_MS || Math.abs(audioMs - lengthMs) > CHUNK_SLACK_MS) return null;
  return { ...chunk, userId: stream, localMicrophone: stream === LOCAL_MICROPHONE_STREAM };
}

/** What of the chunk was said before that moment, if anything. */
function cutAfter(chunk: CaptureAudioChunk, endMs: number): CaptureAudioChunk | null {
  if (chunk.endedAtMs <= endMs) return chunk;
  const samples = chunk.samples.subarray(
    0,
    Math.max(0, Math.round((endMs - chunk.startedAtMs) * (CAPTURE_SAMPLE_RATE / 1000))),
  );
  return samples.length > 0 ? { ...chunk, samples, endedAtMs: endMs } : null;
}

export class LocalCaptureSource implements CaptureAudioSource {
  private readonly command: (command: RecorderCommand) => boolean;
  private readonly chunks = captureListeners<[CaptureAudioChunk]>();
  private readonly gaps = captureListeners<[CaptureSourceGap]>();
  private readonly states = captureListeners<[string, CaptureSourceState]>();
  private readonly allowed = new Set<string>();
  private captureId: string | null = null;
  private maxChunkMs = MAX_CHUNK_MS;
  /** The recorder's clock runs from here: its start, or the order to start as long as it has not answered. */
  private activeSince = 0;
  /** On the recorder's clock. */
  private stoppedAtMs = Infinity;

  readonly onChunk = this.chunks.add;
  readonly onGap = this.gaps.add;
  readonly onState = this.states.add;

  /** `command` answers whether there was a recorder to send it to. */
  constructor(command: (command: RecorderCommand) => boolean) {
    this.command = command;
  }

  async start(
    lobbyId: string,
    captureId: string,
    { maxChunkMs, hangoverMs }: CaptureSourceParams,
  ): Promise<void> {
    if (lobbyId !== LOCAL_LOBBY_ID) throw new Error("local capture: not a local call");
    this.forget();
    this.captureId = captureId;
    this.maxChunkMs = maxChunkMs;
    this.activeSince = performance.now();
    if (!this.command({ kind: "start", captureId, maxChunkMs, hangoverMs }))
      queueMicrotask(() => this.recorderState(captureId, "failed"));
  }

  async allow(captureId: string, stream: string, on: boolean): Promise<void> {
    if (captureId !== this.captureId || !isLocalStream(stream)) return;
    if (on) this.allowed.add(stream);
    else this.allowed.delete(stream);
    this.command({ kind: "stream", captureId, stream, on });
  }

  async stop(captureId: string): Promise<void> {
    if (captureId !== this.captureId) return;
    this.stoppedAtMs = Math.min(this.stoppedAtMs, performance.now() - this.activeSince);
    this.command({ kind: "stop", captureId });
  }

  /** Answers whether the chunk was passed on. */
  deliver(raw: unknown): boolean {
    const chunk = parseLocalChunk(raw, this.maxChunkMs);
    if (chunk?.captureId !== this.captureId || !this.allowed.has(chunk.userId)) return false;
    // A busy page hears of the stop late, and may hand over what was said since.
    const heardInTime = cutAfter(chunk, this.stoppedAtMs);
    if (heardInTime) this.chunks.tell(heardInTime);
    return heardInTime !== null;
  }

  recorderGap(raw: unknown): void {
    const read = readGap(raw);
    if (read?.captureId !== this.captureId) return;
    const { stream, ...gap } = read;
    this.gaps.tell({ ...gap, userId: stream });
  }

  recorderState(captureId: unknown, word: unknown): void {
    const current = this.captureId;
    const state = oneOf("active", "stopped", "failed")(word);
    if (current === null || captureId !== current || !state) return;
    if (state === "active") this.activeSince = performance.now();
    else this.forget();
    this.states.tell(current, state);
  }

  /** The recorder died with its page. Without this the capture would go on, hear nothing, and say nothing of it. */
  recorderGone(): void {
    this.recorderState(this.captureId, "failed");
  }

  private forget(): void {
    this.allowed.clear();
    this.captureId = null;
    this.stoppedAtMs = Infinity;
  }
}
