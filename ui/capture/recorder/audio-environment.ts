/** The browser's side of the recorder. */
import { closeStream, openMicrophone } from "../speech/microphone.ts";

export interface AudioInput {
  /** Hands over blocks of sound until the input is closed. `onEnded` says that it went away by itself. */
  tap(onBlock: (samples: Float32Array, sampleRate: number) => void, onEnded: () => void): void;
  close(): void;
}

export interface RecorderAudioEnvironment {
  openMicrophone(deviceId: string): Promise<AudioInput>;
  openComputerSound(): Promise<AudioInput>;
  now(): number;
}

const BLOCK_FRAMES = 4096;

function inputOf(stream: MediaStream): AudioInput {
  let context: AudioContext | undefined;
  let processor: ScriptProcessorNode | undefined;
  const listening = new AbortController();
  return {
    tap(onBlock, onEnded) {
      const { signal } = listening;
      context = new AudioContext();
      processor = context.createScriptProcessor(BLOCK_FRAMES, 1, 1);
      processor.addEventListener(
        "audioprocess",
        ({ inputBuffer }) => onBlock(inputBuffer.getChannelData(0).slice(), inputBuffer.sampleRate),
        { signal },
      );
      // It runs only when it leads to the speakers, where nothing of it may be heard.
      context
        .createMediaStreamSource(stream)
        .connect(processor)
        .connect(new GainNode(context, { gain: 0 }))
        .connect(context.destination);
      void context.resume();
      for (const track of stream.getAudioTracks()) track.addEventListener("ended", onEnded, { signal });
    },
    close() {
      listening.abort();
      closeStream(stream);
      processor?.disconnect();
      void context?.close();
    },
  };
}

export const browserAudio: RecorderAudioEnvironment = {
  openMicrophone: async (deviceId) => inputOf(await openMicrophone(deviceId)),
  async openComputerSound() {
    // The system's sound is only given together with a picture of the screen, which is never looked at.
    const audio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
    const stream = await navigator.mediaDevices.getDisplayMedia({
      video: { displaySurface: "monitor", frameRate: 1 },
      audio,
    });
    if (stream.getAudioTracks().length > 0) return inputOf(stream);
    closeStream(stream);
    throw new Error("the screen was shared without its sound");
  },
  now: () => performance.now(),
};
