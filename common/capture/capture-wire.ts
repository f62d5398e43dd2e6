/** What crosses between the core and the window for a capture. The window never names a world, a person or a call. */
import { sanitiseDisplayText } from "../display-text.ts";
import { isText } from "../unknown-values.ts";
import type { CaptureState } from "./capture-states.ts";
import type { SessionTranscript, TranscriptReadIssue } from "./transcript.ts";

/** Safe as a file name. */
export const CAPTURE_ID_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;
/**
 * Fifteen digits at most keep the number within the integers that JavaScript holds exactly.
 */
export const CAPTURE_JOB_ID = /^j\d{1,15}$/;
export const SPEAKER_KEY_PATTERN = /^s\d{1,6}$/;
export const MAX_SPEAKER_DISPLAY_NAME = 64;
export const CAPTURE_SAMPLE_RATE = 16_000;
export const MAX_CHUNK_MS = 28_000;
/**
 * 28 seconds at 16,000 samples each make 448,000 samples, or 896,000 bytes as 16-bit audio. It
 * follows both constants, so a change to either moves it.
 */
export const MAX_CAPTURE_CHUNK_SAMPLES = (MAX_CHUNK_MS / 1000) * CAPTURE_SAMPLE_RATE;
/**
 * Two minutes, which is room for four chunks of the full 28 seconds (112,000 ms) but not for a
 * fifth.
 */
export const DEFAULT_MAX_QUEUED_AUDIO_MS = 120_000;

/**
 * The text check has to come first: `test` turns its argument into a string, so undefined would be
 * read as "undefined" and match the pattern.
 */
export const isCaptureId = (value: unknown): value is string =>
  isText(value) && CAPTURE_ID_PATTERN.test(value);
/**
 * Here too the text check keeps out values that only look right as strings, such as the array
 * ["s1"]. Accepted keys run from one to six digits after the `s`.
 */
export const isSpeakerKey = (value: unknown): value is string =>
  isText(value) && SPEAKER_KEY_PATTERN.test(value);

/** The trimmed name, or null: a name that somebody typed is refused, never altered. */
export function normaliseSpeakerDisplayName(value: unknown): string | null {
  // Whatever is not text becomes the empty string, which the next check turns into null. Trimming
  // comes before the length is measured, so 64 characters with blanks around them still pass.
  const name = isText(value) ? value.trim() : "";
  // The sanitiser serves as a test only: if it would change anything, the whole name is refused.
  // The length counts UTF-16 units, so an emoji outside the basic plane takes two of the 64.
  return name !== "" && name.length <= MAX_SPEAKER_DISPLAY_NAME && sanitiseDisplayText(name) === name
    ? name
    : null;
}

export const CAPTURE_PRODUCTS = ["campaign", "vodeziz-eviz"] as const;
export type CaptureProduct = (typeof CAPTURE_PRODUCTS)[number];

export const CAPTURE_NOTICE_TEXT =
  "This session is being captured. Tavro transcribes only the people who have agreed, on this computer. Audio is never saved.";

export interface CaptureNotice {
  captureId: string | null;
  capturing: boolean;
  text: string;
}

export const NOT_CAPTURING: CaptureNotice = { captureId: null, capturing: false, text: "" };

export type ConsentState = "host" | "pending" | "granted" | "revoked";
/** How firmly a consent is tied to the voice that is taken for that person's. */
export const CONSENT_BINDINGS = ["none", "verified", "unverified", "contradicted"] as const;
export type ConsentBinding = (typeof CONSENT_BINDINGS)[number];

export interface CaptureParticipantStatus {
  participantRef: string;
  displayName: string;
  consent: ConsentState;
  consentBinding: ConsentBinding;
  transcribing: boolean;
}

export interface TranscriptionQueueStats {
  queuedChunks: number;
  /** Given while a capture runs. */
  heldChunks?: number;
  queuedAudioMs: number;
  maxQueuedAudioMs: number;
  inFlight: number;
  behindRealTimeMs: number;
}

/**
 * The keys are also the type of the refusal reasons, so adding or removing a message here changes
 * which reasons compile.
 */
