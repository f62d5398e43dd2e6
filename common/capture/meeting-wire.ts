/** What a member of a hosted world is told of the meeting's capture. No Discord id and no account id is in it. */
import type { CaptureProduct, ConsentBinding } from "./capture-wire.ts";

export const MEETING_CAPTURE_STATES = ["awaiting-consent", "active", "stopping"] as const;
export const OWN_CONSENTS = ["not-yet", "agreed", "withdrawn", "removed"] as const;
export const MEETING_CONSENTS = ["host", ...OWN_CONSENTS, "not-transcribed"] as const;
export type OwnConsent = (typeof OWN_CONSENTS)[number];

export interface MeetingCaptureSummary {
  captureId: string;
  state: (typeof MEETING_CAPTURE_STATES)[number];
  startedAt: string;
  /** This very computer runs it. */
  mine: boolean;
  hostName: string | null;
  hostRole: string | null;
  agreedCount: number;
  withdrawnCount: number;
  paused: boolean;
}

export interface MeetingPerson {
  key: string;
  /** Their name in the call. */
  name: string | null;
  consent: (typeof MEETING_CONSENTS)[number];
  /** This and `transcribing` are for the host alone. */
  binding: ConsentBinding | null;
  transcribing: boolean | null;
  isYou: boolean;
  /** Their name in the world. */
  halvekName: string | null;
  verifiedLink: boolean;
}

export interface MeetingCaptureView {
  product: CaptureProduct;
  available: boolean;
  role: "host" | "participant" | "none";
  capture: MeetingCaptureSummary | null;
  /** Null for the host, and without a capture. */
  myConsent: OwnConsent | null;
  people: MeetingPerson[];
  problem: "unreachable" | null;
}

export const MEETING_OFF_VIEW: MeetingCaptureView = {
  product: "vodeziz-eviz",
  available: false,
  role: "none",
  capture: null,
  myConsent: null,
  people: [],
  problem: null,
};

export const MEETING_CONSENT_FAILURE_MESSAGES = {
  "no-capture": "Nothing is being captured right now, so there is nothing to agree to.",
  "stale-capture": "That capture has changed. Look at the new one, then decide again.",
  "is-host": "You are the one capturing. You agreed by starting it, and you stop it to stop.",
  "capture-ended": "That capture has already ended.",
  unreachable: "Tavro couldn’t reach the Vodeziz’ Eviz to record your answer. Nothing changed. Try again.",
} as const;
export type MeetingConsentReason = keyof typeof MEETING_CONSENT_FAILURE_MESSAGES;

export type MeetingConsentResult = (
  | { ok: true }
  | { ok: false; reason: MeetingConsentReason; message: string }
) & { view: MeetingCaptureView };

export function consentRefusal(reason: MeetingConsentReason, view: MeetingCaptureView): MeetingConsentResult {
  return { ok: false, reason, message: MEETING_CONSENT_FAILURE_MESSAGES[reason], view };
}
