/** What the frame gives every screen of a world: dictation, the voice section, and the window's two jobs for a capture. */
import { lazy, type ReactNode, useEffect } from "react";

import { IDLE_CAPTURE_STATES } from "../../common/capture/capture-states.ts";
import type { SessionCaptureStatus } from "../../common/capture/capture-wire.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { sayIfElsewhere, useNotificationStore } from "../services/notifications.ts";
import { VoiceSectionProvider } from "../services/voice-section.tsx";
import { DictationProvider, type DrawDictation } from "../widgets/field-frame.ts";
import { showSameForm } from "../widgets/routes.ts";
import { hearCaptureStatus, hearMeetingView, lookAtMeeting, useCaptureStatus } from "./capture-stores.ts";
import { wordingOf } from "./capture-wording.ts";
import { DictationButton } from "./dictation/dictation-button.tsx";
import { dictationSupported } from "./dictation/dictation-take.ts";
import { endLocalRecording, startRecorderHost } from "./recorder/local-recording.ts";
import { followVoice } from "./section/voice-store.ts";
import { hearModelStatus, readModelStatus, useSpeechModel } from "./speech/speech-model-store.ts";
import { sharedTranscriber, unloadSpeechModel } from "./speech/speech-transcriber.ts";
import { startTranscriptionHost } from "./speech/transcription-host.ts";

const VoiceAndCaptureSection = lazy(async () => ({
  default: (await import("./section/voice-and-capture-section.tsx")).VoiceAndCaptureSection,
}));

const drawDictation: DrawDictation = (field) => <DictationButton {...field} />;

let followed: ScreenBridge | undefined;

/** Whoever runs the game on another screen would not miss the sign that a capture is on. */
function tellOfFailure({ product, error }: SessionCaptureStatus): void {
  const { name, route } = wordingOf(product);
  useCaptureStatus.setState({ isFailureUnseen: !showSameForm(route, location.hash.slice(1)) });
  useNotificationStore.getState().push({
    kind: "problem",
    message: `${name} stopped with a problem. ${error ?? "Whatever was transcribed before that is kept."}`,
    to: route,
  });
}

/** The service may have given it up after an outage, and then nothing goes on once the line is back. */
function tellOfEnd({ product }: SessionCaptureStatus): void {
  const { name, route } = wordingOf(product);
  sayIfElsewhere({
    kind: "problem",
    message: `${name} has ended by itself. What was transcribed until then is kept.`,
    to: route,
  });
}

/** Once a page. A transcript that is being finished needs the speech worker even when its world is closed. */
function followCore(core: ScreenBridge): void {
  followed = core;
  core.onDictationStatus(hearModelStatus);
  core.onSessionCaptureMeeting(hearMeetingView);
  core.onSessionCaptureStatus((status) => {
    const {
      status: { state: before },
      isStopAsked,
    } = useCaptureStatus.getState();
    hearCaptureStatus(status);
    if (status.state === before) return;
    // Or the first chunk would pay for the loading out of its own time.
    if (status.state === "preparing") sharedTranscriber.warmUp();
    if (status.state === "failed") tellOfFailure(status);
    // A recording on this computer ends by itself only with its world.
    if (status.state === "stopping" && !isStopAsked && status.product === "vodeziz-eviz") tellOfEnd(status);
    // It was removed while the capture still needed it.
    const isModelGone = useSpeechModel.getState().status?.state === "not-installed";
    if (isModelGone && IDLE_CAPTURE_STATES.has(status.state)) unloadSpeechModel();
  });
  void Promise.allSettled([
    core.sessionCaptureStatus().then((status) => {
      const isNews = status.state !== useCaptureStatus.getState().status.state;
      hearCaptureStatus(status);
      // It failed with the page before this one, which could tell nobody.
      if (isNews && status.state === "failed") tellOfFailure(status);
    }),
    readModelStatus(),
    lookAtMeeting(),
    followVoice(core),
    startTranscriptionHost(core, sharedTranscriber),
    startRecorderHost(core),
  ]);
}

export function CaptureFrame({ children }: { children: ReactNode }) {
  useEffect(() => {
    const core = bridgeIfPresent();
    if (core && core !== followed) followCore(core);
    return endLocalRecording;
  }, []);
  return (
    <DictationProvider value={dictationSupported() ? drawDictation : null}>
      <VoiceSectionProvider value={VoiceAndCaptureSection}>{children}</VoiceSectionProvider>
    </DictationProvider>
  );
}
