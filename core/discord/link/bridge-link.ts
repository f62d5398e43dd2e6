import type { DiscordStatusSnapshot } from "../../../common/discord/link.ts";
import type { BridgeAudioChunk, BridgeCommand, BridgeEvent, BridgeResult } from "../bridge/protocol.ts";

/** How other modules reach the bridge program. Each subscription answers its own undo. */
export interface DiscordBridgeLink {
  readonly status: DiscordStatusSnapshot;
  onStatus(listener: (status: DiscordStatusSnapshot) => void): () => void;
  /** Every event but `tokens`. */
  onBridgeEvent(listener: (event: BridgeEvent) => void): () => void;
  /** The line is written before this returns. Fails with a `BridgeRequestError`. */
  requestConnected(command: BridgeCommand, timeoutMs?: number): Promise<BridgeResult>;
  /** Ends a program that does not do as it is told. The link comes back through a new one. */
  replaceBridge(): void;
}

export interface DiscordAudioLink extends DiscordBridgeLink {
  /** The listener must not throw. */
  onAudio(listener: (chunk: BridgeAudioChunk) => void): () => void;
}
