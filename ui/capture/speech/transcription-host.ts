/** Turns the chunks of a capture into text for the core, one after another. It decides nothing, and is not told who spoke. */
import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import {
  CAPTURE_JOB_ID,
  CAPTURE_SAMPLE_RATE,
  type CaptureChunkMessage,
  type CaptureResultMessage,
  MAX_CAPTURE_CHUNK_SAMPLES,
} from "../../../common/capture/capture-wire.ts";
import { matching, oneOf, record } from "../../../common/readers.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useCaptureStatus } from "../capture-stores.ts";
import { VOICE_TO_TEXT_ROUTE, wordingOf } from "../capture-wording.ts";
import { DictationError } from "./dictation-error.ts";
import { isSilent, toFloat } from "./samples.ts";
import type { SpeechTranscriber } from "./speech-transcriber.ts";

const readChunk = record({
  jobId: matching(CAPTURE_JOB_ID),
  sampleRate: oneOf(CAPTURE_SAMPLE_RATE),
  samples: (value) =>
    value instanceof Int16Array && value.length <= MAX_CAPTURE_CHUNK_SAMPLES ? value : undefined,
});

/** Once for each capture: until somebody sees to it, all that is said is lost. */
function tellOfMissingModel({ message }: DictationError): void {
  const { captureId, product } = useCaptureStatus.getState().status;
  useNotificationStore.getState().push({
    kind: "problem",
    message: `${wordingOf(product).name} can’t turn what is said into text. ${message}`,
    to: VOICE_TO_TEXT_ROUTE,
    dedupeKey: `speech-model:${captureId}`,
  });
}

async function transcribeCaptureChunk(
  { jobId, samples }: CaptureChunkMessage,
  transcriber: SpeechTranscriber,
): Promise<CaptureResultMessage> {
  const audio = toFloat(samples);
  if (isSilent(audio)) return { jobId, ok: false, reason: "silent" };
  try {
    return { jobId, ok: true, text: (await transcriber.transcribe(audio)).trim() };
  } catch (error) {
    const isModel = error instanceof DictationError && error.kind === "model-unavailable";
    if (isModel) tellOfMissingModel(error);
    return { jobId, ok: false, reason: isModel ? "model-unavailable" : "failed" };
  }
}

/** For as long as the page lives: the core notices its end by itself. */
export async function startTranscriptionHost(
  core: Pick<Devadidov, "onSessionCaptureChunk" | "sessionCaptureAttachWorker" | "sessionCaptureResult">,
  transcriber: SpeechTranscriber,
): Promise<void> {
  let chain = Promise.resolve();
  core.onSessionCaptureChunk((message) => {
    const chunk = readChunk(message);
    if (!chunk) return;
    chain = chain
      .then(() => transcribeCaptureChunk(chunk, transcriber))
      .then((result) => core.sessionCaptureResult(result))
      .catch(() => undefined);
  });
  await core.sessionCaptureAttachWorker();
}
