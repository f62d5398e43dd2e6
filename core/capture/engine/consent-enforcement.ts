/**
 * Decides at every moment of one capture which streams may be heard, and what becomes of audio in hand when that
 * changes. It fails closed, always in one order: the source is told first, then what we hold is discarded unheard, then
 * the transcript gets a gap. A stream that was never allowed gets no gap: that would tell that somebody was talking.
 */
import { CAPTURE_SAMPLE_RATE, type CaptureParticipantStatus } from "../../../common/capture/capture-wire.ts";
import type { GapReason, Span } from "../../../common/capture/transcript.ts";
import type { CaptureAudioChunk, CaptureAudioSource, CaptureSourceGap } from "./audio-source.ts";
import { ConsentLedger } from "./consent-ledger.ts";
import type { CaptureContext, CaptureVerdict, ConsentDecision } from "./product-seams.ts";
import { type RunningTranscript, wholeSpan } from "./running-transcript.ts";
import type { QueuedChunkFacts, TranscriptionQueue } from "./transcription-queue.ts";

export interface EnforcedCapture {
  captureId: string;
  context: CaptureContext;
  source: Pick<CaptureAudioSource, "allow">;
  queue: TranscriptionQueue;
  transcript: RunningTranscript;
  /** The host's clock, and its reading when the capture began. */
  now: () => number;
  startWall: number;
  maxChunkMs: number;
  isListening: () => boolean;
  onChange: () => void;
}

/** A stream whose audio was once discarded. It stays one for the rest of the capture. */
interface Withdrawn {
  reason: GapReason;
  /** Where the gap that is recorded for it ends. */
  gapEnd: number;
  /** When they agreed again. A source that would not stop listening delivers what it heard before, too. */
  agreedAtMs: number;
}

const REMOVAL_DECIDER = "halvek:participant-removed";

function spanOver(spans: readonly Span[]): Span {
  return wholeSpan({
    startedAtMs: Math.min(...spans.flatMap(({ startedAtMs, endedAtMs }) => [startedAtMs, endedAtMs])),
    endedAtMs: Math.max(...spans.map(({ endedAtMs }) => endedAtMs)),
  });
}

export class ConsentEnforcement {
  /** The end of the latest audio that was heard, or lost, of anybody. */
  lastHeardMs = 0;
  private readonly capture: EnforcedCapture;
  private readonly ledger: ConsentLedger;
  /** The streams that the source may deliver, each with the participants whose consent admitted it. */
  private readonly allowed = new Map<string, readonly string[]>();
  private readonly withdrawn = new Map<string, Withdrawn>();
  /** Until the source acknowledges a new consent, a chunk may still be one that was cut before the withdrawal. */
  private readonly awaitingReallow = new Map<string, Promise<void>>();
  private readonly accountByRef = new Map<string, string>();
  private readonly lastHeardByUser = new Map<string, number>();
  private readonly discardGaps = new Map<string, Span[]>();
  private pausedFromMs: number | null = null;
  /** How far the source's clock can lie behind ours at most. It only places gaps. */
  private bridgeLagUpperMs = Infinity;

  constructor(capture: EnforcedCapture) {
    this.capture = capture;
    this.ledger = new ConsentLedger(capture.captureId, capture.context);
  }

  get paused(): boolean {
    return this.pausedFromMs !== null;
  }

  participants(): CaptureParticipantStatus[] {
    return this.capture.context.directory.participants().map((participant) => {
      const { participantRef, displayName } = participant;
      const stream = participant.discordUserId ?? "";
      return {
        participantRef,
        displayName,
        consent: this.ledger.consentOf(participantRef),
        consentBinding: this.ledger.evaluate(participant, { alreadyAllowed: this.allowed.has(stream) })
          .binding,
        transcribing: this.isHeard(stream),
      };
    });
  }

