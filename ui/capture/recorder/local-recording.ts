/** Starting a recording on this computer. One that does not start leaves no input open and nothing armed. */
import { create } from "zustand";

import { CAPTURING_STATES, isListening } from "../../../common/capture/capture-states.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge, type ScreenBridge } from "../../bridge/devadidov.ts";
import { asLongRun, type LongRun } from "../../services/long-runs.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { startCapture, stopCapture, tellOfNoStart, useCaptureStatus } from "../capture-stores.ts";
import { wordingOf } from "../capture-wording.ts";
import { browserAudio } from "./audio-environment.ts";
import { type ComputerSoundOutcome, LocalRecorder } from "./local-recorder.ts";

interface LocalRecordingState {
  isStarting: boolean;
  error: string | null;
  computerSound: ComputerSoundOutcome;
}

export const useLocalRecording = create<LocalRecordingState>(() => ({
  isStarting: false,
  error: null,
  computerSound: "not-asked",
}));

const NO_RECORDER = "The recorder isn’t ready in this window yet. Wait a moment, then try again.";
const NOT_STARTED = "Tavro couldn’t start recording, so nothing was started. Try again.";

let recorder: LocalRecorder | null = null;
let starting: AbortController | null = null;

/** The browser offers to stop sharing as long as a recording lasts. From then on the others are not heard. */
function tellOfEndedSound(): void {
  useLocalRecording.setState({ computerSound: "ended" });
  sayIfElsewhere({
    kind: "problem",
    message: "The others on the call are no longer recorded: this computer’s sound isn’t shared any more.",
    to: wordingOf("campaign").route,
  });
}

export async function startRecorderHost(core: ScreenBridge): Promise<void> {
  const attached = new LocalRecorder(core, browserAudio, tellOfEndedSound);
  core.onLocalCaptureCommand((command) => attached.obey(command));
  await core.localCaptureAttachRecorder();
  recorder = attached;
}

/** Only after the host has confirmed that everyone agreed. */
export async function startLocalRecording(
  campaignUid: string,
  { withComputerSound }: { withComputerSound: boolean },
): Promise<void> {
  if (starting) return;
  if (!recorder) return useLocalRecording.setState({ error: NO_RECORDER });
  const inputs = recorder;
  const { signal } = (starting = new AbortController());
  useLocalRecording.setState({ isStarting: true, error: null, computerSound: "not-asked" });
  const deviceId = useSettingsStore.getState().accessibility.voiceDeviceId;
  const outcome = await inputs.openInputs({ deviceId, withComputerSound, signal }).then(
    (computerSound) => {
      useLocalRecording.setState({ computerSound });
      return armAndStart(campaignUid, signal).catch(() => ({ error: NOT_STARTED }));
    },
    (error: unknown) => ({ error: signal.aborted ? null : messageOf(error) }),
  );
  if (outcome !== "started") {
    inputs.closeInputs();
    await bridge()
      .localCaptureDisarm()
      .catch(() => undefined);
    useLocalRecording.setState({ ...outcome, computerSound: "not-asked" });
    if (outcome.error && !signal.aborted) tellOfNoStart("campaign", outcome.error);
  } else if (signal.aborted) void stopCapture();
  starting = null;
  useLocalRecording.setState({ isStarting: false });
}

/** The core's own refusal shows through the capture's status, and needs no sentence here. */
async function armAndStart(
  campaignUid: string,
  signal: AbortSignal,
): Promise<"started" | { error: string | null }> {
  if (signal.aborted) return { error: null };
  const opened = await bridge().localCaptureOpen(campaignUid);
  const armed = opened.ok ? await bridge().localCaptureArm(true) : opened;
  if (!armed.ok) return { error: armed.message };
  const outcome = await startCapture("campaign");
  return outcome === "started" ? outcome : { error: outcome === "unreachable" ? NOT_STARTED : null };
}

const RECORDING: LongRun = {
  name: "The recording",
  remedy: "What was transcribed until then is kept.",
  endsWellWithWindow: true,
};

const isRecording = ({ status }: ReturnType<typeof useCaptureStatus.getState>) =>
  status.product === "campaign" && CAPTURING_STATES.has(status.state);

/** It ends with its world, so whoever opens another one is asked first. */
useCaptureStatus.subscribe((now, before) => {
  if (!isRecording(now) || isRecording(before)) return;
  const ended = new Promise<void>((resolve) => {
    const stop = useCaptureStatus.subscribe((later) => {
      if (isRecording(later)) return;
      stop();
      resolve();
    });
  });
  void asLongRun(RECORDING, () => ended);
});

/** Whether it runs or is still starting. Also when the frame goes: nothing would say that the microphone is open. */
export function endLocalRecording(): void {
  starting?.abort();
  const { state, product } = useCaptureStatus.getState().status;
  if (product === "campaign" && isListening(state)) void stopCapture();
}
