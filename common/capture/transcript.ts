/** A transcript as both sides know it. `core/capture/transcripts/transcript-format.ts` owns its file. */
import type { CaptureProduct } from "./capture-wire.ts";

export const SEGMENT_SOURCES = [
  "discord-remote",
  "discord-local-mic",
  "local-microphone",
  "local-computer-sound",
] as const;
/** These always concern one speaker. */
export const PERSONAL_GAP_REASONS = [
  "consent-withdrawn",
  "consent-contradicted",
  "participant-removed",
] as const;
/**
 * The personal reasons are spread in, so one added to that list is a `GapReason` at once.
 * `consent-unconfirmed` stands outside them and need not concern a single speaker.
 */
export const GAP_REASONS = [
  "overload",
  "backlog",
  "bridge-error",
  "transcription-failed",
  "interrupted",
  ...PERSONAL_GAP_REASONS,
  "consent-unconfirmed",
] as const;
export const END_STATUSES = ["complete", "failed", "interrupted"] as const;
export const MAX_SEGMENT_TEXT = 16_000;

export type GapReason = (typeof GAP_REASONS)[number];
export type EndStatus = (typeof END_STATUSES)[number];

/** Whole milliseconds since the capture began. */
export interface Span {
  startedAtMs: number;
  endedAtMs: number;
}

export interface TranscriptSpeaker {
  speakerKey: string;
  /** Null for what was recorded on this computer. */
  discordUserId: string | null;
  halvekAccountUid: string | null;
  participantRef: string | null;
  displayName: string;
  /** The service confirmed that this voice is that account's. */
  verified: boolean;
}

export interface TranscriptSegment extends Span {
  segmentId: string;
  seq: number;
  speakerKey: string;
  text: string;
  source: (typeof SEGMENT_SOURCES)[number];
}

export interface TranscriptGap extends Span {
  /** Null for a loss that concerns everyone. */
  speakerKey: string | null;
  reason: GapReason;
}

/**
 * What the full transcript and its summary have in common; a field added here appears in both.
 */
interface TranscriptFacts {
  captureId: string;
  product: CaptureProduct;
  contextId: string;
  startedAt: string;
  endedAt: string | null;
  /**
   * `recording` is not among END_STATUSES, so code that handles a finished capture has to rule it
   * out before using the value as an `EndStatus`.
   */
  status: EndStatus | "recording";
}

export interface SessionTranscript extends TranscriptFacts {
  formatVersion: 1;
  speakers: TranscriptSpeaker[];
  segments: TranscriptSegment[];
  gaps: TranscriptGap[];
  removedSpeakerKeys: string[];
  hostConfirmedConsentAt?: string;
}

export interface TranscriptSummary extends TranscriptFacts {
  segmentCount: number;
  gapCount: number;
  speakerCount: number;
}

/**
 * Only some kinds carry a `line` or a `seq`, so check `kind` before reading either.
 */
export type TranscriptReadIssue =
  | { kind: "torn-final-line" | "missing-end" }
  | { kind: "corrupt-line" | "record-after-end"; line: number }
  | { kind: "duplicate-segment"; seq: number };

/**
 * Segments that start together give 0, and `||` then falls through to `seq`: two that start at
 * 4000 with numbers 7 and 5 compare as 2, which puts number 5 first.
 */
export function compareSegments(a: TranscriptSegment, b: TranscriptSegment): number {
  return a.startedAtMs - b.startedAtMs || a.seq - b.seq;
}

/**
 * Gaps have no `seq`, so the earlier end breaks the tie: 1000 to 2000 sorts before 1000 to 3000.
 * Equal spans give 0, and the stable sort leaves them in the order in which they came.
 */
export function compareGaps(a: Span, b: Span): number {
  return a.startedAtMs - b.startedAtMs || a.endedAtMs - b.endedAtMs;
}