  /** Makes the source's list of allowed streams match consent. */
  sync(): void {
    const { context, transcript, isListening, onChange } = this.capture;
    const acceptsAudio = isListening() && !this.paused;
    const streamByRef = new Map<string, string | null>();
    const wanted = new Map<string, string[]>();
    const refused = new Set<string>();
    const contradicted = new Set<string>();
    for (const participant of context.directory.participants()) {
      const { participantRef, discordUserId: stream, halvekAccountUid } = participant;
      streamByRef.set(participantRef, stream);
      if (halvekAccountUid) this.accountByRef.set(participantRef, halvekAccountUid);
      if (stream === null) continue;
      const { allows, binding } = this.ledger.evaluate(participant, {
        alreadyAllowed: this.allowed.has(stream),
      });
      wanted.set(stream, [...(wanted.get(stream) ?? []), participantRef]);
      if (!acceptsAudio || !allows) refused.add(stream);
      if (binding === "contradicted") contradicted.add(stream);
    }
    // Everybody who is mapped to a stream must allow it.
    for (const stream of refused) wanted.delete(stream);

    const mismatched: string[] = [];
    for (const [stream, refs] of Array.from(this.allowed)) {
      if (wanted.has(stream)) continue;
      this.disallow(stream);
      const hasMoved = refs.some((ref) => streamByRef.has(ref) && streamByRef.get(ref) !== stream);
      if (contradicted.has(stream) || hasMoved) mismatched.push(stream);
    }
    // That audio came in under the wrong person's consent.
    this.discardAll(mismatched, "consent-contradicted");
    for (const [stream, refs] of wanted) this.allow(stream, refs);
    transcript.followDirectory();
    onChange();
  }

  decide(decision: ConsentDecision): void {
    const { participantRef } = decision;
    const wasAllowed = this.ledger.allows(participantRef);
    if (!this.ledger.apply(decision)) return;
    this.sync();
    if (wasAllowed && !this.ledger.allows(participantRef)) {
      const streams = this.streamsOf(new Set([participantRef]));
      const cutoff = this.capture.context.confirmation?.cutoff(participantRef);
      if (cutoff) this.discardAfter(streams, cutoff.atMs, cutoff.reason);
      else this.discardAll(streams, "consent-withdrawn");
    }
    this.decideHeld();
  }

  /** Whoever is admitted again must agree again. */
  remove(accountUid: string, effectiveAtMs?: number): void {
    const { captureId, context } = this.capture;
    const refs = new Set(
      [...this.accountByRef].filter(([, account]) => account === accountUid).map(([ref]) => ref),
    );
    for (const { halvekAccountUid, participantRef } of context.directory.participants()) {
      if (halvekAccountUid === accountUid) refs.add(participantRef);
    }
    if (refs.size === 0) return;
    const streams = this.streamsOf(refs);
    for (const participantRef of refs) {
      this.ledger.apply({
        captureId,
        participantRef,
        granted: false,
        decidedByAccountUid: REMOVAL_DECIDER,
        verifiedDiscordUserId: null,
      });
    }
    this.sync();
    if (effectiveAtMs !== undefined && Number.isFinite(effectiveAtMs) && context.confirmation) {
      this.discardAfter(streams, effectiveAtMs, "participant-removed");
    } else this.discardAll(streams, "participant-removed");
    this.decideHeld();
  }

  confirmationChanged(): void {
    if (this.capture.context.confirmation?.paused()) this.pausedFromMs ??= this.captureTime();
    else this.endPause();
    this.sync();
    this.decideHeld();
  }

  takeChunk(heard: CaptureAudioChunk): void {
    const { context, queue, transcript, now, startWall } = this.capture;
    const chunk = { ...heard, ...wholeSpan(heard) };
    const stream = chunk.userId;
    const agreedAtMs = this.withdrawn.get(stream)?.agreedAtMs ?? 0;
    if (!this.isHeard(stream) || chunk.startedAtMs < agreedAtMs) return this.noteLateChunk(chunk);
    if (chunk.sampleRate !== CAPTURE_SAMPLE_RATE) return transcript.addGap(chunk, "bridge-error", stream);
    if (chunk.samples.length === 0) return;
    this.noteHeard(stream, chunk.endedAtMs);
    if (!context.confirmation) return queue.push(chunk);

    // It cannot have ended after it arrived, nor have begun before the source's clock says: that one started after ours.
    const hostEndMs = now();
    this.bridgeLagUpperMs = Math.min(this.bridgeLagUpperMs, hostEndMs - startWall - chunk.endedAtMs);
    queue.push(chunk, {
      hostStartMs: startWall + chunk.startedAtMs,
      hostEndMs,
      refs: this.allowed.get(stream) ?? [],
    });
    this.decideHeld();
  }

