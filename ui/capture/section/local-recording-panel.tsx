/*
 * Draws the controls for recording a campaign's session on this computer. The panel reads the
 * shared capture status, narrows it to this campaign for the texts, and uses the whole of it to
 * choose between the start form, a stop button and a notice that something else is running. The
 * form only gathers choices and hands them up; the panel starts the recorder, and the outcome
 * comes back through the recorder and capture stores, not as a return value. While a recording
 * runs, the call's sound can be switched off and on over the bridge.
 */
import { useEffect, useState } from "react";

import { IDLE_CAPTURE_STATES } from "../../../common/capture/capture-states.ts";
import { RESTING_CAPTURE_STATUS, type SessionCaptureStatus } from "../../../common/capture/capture-wire.ts";
import { type ComputerSoundSupport, LOCAL_CALL_REF } from "../../../common/capture/local-capture-wire.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useCaptureStatus } from "../capture-stores.ts";
import { endLocalRecording, startLocalRecording, useLocalRecording } from "../recorder/local-recording.ts";
import { CaptureNotices, RefusedStart, StopButton } from "./capture-controls.tsx";
import {
  captureControl,
  computerSoundNotice,
  localRecordingStatus,
  localRecordingSupportText,
} from "./capture-texts.ts";
import { StandingLine } from "./section-card.tsx";

export function LocalRecordingPanel({ campaignUid }: { campaignUid: string }) {
  const status = useCaptureStatus((capture) => capture.status);
  const { isStarting, error, computerSound } = useLocalRecording();
  // Refusals and errors sit in shared stores and may be older than this mount, so they are shown
  // only after a press of Start here.
  const [hasTried, setTried] = useState(false);
  // A recording of campaign A seen from campaign B is not ours: the texts then use the resting
  // status, and the notice about another campaign appears beside the stop button. A capture still
  // preparing does not count as ours either.
  const isOurs =
    status.product === "campaign" && status.contextId === campaignUid && status.state !== "preparing";
  const own = isOurs ? status : RESTING_CAPTURE_STATUS;
  // This takes the full status and not the narrowed one, so that a capture running elsewhere still
  // takes the start form away.
  const control = captureControl(status, "campaign");
  // The store's word on computer sound matters only during this campaign's own recording; in an
  // idle state the notice is held back.
  const soundNotice = !IDLE_CAPTURE_STATES.has(own.state) && computerSoundNotice(computerSound);
  return (
    <>
      <StandingLine {...localRecordingStatus(own)} />
      <CaptureNotices status={own} />
      {soundNotice && <SeverityNotice severity="warn">{soundNotice}</SeverityNotice>}
      {hasTried && status.refusal && !isStarting && !error && (
        <RefusedStart reason={status.refusal.reason} product="campaign" />
      )}
      {hasTried && error && (
        <SeverityNotice severity="warn" live>
          {error}
        </SeverityNotice>
      )}
      {control.kind === "elsewhere" && <SeverityNotice severity="info">{control.text}</SeverityNotice>}
      {control.kind === "stop" && !isOurs && (
        <SeverityNotice severity="info">
          Another campaign is being recorded. Only one capture can run at a time.
        </SeverityNotice>
      )}
      {control.kind === "stop" || control.kind === "elsewhere" ? (
        <div className="hvk-actions">
          <StopButton label={control.label} />
          {control.kind === "stop" && computerSound === "ok" && <CallSoundButton status={status} />}
        </div>
      ) : (
        (control.kind === "start" || isStarting) && (
          <StartForm
            isStarting={isStarting}
            onStart={(choice) => {
              // Set before the start, so that a refusal or an error from this very attempt may be
              // shown.
              setTried(true);
              void startLocalRecording(campaignUid, choice);
            }}
          />
        )
      )}
    </>
  );
}

/** It goes while a recording runs, and its tick with it: each recording is confirmed anew. */
function StartForm({
  isStarting,
  onStart,
}: {
  isStarting: boolean;
  onStart: (choice: { withComputerSound: boolean }) => void;
}) {
  // Null means that the bridge has not answered yet, and Start stays disabled until it has.
  const [support, setSupport] = useState<ComputerSoundSupport | null>(null);
  const [wantsSound, setWantsSound] = useState(true);
  const [hasAgreed, setAgreed] = useState(false);
  // Asked once for each mount. A failed question counts as "not supported", which is still an
  // answer: Start can be used, and the recording goes ahead without the computer's sound.
  useEffect(() => {
    bridge()
      .localCaptureSupport()
      .then(setSupport, () => setSupport({ supported: false, reason: "platform" }));
  }, []);
  // The wish starts as true, so it must be joined with the support: wanted but unsupported, or not
  // yet known, gives false, and onStart never asks for sound that was not reported as supported.
  const withComputerSound = wantsSound && support?.supported === true;
  return (
    <>
      <p className="hvk-note">{localRecordingSupportText(support)}</p>
      {support?.supported && (
        <TickBox checked={wantsSound} disabled={isStarting} onChange={setWantsSound}>
          Record this computer’s sound too
        </TickBox>
      )}
      {withComputerSound && (
        <p className="hvk-note">
          You will be asked what to share. Choose a whole screen and switch its sound on; only the sound is
          used.
        </p>
      )}
      <TickBox checked={hasAgreed} disabled={isStarting} onChange={setAgreed}>
        Everyone who will be heard has been told, and has agreed
      </TickBox>
      <div className="hvk-actions">
        <Button
          look="primary"
          icon="mic"
          disabled={!hasAgreed || !support}
          busy={isStarting}
          busyLabel="Starting…"
          onClick={() => onStart({ withComputerSound })}
        >
          Start recording
        </Button>
        {isStarting && <Button onClick={endLocalRecording}>Cancel</Button>}
      </div>
    </>
  );
}

function CallSoundButton({ status }: { status: SessionCaptureStatus }) {
  // Read from the status and not kept locally, so the label changes only when a new status shows
  // the call's consent as granted or not.
  const isOn = status.participants.some(
    ({ participantRef, consent }) => participantRef === LOCAL_CALL_REF && consent === "granted",
  );
  // Switching on needs a fresh confirmation, switching off does not. With isOn true the dialog is
  // skipped and { on: false, everyoneAgreed: false } is sent; with isOn false, a declined dialog
  // returns before anything is sent.
  async function toggle(): Promise<void> {
    const everyoneAgreed =
      !isOn &&
      (await confirmDialog("Has everyone on the call been told, and agreed to be recorded?", {
        title: "Record the call again?",
        okLabel: "Everyone has agreed",
      }));
    if (!isOn && !everyoneAgreed) return;
    // A rejected call and an answer of false end in the same dialog.
    const hasChanged = await bridge()
      .localCaptureCallSound({ on: !isOn, everyoneAgreed })
      .catch(() => false);
    if (!hasChanged)
      await alertDialog("Nothing was changed. Stop this recording, then start a new one.", {
        title: "That did not work",
      });
  }
  return (
    <Button onClick={() => void toggle()}>
      {isOn ? "Stop recording the call" : "Record the call again"}
    </Button>
  );
}
