/*
 * Shows a meeting's capture to the people in it and gives its controls to whoever may use them.
 * Two stores feed it: the meeting view, which says what runs in the world and who agreed, and the
 * capture status, which says what this computer is doing. The panel keeps the view fresh by
 * looking at the meeting for as long as it is mounted. Starting, stopping and answering go through
 * the capture stores, and the screen follows what those stores then hold.
 */
import { useEffect, useState } from "react";

import { RESTING_CAPTURE_STATUS } from "../../../common/capture/capture-wire.ts";
import type { MeetingCaptureView } from "../../../common/capture/meeting-wire.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import {
  answerMeetingCapture,
  lookAtMeeting,
  startCapture,
  useCaptureStatus,
  useMeetingView,
} from "../capture-stores.ts";
import { meetingIndicatorSentence, wordingOf } from "../capture-wording.ts";
import { CaptureNotices, RefusedStart, StopButton } from "./capture-controls.tsx";
import { captureControl, captureStatusCard, standing } from "./capture-texts.ts";
import {
  CONSENT_DETAIL,
  isOwnFromElsewhere,
  meetingPeopleRows,
  myMeetingConsentPanel,
} from "./meeting-texts.ts";
import { StandingLine } from "./section-card.tsx";

/** The core stops watching a meeting a minute after the last look. */
const LOOK_EVERY_MS = 20_000;

