/** The browser's side of the recorder. */
import { closeStream, openMicrophone } from "../speech/microphone.ts";
import type { SoundBlock } from "./sound-worklet.ts";

export interface HeardBlock {
  samples: Float32Array;
  sampleRate: number;
  /** When it ended, on the clock of `now`. A busy page gets it later. */
  heardAt: number;
}

export interface AudioInput {
  /** Hands over blocks of sound until the input is closed. `onEnded` says that it went away by itself. */
  tap(onBlock: (block: HeardBlock) => void, onEnded: () => void): void;
  close(): void;
}

export interface RecorderAudioEnvironment {
  openMicrophone(deviceId: string): Promise<AudioInput>;
  openComputerSound(): Promise<AudioInput>;
  now(): number;
}

function inputOf(stream: MediaStream): AudioInput {
  const context = new AudioContext();
  const ready = context.audioWorklet.addModule(new URL("sound-worklet.js", document.baseURI));
  // Whoever taps it hears of it.
  ready.catch(() => undefined);
  const listening = new AbortController();
  const { signal } = listening;
  return {
    tap(onBlock, onEnded) {
      for (const track of stream.getAudioTracks()) track.addEventListener("ended", onEnded, { signal });
      const listen = () => {
        if (signal.aborted) return;
        const worklet = new AudioWorkletNode(context, "sound", {
          numberOfOutputs: 0,
          channelCount: 1,
          channelCountMode: "explicit",
        });
        worklet.port.addEventListener(
          "message",
          ({ data: { samples, heardAt } }: MessageEvent<SoundBlock>) => {
            const waitedMs = Math.max(0, Date.now() - heardAt);
            onBlock({ samples, sampleRate: context.sampleRate, heardAt: performance.now() - waitedMs });
          },
          { signal },
        );
        worklet.port.start();
        context.createMediaStreamSource(stream).connect(worklet);
        void context.resume();
      };
      ready.then(listen).catch(() => signal.aborted || onEnded());
    },
    close() {
      listening.abort();
      closeStream(stream);
      void context.close();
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