  takeGap(gap: CaptureSourceGap): void {
    if (!this.capture.transcript.speakers.has(gap.userId)) return;
    this.noteHeard(gap.userId, gap.endedAtMs);
    this.capture.transcript.addGap(gap, gap.reason === "overload" ? "overload" : "bridge-error", gap.userId);
  }

  /** At the stop: what is not confirmed by now never will be. */
  settleHeld(): void {
    this.decideHeld();
    for (const chunk of this.capture.queue.reconsider(() => "discard")) this.noteHeldDiscard(chunk);
  }

  /** A pause that lasts to the end of the capture is a loss like any other. */
  endPause(): void {
    if (this.pausedFromMs === null) return;
    this.capture.transcript.addGap(
      { startedAtMs: this.pausedFromMs, endedAtMs: this.captureTime() },
      "consent-unconfirmed",
    );
    this.pausedFromMs = null;
  }

  disallowAll(): void {
    for (const stream of Array.from(this.allowed.keys())) this.disallow(stream);
  }

  private captureTime(): number {
    return Math.max(0, this.capture.now() - this.capture.startWall);
  }

  private isHeard(stream: string): boolean {
    return this.allowed.has(stream) && !this.awaitingReallow.has(stream);
  }

  private noteHeard(stream: string, endedAtMs: number): void {
    this.lastHeardMs = Math.max(this.lastHeardMs, endedAtMs);
    this.lastHeardByUser.set(stream, Math.max(this.lastHeardByUser.get(stream) ?? 0, endedAtMs));
  }

  private allow(stream: string, refs: readonly string[]): void {
    const { captureId, source, transcript, onChange } = this.capture;
    const isNew = !this.allowed.has(stream);
    this.allowed.set(stream, refs);
    if (!isNew) return;
    transcript.ensureSpeaker(stream);
    const allowance = source.allow(captureId, stream, true);
    const withdrawn = this.withdrawn.get(stream);
    if (!withdrawn) return void allowance.catch(() => undefined);

    withdrawn.agreedAtMs = this.captureTime();
    this.awaitingReallow.set(stream, allowance);
    const settle = (isAcknowledged: boolean) => {
      // The answer to an earlier allowance says nothing about what was cut since.
      if (this.awaitingReallow.get(stream) !== allowance) return;
      this.awaitingReallow.delete(stream);
      if (!isAcknowledged) this.allowed.delete(stream);
      onChange();
    };
    allowance.then(
      () => settle(true),
      () => settle(false),
    );
  }

  private disallow(stream: string): void {
    this.allowed.delete(stream);
    // Whether the source obeys or not, we take no more of it.
    this.capture.source.allow(this.capture.captureId, stream, false).catch(() => undefined);
  }

  private streamsOf(refs: ReadonlySet<string>): Set<string> {
    const streams = new Set<string>();
    for (const { participantRef, discordUserId } of this.capture.context.directory.participants()) {
      if (refs.has(participantRef) && discordUserId !== null) streams.add(discordUserId);
    }
    for (const [stream, { participantRef }] of this.capture.transcript.speakers) {
      if (participantRef !== null && refs.has(participantRef)) streams.add(stream);
    }
    for (const [stream, admittedBy] of this.allowed)
      if (admittedBy.some((ref) => refs.has(ref))) streams.add(stream);
    return streams;
  }

  /** Null when there is no gap to write: somebody else's consent still covers the stream, or it was never heard. */
  private discard(
    stream: string,
    reason: GapReason,
    cutoffMs?: number,
  ): { chunks: Span[]; withdrawn: Withdrawn } | null {
    if (this.allowed.has(stream)) return null;
    const withdrawn = { reason, gapEnd: -1, agreedAtMs: Infinity };
    this.withdrawn.set(stream, withdrawn);
    this.awaitingReallow.delete(stream);
    const chunks = this.capture.queue.discardUser(stream, cutoffMs);
    return this.capture.transcript.speakers.has(stream) ? { chunks, withdrawn } : null;
  }

