/** The capture and the meeting as the core last told of them. The window decides nothing about either. */
import { create } from "zustand";

import { CAPTURE_STATES } from "../../common/capture/capture-states.ts";
import {
  CAPTURE_PRODUCTS,
  type CaptureProduct,
  CONSENT_BINDINGS,
  NOT_CAPTURING,
  RESTING_CAPTURE_STATUS,
  type SessionCaptureStatus,
} from "../../common/capture/capture-wire.ts";
import {
  consentRefusal,
  MEETING_CAPTURE_STATES,
  MEETING_CONSENTS,
  MEETING_OFF_VIEW,
  type MeetingCaptureView,
  type MeetingConsentResult,
  OWN_CONSENTS,
} from "../../common/capture/meeting-wire.ts";
import {
  anyText,
  finiteNumber,
  flag,
  isTrue,
  memberOf,
  nullOr,
  oneOf,
  orElse,
  record,
  rowsOrNone,
} from "../../common/readers.ts";
import { isMapping, isOneOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { sayIfElsewhere } from "../services/notifications.ts";
import { wordingOf } from "./capture-wording.ts";
import { captureRefusalView } from "./section/capture-texts.ts";

const textOrNull = orElse(anyText, null);
const readNotice = record({ captureId: textOrNull, capturing: oneOf(true), text: orElse(anyText, "") });

function parseCaptureStatus(raw: unknown): SessionCaptureStatus {
  if (!isMapping(raw) || !isOneOf(CAPTURE_STATES, raw["state"])) return RESTING_CAPTURE_STATUS;
  const status: SessionCaptureStatus = { ...RESTING_CAPTURE_STATUS, ...raw };
  return {
    ...status,
    notice: readNotice(raw["notice"]) ?? NOT_CAPTURING,
    participants: Array.isArray(status.participants) ? status.participants : [],
    backlog: isMapping(raw["backlog"]) ? status.backlog : RESTING_CAPTURE_STATUS.backlog,
  };
}

const readMeeting = record({
  product: orElse(oneOf(...CAPTURE_PRODUCTS), "vodeziz-eviz"),
  available: isTrue,
  role: orElse(oneOf("host", "participant"), "none"),
  problem: orElse(oneOf("unreachable"), null),
  // None is asked of the host, also on a second computer that captures nothing itself.
  myConsent: nullOr(orElse(oneOf(...OWN_CONSENTS), "not-yet")),
  capture: orElse(
    record({
      captureId: anyText,
      state: orElse(oneOf(...MEETING_CAPTURE_STATES), "active"),
      startedAt: orElse(anyText, ""),
      mine: isTrue,
      hostName: textOrNull,
      hostRole: textOrNull,
      agreedCount: orElse(finiteNumber, 0),
      withdrawnCount: orElse(finiteNumber, 0),
      paused: isTrue,
    }),
    null,
  ),
  people: rowsOrNone(
    record({
      key: anyText,
      name: textOrNull,
      consent: orElse(oneOf(...MEETING_CONSENTS), "not-transcribed"),
      binding: orElse(oneOf(...CONSENT_BINDINGS), null),
      transcribing: orElse(flag, null),
      isYou: isTrue,
      halvekName: textOrNull,
      verifiedLink: isTrue,
    }),
  ),
});

function parseMeetingCaptureView(raw: unknown): MeetingCaptureView {
  const view = readMeeting(raw) ?? MEETING_OFF_VIEW;
  return view.capture && !view.capture.mine ? view : { ...view, myConsent: null };
}

export const useCaptureStatus = create(() => ({
  status: RESTING_CAPTURE_STATUS,
  /** While a stop that somebody pressed here is under way. */
  isStopAsked: false,
  /** The capture failed while its controls were not on screen, and they have not been since. */
  isFailureUnseen: false,
}));
export const useMeetingView = create(() => ({ view: MEETING_OFF_VIEW }));

export const hearCaptureStatus = (raw: unknown): void =>
  useCaptureStatus.setState({ status: parseCaptureStatus(raw) });
export const hearMeetingView = (raw: unknown): void =>
  useMeetingView.setState({ view: parseMeetingCaptureView(raw) });

/** Also keeps the core watching the meeting for another minute. */
export function lookAtMeeting(): Promise<void> {
  return bridge()
    .sessionCaptureMeeting()
    .then(hearMeetingView, () => undefined);
}

/** Whoever has turned to another screen by then would think that it runs. */
export function tellOfNoStart(product: CaptureProduct, why: string): void {
  const { name, route } = wordingOf(product);
  sayIfElsewhere({ kind: "problem", message: `${name} didn’t start. ${why}`, to: route });
}

export async function startCapture(product: CaptureProduct): Promise<"started" | "refused" | "unreachable"> {
  const answer = await bridge()
    .sessionCaptureStart()
    .catch(() => null);
  if (!answer) return "unreachable";
  // `busy` is the one refusal that the core's own status does not keep.
  hearCaptureStatus(
    answer.ok
      ? answer.status
      : { ...answer.status, refusal: { reason: answer.reason, message: answer.message } },
  );
  if (answer.ok) return "started";
  tellOfNoStart(product, captureRefusalView(answer.reason, product).detail);
  return "refused";
}

/** What comes of it is pushed. */
export async function stopCapture(): Promise<void> {
  useCaptureStatus.setState({ isStopAsked: true });
  await bridge()
    .sessionCaptureStop()
    .catch(() => null);
  useCaptureStatus.setState({ isStopAsked: false });
}

export async function answerMeetingCapture(
  captureId: string,
  granted: boolean,
): Promise<MeetingConsentResult> {
  const answer = await bridge()
    .sessionCaptureMeetingConsent({ captureId, granted })
    .catch(() => null);
  // The view stays then: the question must not vanish as if it had been answered.
  if (!answer) return consentRefusal("unreachable", useMeetingView.getState().view);
  hearMeetingView(memberOf(answer, "view"));
  // Whoever believes that they have withdrawn would go on being transcribed.
  if (!answer.ok)
    sayIfElsewhere({ kind: "problem", message: answer.message, to: wordingOf("vodeziz-eviz").route });
  return answer;
}
