/**
 * Records this computer's microphone and sound at the core's command. Its inputs are opened by a press on Start, and
 * closed when the core says stop. Of a stream that is switched off, nothing is kept and nothing is sent.
 */
import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import { CAPTURE_SAMPLE_RATE } from "../../../common/capture/capture-wire.ts";
import {
  LOCAL_COMPUTER_SOUND_STREAM,
  LOCAL_MICROPHONE_STREAM,
  type LocalRecorderGap,
  type LocalStream,
  type RecorderCommand,
} from "../../../common/capture/local-capture-wire.ts";
import { SAMPLES_PER_MS } from "../speech/samples.ts";
import type { AudioInput, HeardBlock, RecorderAudioEnvironment } from "./audio-environment.ts";
import { AudioResampler } from "./audio-resampler.ts";
import { type ChunkLimits, type SpeechChunk, SpeechChunker } from "./speech-chunker.ts";

export type ComputerSoundOutcome = "ok" | "not-asked" | "refused" | "failed" | "ended";
type Core = Pick<
  Devadidov,
  "localCapturePrepare" | "localCaptureChunk" | "localCaptureState" | "localCaptureGap"
>;

/** When the sound falls this far behind the clock, some of it was lost: the computer was too busy, or it slept. */
const LOST_AFTER_MS = 250;

interface Track {
  chunker: SpeechChunker;
  resampler?: AudioResampler;
  isOn: boolean;
  switchedAtMs: number;
  /** How far the clock of the sound card has strayed from ours. It does so slowly, and nothing is lost by it. */
  driftMs: number;
  /** Since when it is wanted but gone. */
  missedFromMs?: number | undefined;
  hasEnded?: true;
}

interface Recording {
  captureId: string;
  startedAt: number;
  /** One count for both streams. */
  seq: number;
  tracks: Map<LocalStream, Track>;
}

/** The browser's question cannot be taken back. What it grants after the signal is closed at once. */
function openUnlessAborted(open: () => Promise<AudioInput>, signal: AbortSignal): Promise<AudioInput> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    signal.addEventListener("abort", () => reject(signal.reason));
    open().then((input) => (signal.aborted ? input.close() : resolve(input)), reject);
  });
}

export class LocalRecorder {
  private readonly core: Core;
  private readonly audio: RecorderAudioEnvironment;
  private readonly onComputerSoundEnded: () => void;
  private readonly inputs = new Map<LocalStream, AudioInput>();
  private recording: Recording | null = null;

  constructor(core: Core, audio: RecorderAudioEnvironment, onComputerSoundEnded: () => void) {
    this.core = core;
    this.audio = audio;
    this.onComputerSoundEnded = onComputerSoundEnded;
  }

  /** Fails when the microphone does. Without the computer's sound the recording goes on. */
  async openInputs({
    deviceId,
    withComputerSound,
    signal,
  }: {
    deviceId: string;
    withComputerSound: boolean;
    signal: AbortSignal;
  }): Promise<ComputerSoundOutcome> {
    this.closeInputs();
    // First, for the browser wants a recent click, and the microphone need not be open while it asks.
    const outcome = withComputerSound ? await this.openComputerSound(signal) : "not-asked";
    try {
      const microphone = await openUnlessAborted(() => this.audio.openMicrophone(deviceId), signal);
      this.inputs.set(LOCAL_MICROPHONE_STREAM, microphone);
    } catch (error) {
      this.closeInputs();
      throw error;
    }
    return outcome;
  }

  closeInputs(): void {
    for (const input of this.inputs.values()) input.close();
    this.inputs.clear();
    this.recording = null;
  }

  obey(command: RecorderCommand): void {
    if (command.kind === "start") return this.start(command.captureId, command);
    const { recording } = this;
    if (recording?.captureId !== command.captureId) {
      if (command.kind === "stop") this.core.localCaptureState(command.captureId, "stopped");
    } else if (command.kind === "stream") this.switchStream(recording, command.stream, command.on);
    else {
      for (const [stream, track] of recording.tracks) {
        this.send(recording, stream, track.chunker.flush());
        this.switchStream(recording, stream, false);
      }
      this.end(recording, "stopped");
    }
  }

