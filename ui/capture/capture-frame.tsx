/** What the frame gives every screen of a world: dictation, the voice section, and the window's two jobs for a capture. */
import { lazy, type ReactNode, useEffect } from "react";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { VoiceSectionProvider } from "../services/voice-section.tsx";
import { DictationProvider, type DrawDictation } from "../widgets/field-frame.ts";
import { hearCaptureStatus, hearMeetingView, lookAtMeeting, useCaptureStatus } from "./capture-stores.ts";
import { DictationButton } from "./dictation/dictation-button.tsx";
import { dictationSupported } from "./dictation/dictation-take.ts";
import { endLocalRecording, startRecorderHost } from "./recorder/local-recording.ts";
import { followVoice } from "./section/voice-store.ts";
import { hearModelStatus, readModelStatus } from "./speech/speech-model-store.ts";
import { sharedTranscriber } from "./speech/speech-transcriber.ts";
import { startTranscriptionHost } from "./speech/transcription-host.ts";

const VoiceAndCaptureSection = lazy(async () => ({
  default: (await import("./section/voice-and-capture-section.tsx")).VoiceAndCaptureSection,
}));

const drawDictation: DrawDictation = (field) => <DictationButton {...field} />;

let followed: Devadidov | undefined;

/** Once a page. A transcript that is being finished needs the speech worker even when its world is closed. */
function followCore(core: Devadidov): void {
  followed = core;
  core.onDictationStatus(hearModelStatus);
  core.onSessionCaptureMeeting(hearMeetingView);
  core.onSessionCaptureStatus((status) => {
    const wasPreparing = useCaptureStatus.getState().status.state === "preparing";
    hearCaptureStatus(status);
    // Or the first chunk would pay for the loading out of its own time.
    if (status.state === "preparing" && !wasPreparing) sharedTranscriber.warmUp();
  });
  void Promise.allSettled([
    core.sessionCaptureStatus().then(hearCaptureStatus),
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