export function MeetingPanel({ worldUid }: { worldUid: string | null }) {
  const view = useMeetingView((meeting) => meeting.view);
  const status = useCaptureStatus((capture) => capture.status);
  // Looks at once and then every 20 seconds, which puts about three looks in the core's minute, so
  // a single late or failed one does not end the watching. Unmounting stops the timer, and with it
  // the looks from here.
  useEffect(() => {
    void lookAtMeeting();
    const timer = setInterval(() => void lookAtMeeting(), LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, []);

  const control = captureControl(status, "vodeziz-eviz");
  // This is also true for the host's own capture when it runs on another computer or was left
  // behind, because "mine" is false there too.
  const isOthers = view.capture !== null && !view.capture.mine;
  // Whenever this computer has anything but a plain start to offer, the controls show whatever the
  // role. A plain start is for the host alone, and only if no capture runs or the running one is
  // the host's own from elsewhere.
  const hasControls =
    control.kind !== "start" || (view.role === "host" && (!isOthers || isOwnFromElsewhere(view)));
  // While preparing, neither product nor world is compared, so the status counts as ours in any
  // world.
  const isOurs =
    status.state === "preparing" || (status.product === "vodeziz-eviz" && status.contextId === worldUid);
  const own = isOurs ? status : RESTING_CAPTURE_STATUS;
  return (
    <>
      <StandingLine
        {...(hasControls && !isOthers ? captureStatusCard(own, "vodeziz-eviz") : memberStanding(view))}
      />
      {view.problem && !status.paused && (
        <SeverityNotice severity="warn">
          Tavro can’t reach the Vodeziz’ Eviz just now, so this may be out of date.
        </SeverityNotice>
      )}
      {view.capture && (
        <OwnConsent key={view.capture.captureId} view={view} captureId={view.capture.captureId} />
      )}
      {view.people.length > 0 && <People view={view} />}
      {hasControls && own.state !== "preparing" && <CaptureNotices status={own} />}
      {hasControls && <HostControls />}
    </>
  );
}

/**
 * The order of the cases counts. A host's capture from elsewhere also has view.capture set, so it
 * must be tested first, or it would be announced like anybody's. A running capture is likewise
 * told before availability is looked at.
 */
function memberStanding(view: MeetingCaptureView) {
  if (isOwnFromElsewhere(view))
    return standing(
      "Your earlier capture is still on",
      "You started it on another computer, or Tavro closed before it ended. The others are told that they are being transcribed until you stop it, or start a new one here.",
      "warn",
    );
  if (view.capture)
    return standing(
      "Meeting capture is on",
      meetingIndicatorSentence(view),
      view.capture.paused ? "warn" : "ok",
    );
  if (!view.available)
    return standing("Meeting capture isn’t available here yet", "It is not anything you did.");
  return standing(
    "Meeting capture is off",
    view.role === "none"
      ? "A meeting can be captured once this world is hosted and you are signed in as one of its members."
      : "Nothing from this meeting is being transcribed. The world’s Owner or an Admin can start it, and you are asked before your voice is.",
  );
}

/**
 * A start's outcome comes from its promise, but the reason for a refusal is read from the shared
 * status. Both are needed before the refusal is shown, so an older one left in the status stays
 * hidden after a fresh mount.
 */
function HostControls() {
  const status = useCaptureStatus((capture) => capture.status);
  // With an earlier capture the host gets two buttons: Start, to begin a new one here, and Stop,
  // to end the old one.
  const hasEarlier = useMeetingView(({ view }) => isOwnFromElsewhere(view));
  const [outcome, setOutcome] = useState<Awaited<ReturnType<typeof startCapture>> | null>(null);
  const control = captureControl(status, "vodeziz-eviz");
  // Stands after the hooks, which React needs to run in the same order at every render. The
  // component stays mounted meanwhile, so the outcome is kept.
  if (control.kind === "working") return null;
  return (
    <>
      {outcome === "refused" && status.refusal && (
        <RefusedStart reason={status.refusal.reason} product="vodeziz-eviz" />
      )}
      {outcome === "unreachable" && (
        <SeverityNotice severity="warn" live>
          Tavro couldn’t start capturing, so nothing was started. Try again.
        </SeverityNotice>
      )}
      {control.kind === "elsewhere" && <SeverityNotice severity="info">{control.text}</SeverityNotice>}
      <div className="hvk-actions">
        {control.kind === "start" ? (
          <Button
            look="primary"
            icon="circle-dot"
            onClick={() => void startCapture("vodeziz-eviz").then(setOutcome)}
          >
            {control.label}
          </Button>
        ) : (
          <StopButton label={control.label} />
        )}
        {hasEarlier && control.kind === "start" && <StopButton label={wordingOf("vodeziz-eviz").stop} />}
      </div>
    </>
  );
}

/**
 * The panel keys this by the capture's id, so a new capture begins with no pending answer and no
 * old failure.
 */
function OwnConsent({ view, captureId }: { view: MeetingCaptureView; captureId: string }) {
  // Holds the answer on its way: true for allowing, false for refusing or withdrawing, null for
  // none. With true, only the allowing button is busy, while all of them are disabled.
  const [sending, setSending] = useState<boolean | null>(null);
  // The consent seen at the failure is kept with the message. Failed at "not-yet" and now
  // "agreed", the two differ and the message is hidden; still "not-yet", it stays.
  const [failure, setFailure] = useState<{ message: string; consent: typeof view.myConsent } | null>(null);
  const panel = myMeetingConsentPanel(view);
  if (!panel) return null;

  async function answer(granted: boolean): Promise<void> {
    setSending(granted);
    const result = await answerMeetingCapture(captureId, granted);
    // Read from the store after the wait, because the view in this closure is the one from before
    // the answer was sent.
    const { myConsent: consent } = useMeetingView.getState().view;
    setFailure(result.ok ? null : { message: result.message, consent });
    setSending(null);
  }
  return (
    <div className="capture-consent" data-tone={panel.tone} data-testid="own-consent">
      <b role="status">{panel.standing}</b>
      <p className="hvk-note">{CONSENT_DETAIL}</p>
      {/* Perhaps only the answer to it was lost, and the next look at the meeting shows that it holds. */}
      {failure?.consent === view.myConsent && (
        <SeverityNotice severity="danger" live>
          {failure.message}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        {panel.answers.map(({ label, granted }) => (
          <Button
            key={label}
            busy={sending === granted}
            disabled={sending !== null}
            onClick={() => void answer(granted)}
          >
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}

/**
 * Missing parts are filtered out before joining, so a row with only one of them has no stray dot.
 * The chip's tone follows the consent, while the note tells whether the person is being
 * transcribed now.
 */
function People({ view }: { view: MeetingCaptureView }) {
  return (
    <ul className="capture-people" aria-label="Who is transcribed">
      {meetingPeopleRows(view).map(
        ({ key, name, identity, consentLabel, isHeard, bindingLabel, transcribing }) => (
          <li key={key}>
            <div className="capture-people__name">
              {name}
              <p className="hvk-note">{[transcribing, bindingLabel, identity].filter(Boolean).join(" · ")}</p>
            </div>
            <Chip tone={isHeard ? "ok" : "neutral"}>{consentLabel}</Chip>
          </li>
        ),
      )}
    </ul>
  );
}