  private discardAll(streams: Iterable<string>, reason: GapReason): void {
    const now = this.captureTime();
    for (const stream of streams) {
      const discarded = this.discard(stream, reason);
      if (!discarded) continue;
      // The source may have held an open chunk of theirs, begun no earlier than the last one we got.
      const lastHeard = this.lastHeardByUser.get(stream) ?? 0;
      const open = {
        startedAtMs: Math.max(lastHeard, now - this.capture.maxChunkMs),
        endedAtMs: Math.max(now, lastHeard),
      };
      const gap = spanOver([open, ...discarded.chunks]);
      this.capture.transcript.addGap(gap, reason, stream);
      discarded.withdrawn.gapEnd = gap.endedAtMs;
    }
    this.capture.onChange();
  }

  private discardAfter(streams: Iterable<string>, cutoffMs: number, reason: GapReason): void {
    const now = this.captureTime();
    const lag = Number.isFinite(this.bridgeLagUpperMs) ? Math.max(0, this.bridgeLagUpperMs) : 0;
    const startedAtMs = Math.min(now, Math.max(0, cutoffMs - this.capture.startWall - lag));
    for (const stream of streams) {
      const discarded = this.discard(stream, reason, cutoffMs);
      if (!discarded) continue;
      const gap = spanOver([
        { startedAtMs, endedAtMs: Math.max(now, this.lastHeardByUser.get(stream) ?? 0) },
        ...discarded.chunks,
      ]);
      this.addDiscardGap(stream, gap, reason);
      discarded.withdrawn.gapEnd = gap.endedAtMs;
    }
    this.capture.onChange();
  }

  private noteLateChunk({ userId: stream, startedAtMs, endedAtMs }: CaptureAudioChunk): void {
    if (!this.capture.transcript.speakers.has(stream)) return;
    const withdrawn = this.withdrawn.get(stream);
    // It was on its way when the pause began, whose own gap starts only there.
    if (!withdrawn && this.pausedFromMs !== null && startedAtMs < this.pausedFromMs) {
      this.addDiscardGap(stream, { startedAtMs, endedAtMs }, "consent-unconfirmed");
    }
    if (!withdrawn || endedAtMs <= withdrawn.gapEnd) return;
    this.capture.transcript.addGap(
      { startedAtMs: Math.max(startedAtMs, withdrawn.gapEnd), endedAtMs },
      withdrawn.reason,
      stream,
    );
    withdrawn.gapEnd = endedAtMs;
  }

  private decideHeld(): void {
    const { confirmation } = this.capture.context;
    if (!confirmation) return;
    const verdictOn = (chunk: QueuedChunkFacts): CaptureVerdict => {
      const verdicts = chunk.refs.map((ref) => confirmation.verdict(ref, chunk));
      if (verdicts.length === 0 || verdicts.includes("discard")) return "discard";
      return verdicts.includes("hold") ? "hold" : "release";
    };
    for (const chunk of this.capture.queue.reconsider(verdictOn)) this.noteHeldDiscard(chunk);
  }

  private noteHeldDiscard(chunk: QueuedChunkFacts): void {
    const cutoff = chunk.refs.map((ref) => this.capture.context.confirmation?.cutoff(ref)).find(Boolean);
    this.addDiscardGap(chunk.userId, wholeSpan(chunk), cutoff?.reason ?? "consent-unconfirmed");
  }

  /** Says nothing twice. Each earlier gap is looked at by itself: what lies between two of them was not said yet. */
  private addDiscardGap(stream: string, span: Span, reason: GapReason): void {
    const recorded = this.discardGaps.get(stream) ?? [];
    if (recorded.some((gap) => gap.startedAtMs <= span.startedAtMs && gap.endedAtMs >= span.endedAtMs))
      return;
    this.discardGaps.set(stream, [...recorded, span]);
    this.capture.transcript.addGap(span, reason, stream);
  }
}
