/**
 * The one capture of this process, whichever product it is for.
 *
 * - It is never implied: only a host's start, which passes every check, leaves an idle state.
 * - Nobody is transcribed without their own consent (`consent-enforcement.ts`), and every loss becomes a gap.
 * - Audio reaches no file and no log. It lives in the queue until it is text or is dropped.
 * - It ends with its call, and never follows audio into another.
 */
import { randomUUID } from "node:crypto";

import { type CaptureState, isListening } from "../../../common/capture/capture-states.ts";
import {
  CAPTURE_NOTICE_TEXT,
  CAPTURE_REFUSAL_MESSAGES,
  type CaptureNotice,
  type CaptureRefusal,
  type CaptureRefusalReason,
  type CaptureStartResult,
  MAX_CHUNK_MS,
  NOT_CAPTURING,
  RESTING_CAPTURE_STATUS,
  type SessionCaptureStatus,
} from "../../../common/capture/capture-wire.ts";
import type { CaptureSourceState } from "../../../common/capture/local-capture-wire.ts";
import type { DictationInstallStatus } from "../../../common/capture/speech-model.ts";
import type { EndStatus } from "../../../common/capture/transcript.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { captureListeners } from "../listeners.ts";
import { TRANSCRIPT_FORMAT_VERSION } from "../transcripts/transcript-format.ts";
import { transcriptPath } from "../transcripts/transcript-store.ts";
import { TranscriptWriter } from "../transcripts/transcript-writer.ts";
import type { CaptureAudioSource, CaptureSourceParams } from "./audio-source.ts";
import { CaptureStateMachine } from "./capture-state-machine.ts";
import { ConsentEnforcement } from "./consent-enforcement.ts";
import type { CaptureContext, CaptureSeams } from "./product-seams.ts";
import type { TranscriptionWorker } from "./remote-transcription-worker.ts";
import { RunningTranscript } from "./running-transcript.ts";
import { TranscriptionQueue } from "./transcription-queue.ts";

const DEFAULT_SOURCE_PARAMS: CaptureSourceParams = {
  maxChunkMs: MAX_CHUNK_MS,
  hangoverMs: 700,
  maxQueuedMs: 30_000,
};
/** A campaign is recorded by the page, which may be busy and hands over its last words late. The call's bridge never is. */
const STOP_CONFIRM_MS = { campaign: 30_000, "vodeziz-eviz": 3000 };

const SOURCE_LOST = {
  campaign: "Tavro no longer hears your microphone. What was transcribed so far is kept.",
  "vodeziz-eviz": "The voice call stopped delivering audio. What was transcribed so far is kept.",
};
const DISK_LOST =
  "Tavro could not keep writing the transcript to this world’s folder. What was written is kept.";

export interface SessionCaptureDeps extends CaptureSeams {
  source: CaptureAudioSource;
  worker: TranscriptionWorker;
  modelState: () => Promise<DictationInstallStatus["state"]>;
  transcriberAttached: () => boolean;
  /** Never steps, so that audio and consent can be compared on it. */
  now: () => number;
  /** For dates. `now` may not count the hours that the computer slept. */
  wallClock?: () => number;
}

interface CaptureRun {
  captureId: string;
  context: CaptureContext;
  startedAt: string;
  /** Milliseconds since the capture began. */
  elapsed: () => number;
  transcript: RunningTranscript;
  queue: TranscriptionQueue;
  consent: ConsentEnforcement;
  removers: (() => void)[];
  /** Set while a stop waits for the source. */
  sourceStopped?: (outcome: "confirmed" | "unconfirmed") => void;
  finished: boolean;
}

export class SessionCaptureService {
  private readonly deps: SessionCaptureDeps;
  private readonly listeners = captureListeners<[SessionCaptureStatus]>();
  private readonly machine = new CaptureStateMachine(() => this.emit());
  /** The running capture, or else the last one, finished. */
  private run: CaptureRun | null = null;
  private closed: Promise<void> = Promise.resolve();
  private isClosing = false;
  private refusal: CaptureRefusal | null = null;
  private error: string | null = null;