  private async openComputerSound(signal: AbortSignal): Promise<ComputerSoundOutcome> {
    try {
      if (!(await this.core.localCapturePrepare())) return "failed";
      const sound = await openUnlessAborted(() => this.audio.openComputerSound(), signal);
      this.inputs.set(LOCAL_COMPUTER_SOUND_STREAM, sound);
      return "ok";
    } catch (error) {
      // The browser gives the same name to a person who closes its question.
      const isSystem =
        error instanceof Error && error.name === "NotAllowedError" && /system/i.test(error.message);
      return isSystem ? "refused" : "failed";
    }
  }

  private start(captureId: string, limits: ChunkLimits): void {
    const recording: Recording = { captureId, startedAt: this.audio.now(), seq: 0, tracks: new Map() };
    if (this.recording || !this.inputs.has(LOCAL_MICROPHONE_STREAM)) return this.end(recording, "failed");
    this.recording = recording;
    try {
      for (const [stream, input] of this.inputs) {
        const track: Track = {
          chunker: new SpeechChunker(limits),
          isOn: false,
          switchedAtMs: 0,
          driftMs: 0,
        };
        recording.tracks.set(stream, track);
        input.tap(
          (block) => this.hear(recording, stream, track, block),
          () => this.lose(recording, stream, track),
        );
      }
    } catch {
      return this.end(recording, "failed");
    }
    this.core.localCaptureState(captureId, "active");
  }

  private end({ captureId }: Recording, state: "stopped" | "failed"): void {
    this.closeInputs();
    this.core.localCaptureState(captureId, state);
  }

  private elapsed({ startedAt }: Recording): number {
    return this.audio.now() - startedAt;
  }

  private switchStream(recording: Recording, stream: LocalStream, isOn: boolean): void {
    const track = recording.tracks.get(stream);
    if (!track || track.isOn === isOn) return;
    track.isOn = isOn;
    track.chunker.discard();
    const now = this.elapsed(recording);
    track.switchedAtMs = now;
    if (track.missedFromMs !== undefined) this.sendGap(recording, stream, track.missedFromMs, now, "error");
    track.missedFromMs = isOn && track.hasEnded ? now : undefined;
  }

  private hear(
    recording: Recording,
    stream: LocalStream,
    track: Track,
    { samples: block, sampleRate, heardAt }: HeardBlock,
  ): void {
    const { chunker } = track;
    const isFirst = !track.resampler;
    try {
      track.resampler ??= new AudioResampler(sampleRate);
    } catch {
      return this.end(recording, "failed");
    }
    const samples = track.resampler.push(block);
    const endedAtMs = heardAt - recording.startedAt;
    const behindMs = endedAtMs - samples.length / SAMPLES_PER_MS - chunker.heardMs;
    const lostMs = behindMs - track.driftMs;
    // After a standstill the browser catches up with blocks whose sound it has overwritten.
    if (lostMs < -LOST_AFTER_MS) return;
    // A busy page gets a block late. One from before the stream was switched on is not wanted.
    const isWanted = track.isOn && endedAtMs > track.switchedAtMs;
    if (isFirst) chunker.discard(Math.max(0, behindMs));
    else if (lostMs > LOST_AFTER_MS) {
      this.send(recording, stream, chunker.flush());
      if (isWanted) this.sendGap(recording, stream, chunker.heardMs, chunker.heardMs + lostMs, "overload");
      chunker.discard(lostMs);
    } else track.driftMs += lostMs / 100;
    // A stream that is off keeps its time all the same, so that both stay on one clock.
    if (isWanted) this.send(recording, stream, chunker.push(samples));
    else chunker.discard(samples.length / SAMPLES_PER_MS);
  }

  private lose(recording: Recording, stream: LocalStream, track: Track): void {
    this.send(recording, stream, track.chunker.flush());
    if (stream === LOCAL_MICROPHONE_STREAM) return this.end(recording, "failed");
    track.hasEnded = true;
    if (track.isOn) track.missedFromMs = this.elapsed(recording);
    this.onComputerSoundEnded();
  }

  private send(recording: Recording, stream: LocalStream, chunks: readonly SpeechChunk[]): void {
    for (const chunk of chunks) {
      this.core.localCaptureChunk({
        ...chunk,
        captureId: recording.captureId,
        stream,
        seq: ++recording.seq,
        sampleRate: CAPTURE_SAMPLE_RATE,
      });
    }
  }

  private sendGap(
    { captureId }: Recording,
    stream: LocalStream,
    startedAtMs: number,
    endedAtMs: number,
    reason: LocalRecorderGap["reason"],
  ): void {
    this.core.localCaptureGap({ captureId, stream, startedAtMs, endedAtMs, reason });
  }
}
