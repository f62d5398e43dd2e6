/** What a member is asked about the meeting's capture, and what is said of the people in it. */
import type { MeetingCaptureView } from "../../../common/capture/meeting-wire.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import { shownName } from "../capture-wording.ts";

export const CONSENT_DETAIL =
  "What you say is turned into text on the host’s computer and kept in their copy of this world. The host may send that text to Tavro AI for a summary. Audio is never saved or sent there. You can withdraw at any time: nothing you say after that is transcribed, and what was transcribed before stays.";

/**
 * The standing is the sentence shown above the buttons, and each answer's granted value is what is
 * sent when its button is pressed.
 */
interface ConsentPanel {
  standing: string;
  tone: Severity;
  answers: { label: string; granted: boolean }[];
}

/**
 * Keyed by the member's consent. Checking with "satisfies" keeps the exact keys, so the lookup
 * below is typed by them; null for "removed" means that nothing is asked or shown.
 */
const PANELS = {
  agreed: {
    standing: "You agreed. Your voice is being transcribed while you are in the call.",
    tone: "ok",
    answers: [{ label: "Withdraw my agreement", granted: false }],
  },
  withdrawn: {
    standing: "You are not being transcribed. You said no, or withdrew.",
    tone: "info",
    answers: [{ label: "Allow after all", granted: true }],
  },
  "not-yet": {
    standing: "May this meeting transcribe your voice? You are not transcribed unless you allow it.",
    tone: "warn",
    answers: [
      { label: "Allow", granted: true },
      { label: "Don’t allow", granted: false },
    ],
  },
  removed: null,
} satisfies Record<string, ConsentPanel | null>;

/**
 * Gives null when there is nothing to answer: no capture, one run from here, one already stopping,
 * or a viewer with no consent of their own. So "not-yet" during an active capture asks with two
 * buttons, and the same consent while stopping asks nothing.
 */
export function myMeetingConsentPanel({ capture, myConsent }: MeetingCaptureView): ConsentPanel | null {
  return !capture || capture.mine || capture.state === "stopping" || myConsent === null
    ? null
    : PANELS[myConsent];
}

/** The host's own, but not of this computer: another one's, or left behind by a crash, and then nothing else ends it. */
export const isOwnFromElsewhere = ({ capture, myConsent }: MeetingCaptureView): boolean =>
  capture !== null && !capture.mine && myConsent === null;

/**
 * Wider than the panels above: it also covers the host and people who are not transcribed, who
 * appear in the list but have no question to answer.
 */
const CONSENT_LABELS = {
  host: "Capturing",
  agreed: "Agreed",
  withdrawn: "Said no",
  removed: "Removed",
  "not-yet": "Not answered",
  "not-transcribed": "Not transcribed",
};
const BINDING_LABELS = {
  none: "No voice in the call is known to be theirs",
  verified: "Voice confirmed",
  unverified: "Voice not confirmed",
  contradicted: "That voice is not theirs",
};

/**
 * Turns each person into ready texts. The name in the world comes before the one in the call, then
 * a general wording, so a row is never without a name.
 */
export function meetingPeopleRows({ people }: MeetingCaptureView) {
  return people.map(({ key, consent, binding, transcribing, isYou, verifiedLink, ...person }) => {
    const [inWorld, inCall] = [shownName(person.halvekName), shownName(person.name)];
    const name = inWorld ?? inCall ?? (consent === "host" ? "The host" : "Someone in this world");
    // The call's name is added only where it tells something new: "Ada" in the world and "Bell" in
    // the call give "Discord: Bell", but "Ada" in both gives nothing. If no part is left, the
    // empty join becomes null.
    const identity = [
      inWorld && inCall && inWorld !== inCall && `Discord: ${inCall}`,
      verifiedLink && "Linked to their Discord account",
    ];
    // The transcribing value has three cases: null says nothing, while false says outright that
    // the person is not being transcribed now. isHeard rests on consent alone, so it can be true
    // for somebody who is silent or away.
    return {
      key,
      name: isYou ? `${name} (you)` : name,
      identity: identity.filter(Boolean).join(" · ") || null,
      consentLabel: CONSENT_LABELS[consent],
      isHeard: consent === "host" || consent === "agreed",
      bindingLabel: binding && BINDING_LABELS[binding],
      transcribing:
        transcribing === null ? null : transcribing ? "Being transcribed now" : "Not being transcribed now",
    };
  });
}