  readonly onStatus = this.listeners.add;

  constructor(deps: SessionCaptureDeps) {
    this.deps = deps;
    deps.source.onChunk((chunk) => {
      if (this.machine.isCapturing) this.running(chunk.captureId)?.consent.takeChunk(chunk);
    });
    deps.source.onGap((gap) => {
      this.running(gap.captureId)?.consent.takeGap(gap);
      this.emit();
    });
    deps.source.onState((captureId, state) => this.hearSource(captureId, state));
  }

  get state(): CaptureState {
    return this.machine.state;
  }

  /** The transcript that is being recorded. */
  get recording(): RunningTranscript | null {
    return this.live?.transcript ?? null;
  }

  get recordedFor(): CaptureContext | null {
    return this.live?.context ?? null;
  }

  /** Whether ending the process now would leave a transcript without its end. */
  get holdsOpenTranscript(): boolean {
    return this.live !== null || this.isClosing;
  }

  get status(): SessionCaptureStatus {
    const { run, live, state, notice, refusal, error } = this;
    return {
      ...RESTING_CAPTURE_STATUS,
      state,
      notice,
      refusal,
      error,
      ...(run && {
        captureId: run.captureId,
        product: run.context.product,
        contextId: run.context.contextId,
        startedAt: run.startedAt,
        segmentCount: run.transcript.segmentCount,
        gapCount: run.transcript.gapCount,
      }),
      ...(live && {
        participants: live.consent.participants(),
        backlog: live.queue.stats,
        paused: live.consent.paused,
      }),
    };
  }

  /** Resolves once the last capture's end is on the disk. */
  whenClosed(): Promise<void> {
    return this.closed;
  }

  async start(): Promise<CaptureStartResult> {
    if (!this.machine.isIdle) return this.refused("busy");
    this.refusal = null;
    this.error = null;
    this.machine.transition("preparing");
    // The last capture's closing ends an announcement, and must not end the one that we are about to make.
    await this.closed;

    const prepared = await this.prepare();
    if (typeof prepared === "string") {
      this.refusal = refusalOf(prepared);
      this.machine.transition("off");
      return this.refused(prepared);
    }
    const { run, lobbyId } = prepared;
    const { consent, directory, confirmation } = run.context;
    this.run = run;
    run.removers.push(
      consent.onDecision((decision) => run.consent.decide(decision)),
      directory.onChange(() => run.consent.sync()),
    );
    if (confirmation) run.removers.push(confirmation.onChange(() => run.consent.confirmationChanged()));
    this.machine.transition("awaiting-consent");
    this.publishNotice(run.context, this.notice);

    try {
      await this.deps.source.start(lobbyId, run.captureId, DEFAULT_SOURCE_PARAMS);
    } catch {
      this.fail(run, CAPTURE_REFUSAL_MESSAGES["audio-source-failed"], "source");
    }
    // The source may also have reported its failure before it answered.
    if (this.run === run && this.state === "failed") {
      this.refusal = refusalOf("audio-source-failed");
      await this.closed;
      return this.refused("audio-source-failed");
    }
    if (!run.finished) run.consent.sync();
    return { ok: true, status: this.status };
  }

  /** Resolves when all that was heard is transcribed. Nothing is heard after it is called. */
  async stop(): Promise<SessionCaptureStatus> {
    const run = this.live;
    if (!run || !isListening(this.state)) return this.status;
    this.machine.transition("stopping");
    await this.stopSource(run);
    if (!run.finished && run.queue.holding) await run.context.confirmation?.settle().catch(() => undefined);
    if (run.finished) return this.status;

    run.consent.settleHeld();
    run.consent.endPause();
    this.machine.transition("processing");
    this.publishNotice(run.context, NOT_CAPTURING);
    await run.queue.drain();
    // "Transcript ready" must not be said of lines that the disk then refuses.
    await run.transcript.settled();
    if (!run.finished) await this.finish(run, "complete");
    return this.status;
  }

