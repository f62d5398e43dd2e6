/*
 * Shows what is listening or being transcribed, and gives each a button to end it or reach its
 * controls. Dictation, a capture and a voice call are read from separate stores and can appear
 * side by side. CoveredMicrophone folds them into one row with one button for when the frame is
 * hidden. Otherwise a capture reported by this computer's own status goes before the meeting view.
 */
import { useNavigate } from "react-router";

import { IDLE_CAPTURE_STATES, isListening } from "../../common/capture/capture-states.ts";
import { Button } from "../widgets/button.tsx";
import { useCaptureStatus, useMeetingView } from "./capture-stores.ts";
import {
  captureIndicatorSentence,
  isPaused,
  meetingIndicatorSentence,
  wordingOf,
} from "./capture-wording.ts";
import { useListening } from "./dictation/use-dictation-take.ts";
import { endLocalRecording, useLocalRecording } from "./recorder/local-recording.ts";
import { isOwnFromElsewhere } from "./section/meeting-texts.ts";
import { isInCall, runVoiceCommand, useVoiceStore } from "./section/voice-store.ts";

/** Says on every screen that something is listening, here or on the computer of a meeting's host. */
export function CaptureIndicator() {
  // The finish function doubles as the sign that dictation is on; without one the row is not
  // drawn.
  const finishDictation = useListening((listening) => listening.finish);
  return (
    <>
      {finishDictation && (
        <Indicator
          state="dictating"
          sentence="Listening. The microphone is on."
          action="Stop"
          onAction={finishDictation}
        />
      )}
      <RunningCapture />
      <RunningCall />
    </>
  );
}

/** For the screen that covers the frame while its world cannot be read: what listens behind it goes on. */
export function CoveredMicrophone() {
  const finishDictation = useListening((listening) => listening.finish);
  // Covers the time when the recorder is opening and the status does not yet show a recording.
  const isStarting = useLocalRecording((recording) => recording.isStarting);
  // Limited to "campaign", so a meeting capture alone does not bring up this row.
  const isRecording = useCaptureStatus(
    ({ status }) => status.product === "campaign" && isListening(status.state),
  );
  const isCalling = useVoiceStore(({ voice }) => isInCall(voice));
  if (!finishDictation && !isStarting && !isRecording && !isCalling) return null;

  // Several of these may be on at once, so one press ends them all, although the label speaks only
  // of the call when there is one. Leaving the call is asked only when there is a call to leave.
  function turnOff(): void {
    finishDictation?.();
    endLocalRecording();
    if (isCalling) void runVoiceCommand((core) => core.discordVoiceLeave());
  }
  return (
    <div className="capture-covered">
      <Indicator
        state="active"
        sentence={isCalling ? "You are still in the voice call." : "The microphone is still on."}
        action={isCalling ? "Leave voice" : "Turn it off"}
        onAction={turnOff}
      />
    </div>
  );
}

/** Short, for it often stands beside a capture's sentence. */
function RunningCall() {
  const navigate = useNavigate();
  // Null stands for not being in a call and hides the button. Muting does not: a muted call keeps
  // its button with other words.
  const product = useVoiceStore(({ voice }) => (isInCall(voice) ? voice.product : null));
  const isMuted = useVoiceStore(({ voice }) => voice.self.muted);
  if (product === null) return null;
  const { place, route } = wordingOf(product);
  return (
    <div className="capture-call" role="status" data-muted={isMuted}>
      <Button
        look="quiet"
        size="small"
        icon={isMuted ? "mic-off" : "mic"}
        title={`You are in a voice call in ${place}. Go to its controls.`}
        onClick={() => void navigate(route)}
      >
        {isMuted ? "Muted in call" : "Microphone on"}
      </Button>
    </div>
  );
}

/**
 * Draws at most one row. The local status comes first, with a failure nobody has seen, and the
 * meeting view is used only when neither has anything to show.
 */
function RunningCapture() {
  const navigate = useNavigate();
  const { status: known, isFailureUnseen } = useCaptureStatus();
  const view = useMeetingView((meeting) => meeting.view);
  // The microphone opens before the core hears of the start, and until a capture exists the status names the last one's product.
  const isStartingHere = useLocalRecording((recording) => recording.isStarting);
  // If the last capture is "complete" and a recording is just opening here, this is true and the
  // row already says that it is starting.
  const isStarting = known.state === "preparing" || (isStartingHere && IDLE_CAPTURE_STATES.has(known.state));
  // The product is replaced as well, since the status may still name the previous one. A start
  // that is not the local recorder's is taken for a meeting capture.
  const status = isStarting
    ? ({ ...known, state: "preparing", product: isStartingHere ? "campaign" : "vodeziz-eviz" } as const)
    : known;

  // The second half keeps an unseen failure on show even where its state counts as idle.
  if (!IDLE_CAPTURE_STATES.has(status.state) || (status.state === "failed" && isFailureUnseen)) {
    const { name, route } = wordingOf(status.product);
    const state = isPaused(status) ? "paused" : status.state;
    return (
      <Indicator
        state={state}
        sentence={captureIndicatorSentence(status)}
        action={`${name} controls`}
        onAction={() => {
          // Going to the controls counts as having seen the failure, so its row does not come back
          // afterwards.
          useCaptureStatus.setState({ isFailureUnseen: false });
          void navigate(route);
        }}
      />
    );
  }
  if (!view.capture) return null;
  const { name, route } = wordingOf("vodeziz-eviz");
  const toAnswer = view.myConsent === "agreed" ? "Withdraw or review" : "Answer or review";
  // A capture that is the user's own needs no consent from them, so the sentence and the button
  // lead to its controls instead of a question.
  const isOwn = isOwnFromElsewhere(view);
  return (
    <Indicator
      state={view.capture.paused ? "paused" : view.capture.state}
      sentence={isOwn ? "Your earlier meeting capture is still on." : meetingIndicatorSentence(view)}
      action={isOwn ? `${name} controls` : toAnswer}
      onAction={() => void navigate(route)}
    />
  );
}

function Indicator({
  state,
  sentence,
  action,
  onAction,
}: {
  /**
   * A plain string, because it only becomes data-state and callers also pass values such as
   * "dictating" and "paused".
   */
  state: string;
  sentence: string;
  action: string;
  onAction: () => void;
}) {
  return (
    <div className="capture-indicator" role="status" data-state={state} data-testid="capture-indicator">
      <span className="capture-dot" />
      <span className="hvk-clip" title={sentence}>
        {sentence}
      </span>
      <Button look="link" size="small" onClick={onAction}>
        {action}
      </Button>
    </div>
  );
}
