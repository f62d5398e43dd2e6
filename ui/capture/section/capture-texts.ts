/** What the capture card says. */
import { IDLE_CAPTURE_STATES, isListening } from "../../../common/capture/capture-states.ts";
import {
  CAPTURE_REFUSAL_MESSAGES,
  type CaptureProduct,
  type CaptureRefusalReason,
  type SessionCaptureStatus,
} from "../../../common/capture/capture-wire.ts";
import type { ComputerSoundSupport } from "../../../common/capture/local-capture-wire.ts";
import { counted } from "../../../common/display-words.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { CAPTURE_PAUSED_LABEL, isPaused, wordingOf } from "../capture-wording.ts";
import type { ComputerSoundOutcome } from "../recorder/local-recorder.ts";

/**
 * One line of standing for a card: a short label, a sentence that explains it, and the tone that
 * colours both.
 */
export interface Standing {
  label: string;
  detail: string;
  tone: Severity;
}

/**
 * Without a tone it is plain information, so only good news, warnings and failures need to name
 * theirs.
 */
export const standing = (label: string, detail: string, tone: Severity = "info"): Standing => ({
  label,
  detail,
  tone,
});

/** An error that ends a running capture mostly says itself what is kept. */
const failureDetail = ({ error }: SessionCaptureStatus) =>
  error?.endsWith(" is kept.")
    ? error
    : `${error ?? "Something went wrong."} Whatever was transcribed before that is kept.`;

/**
 * A pause is looked at first and hides the card of the state beneath it, which might otherwise
 * claim that people are being transcribed. The product decides the wording only; whether the
 * status belongs to that product is for the caller to see to.
 */
export function captureStatusCard(status: SessionCaptureStatus, product: CaptureProduct): Standing {
  const { name, noun } = wordingOf(product);
  if (isPaused(status)) {
    return standing(
      CAPTURE_PAUSED_LABEL,
      "This computer lost touch with the Vodeziz’ Eviz, so it stopped listening to everyone until it can check who has agreed. Nothing is transcribed meanwhile, and the gap is marked in the transcript. It carries on by itself once it reconnects.",
      "warn",
    );
  }
  // All the cards are built on each call and one is then picked by state. `failureDetail`
  // therefore also runs when nothing has failed, and has to cope with an error that is null.
  return {
    off: standing(
      `${name} is off`,
      `Nothing from this ${noun} is being transcribed. When it is on, Tavro transcribes only the people who agree, on this computer, and never saves audio.`,
    ),
    preparing: standing(
      "Getting ready…",
      "Checking the voice call, the speech model and the folder the transcript goes in.",
    ),
    "awaiting-consent": standing(
      "Waiting for people to agree",
      "Everyone in the call has been told. Each person is transcribed only after they agree.",
      "warn",
    ),
    active: standing(
      `${name} is on`,
      "Transcribing the people who agreed, on this computer. Audio is never saved.",
      "ok",
    ),
    stopping: standing("Stopping…", "No more audio is being listened to."),
    processing: standing(
      "Finishing the transcript",
      "Listening has stopped. Tavro is transcribing what it already heard.",
    ),
    complete: standing("Transcript ready", `The ${noun} transcript is saved in this world’s folder.`, "ok"),
    failed: standing(`${name} stopped with a problem`, failureDetail(status), "danger"),
    interrupted: standing(
      `${name} was interrupted`,
      "It ended without being stopped. Whatever was transcribed before that is kept, and the missing time is marked.",
      "warn",
    ),
  }[status.state];
}

/**
 * What the card offers: a button, a wait without one, or word of a capture that runs under the
 * other product. In that last case `label` is for stopping the other capture.
 */
export type CaptureControl =
  | { kind: "start" | "stop"; label: string }
  | { kind: "working" }
  | { kind: "elsewhere"; text: string; label: string };

/**
 * The order of the checks matters. `running` is trusted only after the first two have returned,
 * when a capture is really listening.
 */