  /** The application quits. */
  shutdown(): Promise<void> {
    const run = this.live;
    if (!run) return this.closed;
    run.queue.abort();
    this.deps.source.stop(run.captureId).catch(() => undefined);
    const endedAtMs = run.elapsed();
    run.transcript.addGap(
      { startedAtMs: Math.min(run.transcript.lastSegmentEndMs, endedAtMs), endedAtMs },
      "interrupted",
    );
    return this.finish(run, "interrupted");
  }

  participantRemoved(halvekAccountUid: string, effectiveAtMs?: number): void {
    this.live?.consent.remove(halvekAccountUid, effectiveAtMs);
  }

  /** For lines that are being removed: what the speaker said before must not be written after them. */
  discardUntranscribed(speakerKey: string): void {
    for (const [stream, speaker] of this.live?.transcript.speakers ?? []) {
      if (speaker.speakerKey === speakerKey) this.live?.queue.discardUser(stream);
    }
  }

  private get live(): CaptureRun | null {
    return this.run?.finished === false ? this.run : null;
  }

  private get notice(): CaptureNotice {
    if (!this.machine.isCapturing) return NOT_CAPTURING;
    return { captureId: this.live?.captureId ?? null, capturing: true, text: CAPTURE_NOTICE_TEXT };
  }

  private running(captureId: string): CaptureRun | null {
    return this.live?.captureId === captureId ? this.live : null;
  }

  private emit(): void {
    this.listeners.tell(this.status);
  }

  private refused(reason: CaptureRefusalReason): CaptureStartResult {
    return { ok: false, ...refusalOf(reason), status: this.status };
  }

  /** Nothing else moves the machine while it is `preparing`, so these waits need no second look at it. */
  private async prepare(): Promise<{ run: CaptureRun; lobbyId: string } | CaptureRefusalReason> {
    const { resolveContext, voiceCall, modelState, transcriberAttached, now, wallClock = now } = this.deps;
    const context = await resolveContext().catch(() => null);
    if (!context) return "no-context";
    if (!context.mayStart) return "not-host";
    const lobbyId = voiceCall(context);
    if (lobbyId === null) return "no-voice-call";
    const model = await modelState().catch(() => "not-installed" as const);
    if (model !== "installed") return `model-${model}`;
    if (!transcriberAttached()) return "transcriber-unavailable";

    const captureId = randomUUID();
    if ((await context.consent.announce?.(captureId).catch(() => false)) === false) return "notice-failed";
    const startWall = now();
    const startedAt = new Date(wallClock()).toISOString();
    const { product, contextId, worldRoot, worldUid, hostConfirmedConsentAt } = context;
    try {
      const writer = await TranscriptWriter.create(transcriptPath(worldRoot, worldUid, captureId), {
        t: "header",
        formatVersion: TRANSCRIPT_FORMAT_VERSION,
        captureId,
        product,
        contextId,
        startedAt,
        ...(hostConfirmedConsentAt && { hostConfirmedConsentAt }),
      });
      return { run: this.buildRun(context, writer, startWall, startedAt), lobbyId };
    } catch {
      this.publishNotice(context, NOT_CAPTURING);
      return "storage-unwritable";
    }
  }

