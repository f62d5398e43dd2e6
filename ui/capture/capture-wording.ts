/** What the two products call their capture, and what the frame says while one runs. */
import { isListening } from "../../common/capture/capture-states.ts";
import type { CaptureProduct, SessionCaptureStatus } from "../../common/capture/capture-wire.ts";
import type { MeetingCaptureView } from "../../common/capture/meeting-wire.ts";
import { sanitiseDisplayText } from "../../common/display-text.ts";

export const VOICE_TO_TEXT_ROUTE = "/settings?topic=writing";
/**
 * Shared by both indicator sentences, so a pause opens with the same words for the one who
 * captures and for the others.
 */
export const CAPTURE_PAUSED_LABEL = "Capture paused — reconnecting";

/**
 * The keys have to cover every CaptureProduct, because wordingOf looks them up without a check.
 */
export const CAPTURE_PRODUCT_WORDING = {
  campaign: {
    name: "Session Capture",
    noun: "session",
    place: "Campaign",
    route: "/campaign?tab=voice",
    start: "Start recording",
    stop: "Stop recording",
    transcripts: "Session transcripts",
  },
  "vodeziz-eviz": {
    name: "Meeting capture",
    noun: "meeting",
    place: "the Vodeziz’ Eviz",
    route: "/vodeziz-eviz?tab=voice",
    start: "Start capturing",
    stop: "Stop capturing",
    transcripts: "Meeting transcripts",
  },
} as const;

/**
 * A status that names no product gets the campaign's words, so callers need not handle null.
 */
export const wordingOf = (product: CaptureProduct | null) => CAPTURE_PRODUCT_WORDING[product ?? "campaign"];

/**
 * The flag counts only in a listening state, so one left set on a capture that has ended does not
 * make it paused.
 */
export const isPaused = ({ paused, state }: SessionCaptureStatus): boolean => paused && isListening(state);

/** A name from elsewhere, or null when nothing of it can be shown. */
export const shownName = (name: string | null | undefined): string | null =>
  sanitiseDisplayText(name ?? "") || null;

/**
 * The pause is tested before the switch, because a paused capture keeps its listening state:
 * "active" would otherwise claim that people are being transcribed.
 */
export function captureIndicatorSentence(status: SessionCaptureStatus): string {
  const { name, noun } = wordingOf(status.product);
  if (isPaused(status))
    return `${CAPTURE_PAUSED_LABEL}. Nobody in this ${noun} is being transcribed until Tavro can check who has agreed.`;
  // There is no default, so under strict null checks a state added without a sentence fails to
  // compile.
  switch (status.state) {
    case "preparing":
      return `${name} is starting. This ${noun} may be transcribed on this computer.`;
    case "awaiting-consent":
      return `${name} is on and waiting for people to agree. Nobody is transcribed until they do.`;
    case "stopping":
      return `${name} is stopping. This ${noun} is no longer being listened to.`;
    case "processing":
      return `${name} has stopped listening and is finishing the transcript on this computer.`;
    case "failed":
      return `${name} stopped with a problem. This ${noun} is no longer being transcribed.`;
    case "active":
    case "off":
    case "complete":
    case "interrupted":
      return `${name} is on. This ${noun} is being transcribed on this computer.`;
  }
}

/**
 * Written to stand in mid-sentence, hence the small first letters.
 */
const HOST_BY_ROLE = new Map([
  ["owner", "the world’s Owner"],
  ["admin", "an Admin of this world"],
]);

/**
 * The order matters: a pause overrides every other sentence, and the capturing computer gets its
 * own words before those meant for the other people.
 */
export function meetingIndicatorSentence({ capture }: MeetingCaptureView): string {
  if (!capture) return "";
  const name = shownName(capture.hostName);
  // The name comes first, then the role, then a general word. Without a name, the role "admin"
  // gives "an Admin of this world", and an unknown role gives "the host".
  const host = name ?? HOST_BY_ROLE.get(capture.hostRole ?? "") ?? "the host";
  if (capture.paused) {
    return capture.mine
      ? `${CAPTURE_PAUSED_LABEL}. This computer lost touch with the Vodeziz’ Eviz, so nobody is being transcribed until it can check who has agreed.`
      : `${CAPTURE_PAUSED_LABEL}. ${name ?? "The host"}’s Tavro lost touch with the Vodeziz’ Eviz, so nobody is being transcribed right now.`;
  }
  if (capture.mine)
    return "You are transcribing this meeting on this computer. Only the people who agree are transcribed.";
  // Here the host opens the sentence, so the first letter is raised: "the host" becomes "The host
  // is stopping the meeting capture."
  if (capture.state === "stopping")
    return `${host.charAt(0).toUpperCase()}${host.slice(1)} is stopping the meeting capture. Nothing more is being listened to.`;
  const who =
    capture.state === "awaiting-consent"
      ? "You are not transcribed unless you agree."
      : "Only the people who agree are transcribed.";
  // Without a name this reads "by the host, on their computer", as a role cannot stand before "’s
  // computer" here.
  return `This meeting is being transcribed by ${host}, ${name ? `on ${name}’s computer` : "on their computer"}. ${who}`;
}