export const CAPTURE_REFUSAL_MESSAGES = {
  busy: "A capture is already running. Stop it before starting another.",
  "no-context": "There is no live session to capture. Start or open a session first.",
  "no-voice-call": "Session Capture needs an active voice call. Join the voice call, then start capturing.",
  "model-not-installed":
    "Session Capture uses Tavro’s on-device speech model, which isn’t installed. Install it in Settings → Voice-to-text, then try again.",
  "model-installing": "Tavro’s speech model is still downloading. Try again when it has finished.",
  "model-damaged":
    "Tavro’s speech model is damaged (files are missing or changed). Reinstall it in Settings → Voice-to-text, then try again.",
  "transcriber-unavailable":
    "Tavro’s speech engine isn’t running in this window yet. Wait a moment, then try again.",
  "storage-unwritable":
    "Tavro couldn’t create the transcript file in this world’s folder. Check the folder is writable and has free space.",
  "audio-source-failed": "The voice call would not start capturing audio. Nothing was recorded.",
  "not-host":
    "Only the host can start capturing: the GM of a Campaign session, or the world’s Owner or an Admin in the Vodeziz’ Eviz.",
  "notice-failed":
    "Tavro couldn’t tell the others in the call that capturing was starting, so nothing was started. Check your connection and try again.",
} as const;
export type CaptureRefusalReason = keyof typeof CAPTURE_REFUSAL_MESSAGES;

export interface CaptureRefusal {
  reason: CaptureRefusalReason;
  message: string;
}

/** Without a running capture, its identity and counts are those of the last one. */
export interface SessionCaptureStatus {
  state: CaptureState;
  captureId: string | null;
  product: CaptureProduct | null;
  contextId: string | null;
  startedAt: string | null;
  notice: CaptureNotice;
  participants: CaptureParticipantStatus[];
  backlog: TranscriptionQueueStats;
  segmentCount: number;
  gapCount: number;
  refusal: CaptureRefusal | null;
  error: string | null;
  /** Out of touch with whoever records consent, so nobody is listened to. */
  paused: boolean;
}

/**
 * One object shared by all who import it, and not frozen. A spread copies only its top level, so
 * `notice`, `participants` and `backlog` have to be replaced in a copy, not changed in place.
 */
export const RESTING_CAPTURE_STATUS: SessionCaptureStatus = {
  state: "off",
  captureId: null,
  product: null,
  contextId: null,
  startedAt: null,
  notice: NOT_CAPTURING,
  participants: [],
  backlog: {
    queuedChunks: 0,
    queuedAudioMs: 0,
    maxQueuedAudioMs: DEFAULT_MAX_QUEUED_AUDIO_MS,
    inFlight: 0,
    behindRealTimeMs: 0,
  },
  segmentCount: 0,
  gapCount: 0,
  refusal: null,
  error: null,
  paused: false,
};

/**
 * The status comes with either outcome, so a caller can redraw without asking again. Check `ok`
 * before reading `reason` or `message`, which exist only on a refusal.
 */
export type CaptureStartResult = ({ ok: true } | ({ ok: false } & CaptureRefusal)) & {
  status: SessionCaptureStatus;
};

export const OPEN_FAILURES = ["invalid", "no-context", "absent", "unreadable"] as const;
/**
 * Built from the list above, so each reason for a failed opening is also one for a failed speaker
 * change, and an `OpenFailure` can be returned as a `SpeakerFailure` unchanged.
 */
export const SPEAKER_FAILURES = [...OPEN_FAILURES, "unknown-speaker"] as const;
export type OpenFailure = { ok: false; reason: (typeof OPEN_FAILURES)[number] };
export type SpeakerFailure = { ok: false; reason: (typeof SPEAKER_FAILURES)[number] };

export type TranscriptOpenResult =
  | { ok: true; transcript: SessionTranscript; issues: TranscriptReadIssue[] }
  | OpenFailure;
export type SpeakerRelabelResult = { ok: true } | SpeakerFailure;
export type SpeakerRemovalResult = { ok: true; removedSegments: number } | SpeakerFailure;

/** The one message that carries audio to the window. It names no capture and no speaker. */
export interface CaptureChunkMessage {
  /**
   * The only thing that ties a result to its chunk: `CaptureResultMessage` carries a `jobId` too,
   * and neither message says whose voice it was. The sender must therefore remember what each job
   * stood for.
   */
  jobId: string;
  sampleRate: number;
  samples: Int16Array;
}

/**
 * `silent` is listed as a failure, so a result without speech can be told from one whose text is
 * to be kept.
 */
export const HOST_FAILURES = ["silent", "model-unavailable", "failed"] as const;
export type CaptureResultMessage = { jobId: string } & (
  | { ok: true; text: string }
  | { ok: false; reason: (typeof HOST_FAILURES)[number] }
);