export function captureControl(
  { state, product: running }: SessionCaptureStatus,
  product: CaptureProduct,
): CaptureControl {
  // An idle status may still name either product, so the label comes from the card's own product.
  if (IDLE_CAPTURE_STATES.has(state)) return { kind: "start", label: wordingOf(product).start };
  // While it prepares, the status still names the last capture's product, and there is nothing to stop.
  if (!isListening(state)) return { kind: "working" };
  // The wording is that of the running capture, not of the card. If "campaign" runs and the card
  // is for "vodeziz-eviz", the text names the campaign's capture and place, and the label is the
  // campaign's stop label.
  const { name, place, stop: label } = wordingOf(running);
  return running === product
    ? { kind: "stop", label }
    : {
        kind: "elsewhere",
        text: `${name} is running in ${place}. Only one capture can run at a time.`,
        label,
      };
}

/**
 * Sentences that replace the shared refusal message for one product. A reason missing here falls
 * back to the shared one.
 */
const OWN_WORDS: Record<CaptureProduct, Partial<Record<CaptureRefusalReason, string>>> = {
  campaign: { "audio-source-failed": "Tavro could not record your microphone. Nothing was recorded." },
  "vodeziz-eviz": {
    "no-context": "There is no meeting to capture. Start hosting, then try again.",
    "not-host": "Only the world’s Owner or an Admin can capture a meeting. Ask one of them to start it.",
  },
};
/**
 * Refusals that a person can mend with one press. Both troubles with the model lead to the same
 * offer, and a reason not listed gets no button.
 */
const OFFERS: Partial<Record<CaptureRefusalReason, "install-model" | "join-voice">> = {
  "model-not-installed": "install-model",
  "model-damaged": "install-model",
  "no-voice-call": "join-voice",
};

/**
 * Takes the product's own sentence first, then the shared one with "Session Capture" swapped for
 * the product's name. "no-context" has its own words for "vodeziz-eviz", but for "campaign" it
 * uses the shared message.
 */
export function captureRefusalView(reason: CaptureRefusalReason, product: CaptureProduct) {
  const { name } = wordingOf(product);
  return {
    headline: `${name} didn’t start`,
    detail:
      OWN_WORDS[product][reason] ?? CAPTURE_REFUSAL_MESSAGES[reason].replaceAll("Session Capture", name),
    offer: OFFERS[reason] ?? null,
  };
}

const BEHIND_WORTH_SAYING_MS = 15_000;
/**
 * A share of the longest queue: with room for 60,000 ms, the warning starts at 45,000 ms.
 */
const NEARLY_FULL = 0.75;

/**
 * Several notices can hold at once, and they come out in the order of the table below. The keys
 * serve as React keys, so each must stay unique.
 */
