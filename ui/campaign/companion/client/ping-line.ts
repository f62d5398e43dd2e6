/** Keeps a browser on its table's ping channel: a channel that closes is joined again after a pause. */
import {
  type PingSubscription,
  type RealtimeClient,
  subscribeToPings,
} from "../../../../common/campaign/hosted/ping-channel.ts";
import { scrubForLog } from "./scrub-for-log.ts";
import type { PingLine, PingListener, Seat } from "./table-client.ts";

const REJOIN_AFTER_MS = 5000;

export function joinPingChannel(
  realtime: () => Promise<RealtimeClient>,
  sessionUid: string,
  { rosterEpoch, chairKey }: Seat,
  listener: PingListener,
): PingLine {
  let subscription: PingSubscription | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isLeft = false;

  function note(step: string, error?: unknown): void {
    console.debug(`[Campaign ping] epoch ${rosterEpoch}: ${step}`, scrubForLog(error) ?? "");
  }

  // Reached both from a closed channel and from a failed join. Readiness goes false at once, and
  // the next join comes 5000 ms later.
  function joinLater(): void {
    if (isLeft) return;
    listener.onReadiness(false);
    timer = setTimeout(() => void join(), REJOIN_AFTER_MS);
  }

  async function join(): Promise<void> {
    try {
      const client = await realtime();
      // close() may run while the client is still being awaited, and then finds no subscription to
      // close. Without this check a channel would open after the line was left.
      if (isLeft) return;
      note("join");
      subscription = subscribeToPings(client, {
        sessionUid,
        rosterEpoch,
        fromChair: chairKey,
        onPing: (ping) => listener.onPing(ping),
        onReady: () => listener.onReadiness(true),
        onClosed: joinLater,
        onStatus: note,
      });
    } catch (error) {
      note("could not join", error);
      joinLater();
    }
  }

  void join();
  return {
    // Before the first subscription exists there is nothing to send on, and the answer is false.
    send: async (col, row) => (await subscription?.send(col, row)) ?? false,
    close() {
      if (isLeft) return;
      // Set before the subscription closes, so that an onClosed it sets off does not start another
      // timer.
      isLeft = true;
      note("leave");
      clearTimeout(timer);
      subscription?.close();
    },
  };
}
