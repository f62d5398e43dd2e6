import { useNavigate } from "react-router";

import { IDLE_CAPTURE_STATES } from "../../common/capture/capture-states.ts";
import { Button } from "../widgets/button.tsx";
import { useCaptureStatus, useMeetingView } from "./capture-stores.ts";
import {
  captureIndicatorSentence,
  isPaused,
  meetingIndicatorSentence,
  wordingOf,
} from "./capture-wording.ts";
import { useListening } from "./dictation/use-dictation-take.ts";
import { useLocalRecording } from "./recorder/local-recording.ts";

/** Says on every screen that something is listening, here or on the computer of a meeting's host. */
export function CaptureIndicator() {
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
    </>
  );
}

function RunningCapture() {
  const navigate = useNavigate();
  const known = useCaptureStatus((capture) => capture.status);
  const view = useMeetingView((meeting) => meeting.view);
  // The microphone opens before the core hears of the start, and until a capture exists the status names the last one's product.
  const isStartingHere = useLocalRecording((recording) => recording.isStarting);
  const isStarting = known.state === "preparing" || (isStartingHere && IDLE_CAPTURE_STATES.has(known.state));
  const status = isStarting
    ? ({ ...known, state: "preparing", product: isStartingHere ? "campaign" : "vodeziz-eviz" } as const)
    : known;

  if (!IDLE_CAPTURE_STATES.has(status.state)) {
    const { name, route } = wordingOf(status.product);
    const state = isPaused(status) ? "paused" : status.state;
    return (
      <Indicator
        state={state}
        sentence={captureIndicatorSentence(status)}
        action={`${name} controls`}
        onAction={() => void navigate(route)}
      />
    );
  }
  if (!view.capture) return null;
  return (
    <Indicator
      state={view.capture.paused ? "paused" : view.capture.state}
      sentence={meetingIndicatorSentence(view)}
      action={view.myConsent === "agreed" ? "Withdraw or review" : "Answer or review"}
      onAction={() => void navigate(wordingOf("vodeziz-eviz").route)}
    />
  );
}

function Indicator({
  state,
  sentence,
  action,
  onAction,
}: {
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
