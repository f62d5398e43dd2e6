/** Recording on this computer: the core commands the recorder in the window, which sends back what it heard. */
import { isOneOf } from "../unknown-values.ts";
import type { Span } from "./transcript.ts";

export const LOCAL_LOBBY_ID = "local";
/** These two stand where a call's capture has the id of a Discord user. */
export const LOCAL_MICROPHONE_STREAM = "local:microphone";
export const LOCAL_COMPUTER_SOUND_STREAM = "local:computer-sound";
export const LOCAL_STREAMS = [LOCAL_MICROPHONE_STREAM, LOCAL_COMPUTER_SOUND_STREAM] as const;
export type LocalStream = (typeof LOCAL_STREAMS)[number];

export const LOCAL_CALL_REF = "local:call";

export const isLocalStream = (id: unknown): id is LocalStream => isOneOf(LOCAL_STREAMS, id);

export type RecorderCommand = { captureId: string } & (
  | { kind: "start"; maxChunkMs: number; hangoverMs: number }
  | { kind: "stream"; stream: LocalStream; on: boolean }
  | { kind: "stop" }
);

export type CaptureSourceState = "active" | "stopped" | "failed";

export interface LocalRecorderChunk extends Span {
  captureId: string;
  stream: LocalStream;
  /** One count for both streams: a reader drops a segment whose number it has seen. */
  seq: number;
  samples: Int16Array;
  sampleRate: number;
  cutAtMaxLength: boolean;
}

export interface LocalRecorderGap extends Span {
  captureId: string;
  stream: LocalStream;
  reason: "overload" | "error";
}

export type ComputerSoundSupport =
  | { supported: true }
  | { supported: false; reason: "mac-too-old" | "platform" };

export const LOCAL_REFUSAL_MESSAGES = {
  "not-agreed": "Confirm that everyone on the call has agreed before recording.",
  "bad-campaign": "Open a campaign before recording.",
  "no-world": "Open a world before recording.",
  "no-campaign": "This campaign is not in the world that is open now.",
  "not-open": "Open the campaign before recording.",
} as const;

export interface LocalCaptureRefusal {
  ok: false;
  reason: keyof typeof LOCAL_REFUSAL_MESSAGES;
  message: string;
}
export type LocalCaptureAnswer = { ok: true } | LocalCaptureRefusal;
