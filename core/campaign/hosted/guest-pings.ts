/** The ping channel of a table that this window visits as a player. Each reading of the table joins it where it must. */
import {
  type PingRequest,
  type PingSubscription,
  pingTopic,
  type RealtimeClient,
  subscribeToPings,
} from "../../../common/campaign/hosted/ping-channel.ts";
import type { ParticipantStateDto } from "../../../common/campaign/hosted/wire-types.ts";

interface GuestPingsConfig extends Pick<PingRequest, "onPing"> {
  realtime(): Promise<RealtimeClient | null>;
  onReadiness(ready: boolean): void;
}

export function guestPings({ realtime, onPing, onReadiness }: GuestPingsConfig) {
  let held: { topic: string; subscription?: PingSubscription } | null = null;

  function leave(): void {
    const wasReady = held?.subscription?.ready();
    held?.subscription?.close();
    held = null;
    if (wasReady) onReadiness(false);
  }

  return {
    leave,
    /** A channel that was lost is joined again with the next reading, a few seconds later. */
    async follow(
      sessionUid: string,
      { state, rosterEpoch, audienceKey }: Pick<ParticipantStateDto, "state" | "rosterEpoch" | "audienceKey">,
    ): Promise<void> {
      const topic = pingTopic(sessionUid, rosterEpoch);
      if (held?.topic === topic) return;
      leave();
      if (state !== "playing" || !audienceKey.startsWith("player:")) return;
      const mine: typeof held = (held = { topic });
      const client = await realtime().catch(() => null);
      if (held !== mine) return;
      if (!client) return void (held = null);
      mine.subscription = subscribeToPings(client, {
        sessionUid,
        rosterEpoch,
        fromChair: audienceKey,
        onPing,
        onReady: () => onReadiness(true),
        onClosed() {
          if (held !== mine) return;
          held = null;
          onReadiness(false);
        },
      });
    },
    ready: () => held?.subscription?.ready() ?? false,
    send: async (col: number, row: number) => held?.subscription?.send(col, row) ?? false,
  };
}