export function captureNotices({
  state,
  backlog,
  gapCount,
  error,
}: SessionCaptureStatus): { key: string; tone: Severity; text: string }[] {
  // The backlog matters only while a capture is at work. Gaps and bad endings do not depend on
  // this, so they are still told afterwards.
  const isAtWork = !IDLE_CAPTURE_STATES.has(state) && state !== "preparing";
  const seconds = Math.round(backlog.behindRealTimeMs / 1000);
  // The change to minutes is judged on the rounded seconds: 89,400 ms reads as 89 seconds, while
  // 89,500 ms becomes 90 and so 2 minutes.
  const duration = seconds < 90 ? counted(seconds, "second") : counted(Math.round(seconds / 60), "minute");
  // Without the check for zero, an empty queue with no maximum would count as full, since 0 >= 0
  // holds.
  const isNearlyFull =
    backlog.maxQueuedAudioMs > 0 && backlog.queuedAudioMs >= backlog.maxQueuedAudioMs * NEARLY_FULL;
  // Each row is a condition, key, tone and text. `as const` keeps the rows as tuples, so that the
  // tone stays a known severity. The keys "failed" and "interrupted" must match the state names,
  // because `CaptureNotices` leaves out the notice whose key is the current state.
  const notices = [
    [
      isAtWork && backlog.behindRealTimeMs >= BEHIND_WORTH_SAYING_MS,
      "behind",
      "info",
      `Transcription is about ${duration} behind the conversation. It catches up on its own.`,
    ],
    [
      isAtWork && isNearlyFull,
      "backlog",
      "warn",
      "This computer is struggling to keep up. If it falls further behind, the oldest audio is skipped and the gap is marked in the transcript.",
    ],
    [
      gapCount > 0,
      "gaps",
      "warn",
      `${counted(gapCount, "stretch", "stretches")} of this capture could not be transcribed. Each one is marked in the transcript with its time and reason.`,
    ],
    [state === "failed", "failed", "danger", error ?? "Capture stopped with a problem."],
    [
      state === "interrupted",
      "interrupted",
      "warn",
      "Capture was interrupted. The missing time is marked as a gap.",
    ],
  ] as const;
  return notices.filter(([holds]) => holds).map(([, key, tone, text]) => ({ key, tone, text }));
}

/**
 * Null means that the answer is not in yet, which must not read as a lack of support.
 */
export function localRecordingSupportText(support: ComputerSoundSupport | null): string {
  if (!support) return "Checking what this computer can record…";
  if (support.supported)
    return "This computer can record your microphone and its own sound, as two speakers: “You” and “Others on the call”.";
  // Any reason other than an old macOS gets the general sentence, which names the systems where it
  // works.
  return support.reason === "mac-too-old"
    ? "This Mac can record your microphone only. Recording the computer’s own sound needs macOS 14.2 or later."
    : "This computer can record your microphone only. Recording the computer’s own sound works on Windows and on macOS 14.2 or later.";
}

/**
 * Null means that there is nothing to tell: the sound is being recorded, or nobody asked for it.
 * In the other cases the recording goes on with the microphone alone.
 */
export function computerSoundNotice(outcome: ComputerSoundOutcome): string | null {
  if (outcome === "ok" || outcome === "not-asked") return null;
  // This one happens during a recording that had the sound, whereas the two below are known when
  // the inputs are opened.
  if (outcome === "ended")
    return "This computer’s sound isn’t shared any more, so only your microphone is being recorded. To record the others again, stop this recording and start a new one.";
  return outcome === "refused"
    ? "Your Mac didn’t allow Tavro to record its sound, so only your microphone is being recorded. Allow Tavro under System Settings, Privacy & Security, Screen & System Audio Recording, then start again."
    : "Tavro couldn’t open this computer’s sound, so only your microphone is being recorded.";
}

/** `status` is this campaign's own, or the resting one. */
export function localRecordingStatus(status: SessionCaptureStatus): Standing {
  // There is no default on purpose of the types: under strict null checks, a new capture state
  // without a case here fails to compile.
  switch (status.state) {
    case "off":
    case "preparing":
      return standing("Not recording", "Nothing from this session is being recorded.");
    case "complete":
      return standing(
        "Transcript ready",
        "The session transcript is saved in this world’s folder. Open it below.",
        "ok",
      );
    // Both share one card. An interruption that carries no error reads "Something went wrong."
    // followed by the sentence on what is kept.
    case "failed":
    case "interrupted":
      return standing("Recording stopped with a problem", failureDetail(status), "danger");
    case "stopping":
      return standing("Stopping…", "No more sound is being recorded.");
    case "processing":
      return standing(
        "Finishing the transcript",
        "Recording has stopped. Tavro is turning what it already heard into text.",
      );
    // Waiting for consent already reads as recording here, unlike on the general card, where it
    // has a warning of its own.
    case "awaiting-consent":
    case "active":
      return standing(
        "Recording on this computer",
        "Turned into text here as you go. The sound itself is never saved.",
        "ok",
      );
  }
}
