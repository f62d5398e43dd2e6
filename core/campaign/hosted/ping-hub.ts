/** Keeps the game master on the ping channel of the table's present roster. */
import {
  type PingClosing,
  type PingSubscription,
  type RealtimeClient,
  subscribeToPings,
} from "../../../common/campaign/hosted/ping-channel.ts";
import type { CampaignPing } from "../../../common/campaign/hosted/wire-types.ts";
import type { CampaignClient } from "./continuity-guard.ts";

const MAX_REJOINS = 3;

export interface PingHubState {
  joined: boolean;
  rosterEpoch: number | null;
  because:
    | "no-session"
    | "not-configured"
    | "not-authorised"
    | "joining"
    | "joined"
    | "disconnected"
    | "gave-up";
  /** From `open` until `close`. It tells a laptop that slept from an evening that is over. */
  wanted: boolean;
}

export interface PingHubConfig {
  client: Pick<CampaignClient, "participantState">;
  /** Asked at every join: the account's client is replaced when its service changes. */
  realtime(): Promise<RealtimeClient | null>;
  sessionUid(): string | null;
  onPing: (ping: CampaignPing) => void;
  onReadiness?(ready: boolean): void;
}

export type CampaignPingHub = ReturnType<typeof campaignPingHub>;

export function campaignPingHub(config: PingHubConfig) {
  let held: { subscription: PingSubscription; rosterEpoch: number } | null = null;
  let because: PingHubState["because"] = "no-session";
  let wanted = false;
  let rejoins = 0;
  let announced = false;
  /** Moves with every open and close, so that whatever a dropped channel still reports changes nothing. */
  let era = 0;

  function announce(ready: boolean): void {
    if (ready === announced) return;
    announced = ready;
    config.onReadiness?.(ready);
  }

  function drop(): void {
    held?.subscription.close();
    held = null;
    announce(false);
  }

  function fail(why: PingHubState["because"]): false {
    because = why;
    return false;
  }

  function noteJoined(): void {
    if (!held?.subscription.ready()) return;
    because = "joined";
    // A dropped line looks like a refusal, and an evening may have many of them.
    rejoins = 0;
    announce(true);
  }

  function afterClosing(reason: PingClosing): void {
    drop();
    if (reason === "disconnected") fail(wanted ? "disconnected" : "no-session");
    else if (rejoins >= MAX_REJOINS) fail("gave-up");
    else {
      // A refusal usually means that the roster has moved on, and a new reading finds its epoch.
      rejoins += 1;
      void join();
    }
  }

  async function join(): Promise<boolean> {
    const joinedIn = era;
    const realtime = await config.realtime();
    if (era !== joinedIn) return false;
    const sessionUid = config.sessionUid();
    if (!realtime) return fail("not-configured");
    if (sessionUid === null) return fail("no-session");
    const standing = await config.client.participantState();
    if (era !== joinedIn) return false;
    if (standing.outcome !== "ok")
      return fail(standing.outcome === "refused" ? "not-authorised" : "no-session");

    drop();
    const { rosterEpoch, audienceKey } = standing.value;
    let hasClosed = false;
    const subscription = subscribeToPings(realtime, {
      sessionUid,
      rosterEpoch,
      fromChair: audienceKey,
      onPing: config.onPing,
      onReady: noteJoined,
      onClosed(reason) {
        hasClosed = true;
        if (era === joinedIn) afterClosing(reason);
      },
    });
    if (hasClosed) return false;
    held = { subscription, rosterEpoch };
    because = "joining";
    noteJoined();
    return true;
  }

  function open(): Promise<boolean> {
    era += 1;
    rejoins = 0;
    wanted = true;
    drop();
    return join();
  }

  return {
    open,
    /** After an outage. The hub never retries by itself, so a shaky line causes no burst of joins. */
    reopen: async () => wanted && (held !== null || open()),
    close() {
      era += 1;
      wanted = false;
      drop();
      because = "no-session";
    },
    send: async (col: number, row: number) => held?.subscription.send(col, row) ?? false,
    state: (): PingHubState => ({
      joined: held?.subscription.ready() ?? false,
      rosterEpoch: held?.rosterEpoch ?? null,
      because,
      wanted,
    }),
  };
}