  private buildRun(
    context: CaptureContext,
    writer: TranscriptWriter,
    startWall: number,
    startedAt: string,
  ): CaptureRun {
    const { source, worker, now } = this.deps;
    const { captureId } = writer;
    const elapsed = () => Math.max(0, now() - startWall);
    const onChange = () => {
      if (this.live === run) this.emit();
    };
    const transcript = new RunningTranscript(writer, context.directory, () =>
      this.fail(run, DISK_LOST, "disk"),
    );
    const queue = new TranscriptionQueue({
      worker,
      nowMs: elapsed,
      onText: (chunk, text) => transcript.addSegment(chunk, text),
      onGap: (chunk, reason) => transcript.addGap(chunk, reason, chunk.userId),
      onChange,
    });
    const consent = new ConsentEnforcement({
      captureId,
      context,
      source,
      queue,
      transcript,
      now,
      startWall,
      maxChunkMs: DEFAULT_SOURCE_PARAMS.maxChunkMs,
      isListening: () => isListening(this.state) || run.sourceStopped !== undefined,
      onChange,
    });
    const run: CaptureRun = {
      captureId,
      context,
      startedAt,
      elapsed,
      transcript,
      queue,
      consent,
      removers: [],
      finished: false,
    };
    return run;
  }

  private hearSource(captureId: string, state: CaptureSourceState): void {
    const run = this.running(captureId);
    if (!run) return;
    if (state === "failed") this.fail(run, SOURCE_LOST[run.context.product], "source");
    else if (state === "stopped") {
      // Unless a stop has asked for it, the call is over.
      void this.stop();
      run.sourceStopped?.("confirmed");
    } else if (this.state === "awaiting-consent") {
      this.machine.transition("active");
      run.consent.sync();
    }
  }

  /**
   * The source still holds the last words before the stop. It hands them over and hears no more, so its streams stay
   * allowed until it has stopped, or should have.
   */
  private async stopSource(run: CaptureRun): Promise<void> {
    const askedAtMs = run.elapsed();
    let timer: NodeJS.Timeout | undefined;
    const stopped = new Promise<"confirmed" | "unconfirmed">((resolve) => {
      run.sourceStopped = resolve;
      timer = setTimeout(resolve, STOP_CONFIRM_MS[run.context.product], "unconfirmed").unref();
    }).then((outcome) => {
      delete run.sourceStopped;
      if (run.finished) return;
      run.consent.sync();
      if (outcome === "unconfirmed") this.markLostSource(run, askedAtMs);
    });
    await this.deps.source.stop(run.captureId).catch(() => run.sourceStopped?.("unconfirmed"));
    await stopped;
    clearTimeout(timer);
  }

  /** Nobody knows how much went with the source, so the moment itself is marked. */
  private markLostSource({ transcript, consent }: CaptureRun, endedAtMs: number): void {
    const startedAtMs = Math.max(transcript.lastSegmentEndMs, consent.lastHeardMs);
    transcript.addGap({ startedAtMs, endedAtMs }, "bridge-error");
  }

  private fail(run: CaptureRun, error: string, lost: "source" | "disk"): void {
    if (run.finished) return;
    const { queue, transcript } = run;
    this.error = error;
    const chunks = queue.abort();
    if (lost === "source") {
      for (const chunk of chunks) transcript.addGap(chunk, "bridge-error", chunk.userId);
      this.markLostSource(run, run.elapsed());
    }
    this.deps.source.stop(run.captureId).catch(() => undefined);
    void this.finish(run, "failed");
  }

  private finish(run: CaptureRun, status: EndStatus): Promise<void> {
    run.finished = true;
    for (const remove of run.removers) remove();
    run.consent.endPause();
    run.consent.disallowAll();
    this.isClosing = true;
    const endedAt = new Date(Date.parse(run.startedAt) + run.elapsed()).toISOString();
    this.closed = run.transcript.end(status, endedAt).then(() => {
      this.isClosing = false;
      this.publishNotice(run.context, NOT_CAPTURING);
      this.emit();
    });
    this.machine.transition(status);
    return this.closed;
  }

  private publishNotice({ consent }: CaptureContext, notice: CaptureNotice): void {
    try {
      consent.publishNotice(notice);
    } catch (error) {
      console.warn("[devadidov] session capture: notice could not be published:", messageOf(error));
    }
  }
}

function refusalOf(reason: CaptureRefusalReason): CaptureRefusal {
  return { reason, message: CAPTURE_REFUSAL_MESSAGES[reason] };
}
