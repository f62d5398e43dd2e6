/**
 * "Something changed", between the people of one capture. A nudge names nobody and is not believed: it only makes the
 * others read the authority sooner than they would have anyway.
 */
import type { RealtimeClient } from "../../../common/campaign/hosted/ping-channel.ts";
import { CAPTURE_ID_PATTERN, isCaptureId } from "../../../common/capture/capture-wire.ts";
import { matching, type ReadBy, record, wholeNumber } from "../../../common/readers.ts";

const CAPTURE_NUDGE_EVENT = "consent-changed";
const VODEZIZ_EVIZ_CAPTURE_TOPIC_PREFIX = "wr-capture:";
const CLOSINGS = new Set(["CHANNEL_ERROR", "TIMED_OUT", "CLOSED"]);

const readNudge = record({
  captureId: matching(CAPTURE_ID_PATTERN),
  version: wholeNumber(1, Number.MAX_SAFE_INTEGER),
});
export type CaptureNudge = ReadBy<typeof readNudge>;

export interface CaptureLiveSubscription {
  close(): void;
  /** Whether the service acknowledged it. Never rejects. */
  nudge(version: number): Promise<boolean>;
}

export interface CaptureLiveChannel {
  /** `onClosed` is called once, when the channel cannot be had or is lost, and not after `close`. */
  join(
    captureId: string,
    handlers: { onNudge(nudge: CaptureNudge): void; onClosed(): void },
  ): CaptureLiveSubscription | null;
}

/** The client is asked for at each join: its library loads at first use, and an account may come later. */
export function realtimeCaptureLiveChannel(
  realtimeClient: () => Promise<RealtimeClient | null>,
): CaptureLiveChannel {
  return {
    join(captureId, handlers) {
      if (!isCaptureId(captureId)) return null;
      let state: "joining" | "ready" | "closed" = "joining";
      let joined: { client: RealtimeClient; channel: ReturnType<RealtimeClient["channel"]> } | undefined;

      function close(): void {
        if (state === "closed") return;
        state = "closed";
        joined?.client.removeChannel(joined.channel).catch(() => undefined);
      }

      function lose(): void {
        if (state === "closed") return;
        close();
        handlers.onClosed();
      }

      function subscribe(client: RealtimeClient | null): void {
        if (!client || state === "closed") return lose();
        // Being private is the whole authorisation: the service admits only members of the capture's world.
        const channel = client.channel(VODEZIZ_EVIZ_CAPTURE_TOPIC_PREFIX + captureId, {
          config: { private: true, broadcast: { ack: true } },
        });
        joined = { client, channel };
        channel.on("broadcast", { event: CAPTURE_NUDGE_EVENT }, ({ payload }) => {
          const nudge = readNudge(payload);
          if (state !== "closed" && nudge?.captureId === captureId) handlers.onNudge(nudge);
        });
        channel.subscribe((status) => {
          if (CLOSINGS.has(status)) lose();
          else if (status === "SUBSCRIBED" && state === "joining") state = "ready";
        });
      }

      realtimeClient().then(subscribe).catch(lose);
      return {
        close,
        async nudge(version) {
          const payload = readNudge({ captureId, version });
          // Before the join the client would take another road.
          if (state !== "ready" || !payload) return false;
          return (
            (await joined?.channel
              .send({ type: "broadcast", event: CAPTURE_NUDGE_EVENT, payload })
              .catch(() => "failed")) === "ok"
          );
        },
      };
    },
  };
}
