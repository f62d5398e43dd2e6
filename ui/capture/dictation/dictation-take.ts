/** One take: record the microphone, decode it, and turn it into text. Every failure is a `DictationError`. */
import { CAPTURE_SAMPLE_RATE } from "../../../common/capture/capture-wire.ts";
import { DictationError, toDictationError } from "../speech/dictation-error.ts";
import { closeStream, openMicrophone } from "../speech/microphone.ts";
import { isSilent } from "../speech/samples.ts";
import { sharedTranscriber } from "../speech/speech-transcriber.ts";

export interface DictationTake {
  /** For a level meter. */
  stream: MediaStream;
  /** Closes the microphone, and nothing comes of it. */
  cancel(): void;
  /** Closes the microphone at once; the text follows. After a failure it can be asked again. */
  finish(): Promise<string>;
}

export function dictationSupported(): boolean {
  return (
    "mediaDevices" in navigator &&
    ["MediaRecorder", "Worker", "OfflineAudioContext"].every((name) => name in globalThis)
  );
}

/** Answers the way to stop, which also closes the stream. */
function recordStream(stream: MediaStream): () => Promise<Blob> {
  const recorder = new MediaRecorder(stream);
  const pieces: Blob[] = [];
  let failure: unknown;
  recorder.addEventListener("dataavailable", ({ data }) => data.size > 0 && pieces.push(data));
  recorder.addEventListener("error", (event) => (failure ??= event.error ?? event));
  // It also stops by itself, when the microphone is pulled out. What was said until then counts.
  const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve));
  recorder.start();
  return async () => {
    if (recorder.state !== "inactive") recorder.stop();
    closeStream(stream);
    await stopped;
    if (failure) throw toDictationError(failure, "");
    return new Blob(pieces, { type: recorder.mimeType || "audio/webm" });
  };
}

async function decode(recording: Blob): Promise<Float32Array> {
  const sound = await new OfflineAudioContext(1, 1, CAPTURE_SAMPLE_RATE).decodeAudioData(
    await recording.arrayBuffer(),
  );
  if (sound.numberOfChannels === 1) return sound.getChannelData(0);
  const channels = Array.from({ length: sound.numberOfChannels }, (_, channel) =>
    sound.getChannelData(channel),
  );
  return new Float32Array(sound.length).map(
    (_, at) => channels.reduce((sum, channel) => sum + (channel[at] ?? 0), 0) / channels.length,
  );
}

async function textOf(recording: Blob): Promise<string> {
  try {
    const audio = recording.size > 0 ? await decode(recording) : new Float32Array();
    const text = isSilent(audio) ? "" : await sharedTranscriber.transcribe(audio);
    if (text === "") throw new DictationError("no-speech");
    return text;
  } catch (error) {
    throw error instanceof DictationError ? error : new DictationError("transcription-failed", error);
  }
}

export async function startDictation(deviceId: string): Promise<DictationTake> {
  const stream = await openMicrophone(deviceId);
  try {
    const stop = recordStream(stream);
    sharedTranscriber.warmUp();
    return { stream, cancel: () => void stop().catch(() => undefined), finish: () => stop().then(textOf) };
  } catch (error) {
    closeStream(stream);
    throw toDictationError(error, deviceId);
  }
}
