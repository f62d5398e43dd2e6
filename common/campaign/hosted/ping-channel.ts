/**
 * "Look here", from one device at a table to the others. A ping travels over the realtime service and is never stored
 * or repeated. The roster's epoch is part of the topic, so whoever is removed from the table loses the channel at once.
 */
import { isFilledText, isMapping } from "../../unknown-values.ts";
import type { CampaignPing } from "./wire-types.ts";
import { isDateText, isWhole } from "./wire-values.ts";

export const PING_EVENT = "ping";

export function pingTopic(sessionUid: string, rosterEpoch: number): string {
  return `campaign:session:${sessionUid}:e${rosterEpoch}`;
}

/** The sender is another person's device, so nothing but the four fields is passed on. */
export function readPing(payload: unknown): CampaignPing | null {
  if (!isMapping(payload)) return null;
  const { fromChair, col, row, atIso } = payload;
  return isFilledText(fromChair) && isWhole(col, 0) && isWhole(row, 0) && isDateText(atIso)
    ? { fromChair, col, row, atIso }
    : null;
}

export interface RealtimeChannel {
  on(type: "broadcast", filter: { event: string }, hear: (message: { payload?: unknown }) => void): unknown;
  subscribe(report: (status: string, error?: Error) => void): unknown;
  send(message: { type: "broadcast"; event: string; payload: unknown }): Promise<string>;
}

export interface RealtimeClient {
  channel(topic: string, options: { config: { private: true; broadcast: { ack: true } } }): RealtimeChannel;
  removeChannel(channel: RealtimeChannel): Promise<unknown>;
}

export type PingClosing = "not-authorised" | "disconnected";

export interface PingRequest {
  sessionUid: string;
  rosterEpoch: number;
  /** The caller's audience key, as the service gave it. */
  fromChair: string;
  onPing(ping: CampaignPing): void;
  onReady?(): void;
  onClosed?(reason: PingClosing): void;
  /** Every status of the open channel, for a diagnostic log. */
  onStatus?(status: string, error?: Error): void;
}

export interface PingSubscription {
  close(): void;
  ready(): boolean;
  send(col: number, row: number): Promise<boolean>;
}

const CLOSINGS = new Map<string, PingClosing>([
  ["CHANNEL_ERROR", "not-authorised"],
  ["TIMED_OUT", "disconnected"],
  ["CLOSED", "disconnected"],
]);

/** Another person's device may send thousands, and a screen that drew them all would stand still. */
const MOST_PINGS_A_SECOND = 10;

export function subscribeToPings(client: RealtimeClient, request: PingRequest): PingSubscription {
  // Without the acknowledgement every send would count as delivered.
  const channel = client.channel(pingTopic(request.sessionUid, request.rosterEpoch), {
    config: { private: true, broadcast: { ack: true } },
  });
  let state: "joining" | "ready" | "closed" = "joining";
  let [second, heard] = [0, 0];

  function close(): void {
    if (state === "closed") return;
    // First, because the removal reports a status of its own.
    state = "closed";
    client.removeChannel(channel).catch(() => undefined);
  }

  channel.on("broadcast", { event: PING_EVENT }, ({ payload }) => {
    const now = Math.floor(Date.now() / 1000);
    if (now !== second) [second, heard] = [now, 0];
    const ping = state === "closed" || heard === MOST_PINGS_A_SECOND ? null : readPing(payload);
    if (!ping) return;
    heard += 1;
    request.onPing(ping);
  });
  channel.subscribe((status, error) => {
    if (state === "closed") return;
    request.onStatus?.(status, error);
    const closing = CLOSINGS.get(status);
    if (closing) {
      close();
      request.onClosed?.(closing);
    } else if (status === "SUBSCRIBED" && state === "joining") {
      state = "ready";
      request.onReady?.();
    }
  });

  return {
    close,
    ready: () => state === "ready",
    async send(col, row) {
      // Before the join the client would take another road, which reaches nobody.
      if (state !== "ready") return false;
      const payload = { fromChair: request.fromChair, col, row, atIso: new Date().toISOString() };
      try {
        return (await channel.send({ type: "broadcast", event: PING_EVENT, payload })) === "ok";
      } catch {
        return false;
      }
    },
  };
}
