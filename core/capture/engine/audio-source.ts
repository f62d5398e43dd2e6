/** Where a capture's audio comes from. A source decides nothing: it delivers the streams that it was told to allow. */
import { type CaptureSourceState, LOCAL_LOBBY_ID } from "../../../common/capture/local-capture-wire.ts";
import type { Span } from "../../../common/capture/transcript.ts";

export interface CaptureSourceParams {
  maxChunkMs: number;
  /** How long a speaker must be silent for their chunk to end. */
  hangoverMs: number;
  /** The source's own buffer, which covers only its way to the core. */
  maxQueuedMs: number;
}

export interface CaptureAudioChunk extends Span {
  captureId: string;
  /** A Discord user, or one of the two local streams. */
  userId: string;
  seq: number;
  sampleRate: number;
  samples: Int16Array;
  localMicrophone: boolean;
  cutAtMaxLength: boolean;
}

export interface CaptureSourceGap extends Span {
  captureId: string;
  userId: string;
  reason: "overload" | "error";
}

export interface CaptureAudioSource {
  /** Begins with nobody allowed. */
  start(lobbyId: string, captureId: string, params: CaptureSourceParams): Promise<void>;
  /** Resolves after every chunk of that user which was cut before it. */
  allow(captureId: string, userId: string, allowed: boolean): Promise<void>;
  /** The end itself is reported as a state. */
  stop(captureId: string): Promise<void>;
  onChunk(listener: (chunk: CaptureAudioChunk) => void): () => void;
  onGap(listener: (gap: CaptureSourceGap) => void): () => void;
  onState(listener: (captureId: string, state: CaptureSourceState) => void): () => void;
}

/** Sends the local "call" to this computer's recorder, and every other to Discord. */
export function routedCaptureSource(
  discord: CaptureAudioSource,
  local: CaptureAudioSource,
): CaptureAudioSource {
  const owners = new Map<string, CaptureAudioSource>();
  function onBoth(subscribe: (source: CaptureAudioSource) => () => void): () => void {
    const removers = [discord, local].map(subscribe);
    return () => removers.forEach((remove) => remove());
  }
  return {
    start(lobbyId, captureId, params) {
      const owner = lobbyId === LOCAL_LOBBY_ID ? local : discord;
      owners.set(captureId, owner);
      return owner.start(lobbyId, captureId, params);
    },
    allow: async (captureId, userId, allowed) => owners.get(captureId)?.allow(captureId, userId, allowed),
    async stop(captureId) {
      const owner = owners.get(captureId);
      owners.delete(captureId);
      await owner?.stop(captureId);
    },
    onChunk: (listener) => onBoth((source) => source.onChunk(listener)),
    onGap: (listener) => onBoth((source) => source.onGap(listener)),
    onState: (listener) => onBoth((source) => source.onState(listener)),
  };
}
