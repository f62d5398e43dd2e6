/** The speech model runs in the window. This sends it one job and waits for that job's answer. */
import {
  CAPTURE_JOB_ID,
  type CaptureChunkMessage,
  HOST_FAILURES,
} from "../../../common/capture/capture-wire.ts";
import { MAX_SEGMENT_TEXT } from "../../../common/capture/transcript.ts";
import { anyText, matching, memberOf, oneOf, record, where } from "../../../common/readers.ts";

/** Enough for one thread of a slow computer to work through the longest chunk. */
const DEFAULT_TRANSCRIPTION_TIMEOUT_MS = 90_000;

export type TranscriptionOutcome =
  | { ok: true; text: string }
  | { ok: false; reason: (typeof HOST_FAILURES)[number] | "detached" | "timeout" };

export interface TranscriptionWorker {
  transcribe(job: CaptureChunkMessage): Promise<TranscriptionOutcome>;
}

export interface TranscriptionHostTransport {
  /** False when the window is gone. */
  send(message: CaptureChunkMessage): boolean;
}

const readJobId = matching(CAPTURE_JOB_ID);
const readText = record({ ok: oneOf(true), text: where(anyText, (text) => text.length <= MAX_SEGMENT_TEXT) });
const readFailure = record({ ok: oneOf(false), reason: oneOf(...HOST_FAILURES) });

export class RemoteTranscriptionWorker implements TranscriptionWorker {
  private transport: TranscriptionHostTransport | null = null;
  private readonly pending = new Map<string, (outcome: TranscriptionOutcome) => void>();
  private sent = 0;

  get attached(): boolean {
    return this.transport !== null;
  }

  attach(transport: TranscriptionHostTransport): void {
    this.detach();
    this.transport = transport;
  }

  detach(): void {
    this.transport = null;
    for (const settle of Array.from(this.pending.values())) settle({ ok: false, reason: "detached" });
  }

  transcribe(job: CaptureChunkMessage): Promise<TranscriptionOutcome> {
    // Every capture counts its jobs from 1. No id is used twice on the wire, or the late answer to an abandoned job
    // would put one conversation's words into the next.
    const jobId = `j${++this.sent}`;
    return new Promise((resolve) => {
      const settle = (outcome: TranscriptionOutcome) => {
        clearTimeout(timer);
        this.pending.delete(jobId);
        resolve(outcome);
      };
      const timer = setTimeout(settle, DEFAULT_TRANSCRIPTION_TIMEOUT_MS, {
        ok: false,
        reason: "timeout",
      } as const).unref();
      this.pending.set(jobId, settle);
      if (!this.trySending({ ...job, jobId })) settle({ ok: false, reason: "detached" });
    });
  }

  /** Answers whether the message settled a job. */
  deliver(raw: unknown): boolean {
    const settle = this.pending.get(readJobId(memberOf(raw, "jobId")) ?? "");
    const outcome = readText(raw) ?? readFailure(raw);
    if (!settle || !outcome) return false;
    settle(outcome);
    return true;
  }

  private trySending(message: CaptureChunkMessage): boolean {
    try {
      return this.transport?.send(message) ?? false;
    } catch {
      return false;
    }
  }
}
