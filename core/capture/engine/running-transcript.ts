/** What one running capture writes: a speaker for each stream that was ever allowed, their segments, and every loss. */
import { normaliseSpeakerDisplayName } from "../../../common/capture/capture-wire.ts";
import {
  isLocalStream,
  LOCAL_COMPUTER_SOUND_STREAM,
  LOCAL_MICROPHONE_STREAM,
} from "../../../common/capture/local-capture-wire.ts";
import type {
  EndStatus,
  GapReason,
  Span,
  TranscriptSegment,
  TranscriptSpeaker,
} from "../../../common/capture/transcript.ts";
import type { TranscriptRecord } from "../transcripts/transcript-format.ts";
import type { TranscriptWriter } from "../transcripts/transcript-writer.ts";
import type { CaptureDirectory } from "./product-seams.ts";
import type { QueuedChunkFacts } from "./transcription-queue.ts";

/** The clock has fractions, which the file does not take. */
export function wholeSpan({ startedAtMs, endedAtMs }: Span): Span {
  // Clamps as well as rounds, so a span never begins before zero or ends before it begins: -3.2 to
  // -1.4 becomes 0 to 0.
  const start = Math.max(0, Math.round(startedAtMs));
  return { startedAtMs: start, endedAtMs: Math.max(start, Math.round(endedAtMs)) };
}

function sourceOf({ userId, localMicrophone }: QueuedChunkFacts): TranscriptSegment["source"] {
  // The stream is asked before the flag, because a chunk of the local microphone carries
  // `localMicrophone` too and would otherwise pass for a Discord one.
  if (userId === LOCAL_MICROPHONE_STREAM) return "local-microphone";
  if (userId === LOCAL_COMPUTER_SOUND_STREAM) return "local-computer-sound";
  return localMicrophone ? "discord-local-mic" : "discord-remote";
}

export class RunningTranscript {
  readonly writer: TranscriptWriter;
  /** By stream: whoever speaks there now. */
  readonly speakers = new Map<string, TranscriptSpeaker>();
  segmentCount = 0;
  gapCount = 0;
  lastSegmentEndMs = 0;
  /**
   * Only counts up, so no key is given to a second person when a stream changes hands.
   */
  private speakerCount = 0;
  private readonly directory: CaptureDirectory;
  private readonly onWriteFailed: () => void;
  private readonly manuallyLabelled = new Set<string>();
  private lastWrite: Promise<void> = Promise.resolve();

  constructor(writer: TranscriptWriter, directory: CaptureDirectory, onWriteFailed: () => void) {
    this.writer = writer;
    this.directory = directory;
    this.onWriteFailed = onWriteFailed;
  }

  /**
   * Keeps the known speaker while the directory shows the same participant, or nobody, on the
   * stream. Anyone else gets a new key: if s1 was the only speaker and another participant now
   * holds that stream, s2 is written and later segments name it, while earlier ones stay with s1.
   */
  ensureSpeaker(stream: string): TranscriptSpeaker {
    const known = this.speakers.get(stream);
    const participant = this.directory.participants().find(({ discordUserId }) => discordUserId === stream);
    if (known && (!participant || participant.participantRef === known.participantRef)) return known;
    const number = ++this.speakerCount;
    return this.setSpeaker(stream, {
      speakerKey: `s${number}`,
      discordUserId: isLocalStream(stream) ? null : stream,
      halvekAccountUid: participant?.halvekAccountUid ?? null,
      participantRef: participant?.participantRef ?? null,
      displayName: normaliseSpeakerDisplayName(participant?.displayName) ?? `Speaker ${number}`,
      verified: participant?.mappingVerified ?? false,
    });
  }

  /**
   * Refreshes speakers already written and adds nobody: a stream without a speaker, or one now
   * held by another participant, is left to `ensureSpeaker`.
   */
  followDirectory(): void {
    for (const { discordUserId: stream, ...participant } of this.directory.participants()) {
      const speaker = stream === null ? undefined : this.speakers.get(stream);
      if (stream === null || speaker?.participantRef !== participant.participantRef) continue;
      const offered = this.manuallyLabelled.has(speaker.speakerKey)
        ? null
        : normaliseSpeakerDisplayName(participant.displayName);
      const displayName = offered ?? speaker.displayName;
      // The speaker keeps the account first written, so the directory's label counts only while it
      // speaks of that same account.
      const verified =
        participant.halvekAccountUid === speaker.halvekAccountUid
          ? participant.mappingVerified
          : speaker.verified;
      // Without this comparison, every call would append a line for each matching speaker, changed
      // or not.
      if (displayName !== speaker.displayName || verified !== speaker.verified)
        this.setSpeaker(stream, { ...speaker, displayName, verified });
    }
  }

  /** The host has named them, and the directory's names no longer apply. */
  keepLabel(relabelled: TranscriptSpeaker): void {
    this.manuallyLabelled.add(relabelled.speakerKey);
    // Changes only the map; no line is appended here.
    for (const [stream, { speakerKey }] of this.speakers) {
      if (speakerKey === relabelled.speakerKey) this.speakers.set(stream, relabelled);
    }
  }

  addSegment(chunk: QueuedChunkFacts, text: string): void {
    const { seq, startedAtMs, endedAtMs } = chunk;
    // Comes before the segment is persisted, so that a new speaker's line is appended ahead of the
    // first segment that names its key.
    const { speakerKey } = this.ensureSpeaker(chunk.userId);
    this.segmentCount += 1;
    // A maximum, since with several jobs in flight a later chunk's text can arrive first.
    this.lastSegmentEndMs = Math.max(this.lastSegmentEndMs, endedAtMs);
    const segmentId = `${this.writer.captureId}:${seq}`;
    this.persist({
      t: "segment",
      segment: { segmentId, seq, speakerKey, startedAtMs, endedAtMs, text, source: sourceOf(chunk) },
    });
  }

  /** Without a stream, the loss is everyone's. */
  addGap(span: Span, reason: GapReason, stream?: string): void {
    // Only looks up: a gap never introduces a speaker, and a stream without one is written with a
    // null key.
    const speakerKey = stream === undefined ? null : (this.speakers.get(stream)?.speakerKey ?? null);
    this.gapCount += 1;
    this.persist({ t: "gap", gap: { ...wholeSpan(span), speakerKey, reason } });
  }

  /** Resolves once all lines are on the disk, or a failure has been told. */
  settled(): Promise<void> {
    return this.lastWrite;
  }

  /** Never rejects: what was written stays, and a file without an end reads as interrupted. */
  async end(status: EndStatus, endedAt: string): Promise<void> {
    // Bypasses `persist`, so a failure here does not call `onWriteFailed`, and the file is closed
    // even when the end line could not be appended.
    await this.writer.append({ t: "end", status, endedAt }).catch(() => undefined);
    await this.writer.close().catch(() => undefined);
  }

  private setSpeaker(stream: string, speaker: TranscriptSpeaker): TranscriptSpeaker {
    this.speakers.set(stream, speaker);
    this.persist({ t: "speaker", speaker });
    return speaker;
  }

  private persist(record: TranscriptRecord): void {
    // The catch comes before the promise is kept, so `settled` waits for the callback too instead
    // of rejecting with the write's error.
    this.lastWrite = this.writer.append(record).catch(this.onWriteFailed);
  }
}
