/*
 * Builds the live campaign table and keeps it in step with the account, the open world and the
 * connection. Changes to any of these run one follow-up, which refreshes a table that is held,
 * then tries to recall one, and repeats after a rest until that settles. The finished table stays
 * in a module variable for the features that start later. Without a usable endpoint the channels
 * are still registered, but nothing is recalled.
 */
import { campaignTableCalls as calls } from "../../common/bridge/campaign-table.ts";
import { getCurrentAccessToken, readAuthActivation } from "../account/access-token.ts";
import { createAuthClient } from "../account/sign-in-client.ts";
import { afterAuthTransition, afterSignOut } from "../account/channel-follow-ups.ts";
import { testSwitch } from "../base/development-switches.ts";
import { resolveEndpoint } from "../base/hosted-call.ts";
import {
  registerCampaignTableChannels,
  registerSentStageChannels,
} from "../bridge/campaign-table-channels.ts";
import {
  campaignActivationSource,
  productionActivationSources,
} from "../campaign/hosted/campaign-activation.ts";
import { campaignHttpWire } from "../campaign/hosted/campaign-wire.ts";
import { CAMPAIGN_HTTP_TRAIL_ENV, campaignHttpTrail } from "../campaign/hosted/exchange-trail.ts";
import { createLiveTable, type LiveTable } from "../campaign/hosted/live-table.ts";
import { createSentStage } from "../campaign/hosted/sent-stage.ts";
import { createTableMemory } from "../campaign/hosted/table-memory.ts";
import { onConnectivityRestored } from "../collab/session/connectivity-watch.ts";
import { pushToAll } from "../shell/push.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import type { FeatureServices } from "./feature.ts";

export const CAMPAIGN_ENDPOINT_ENV_VAR = "HALVEK_CAMPAIGN_URL";

/** After a restart on a dead line, while the players may still sit at the table. */
const REST_BEFORE_ASKING_AGAIN_MS = 15_000;

/**
 * Set as the last step of the start, so nobody is handed a table whose listeners are not yet in
 * place.
 */
let started: LiveTable | undefined;

/** For the features that start after this one and follow the table. */
export function startedCampaignTable(): LiveTable {
  if (!started) throw new Error("the campaign table has not been started");
  return started;
}

/** The channels are there with or without a service, so that a screen can always say why a table cannot be hosted. */
export function startCampaignTable({ desktop, registry }: FeatureServices): LiveTable {
  const endpoint = resolveEndpoint(process.env[CAMPAIGN_ENDPOINT_ENV_VAR]);
  if (!endpoint.ok) {
    console.log(
      `[devadidov] no Campaign session endpoint configured (${endpoint.reason}). ` +
        "Local Campaign is unaffected; going live will be unavailable",
    );
  }
  const playerApp = resolveEndpoint(process.env["HALVEK_COMPANION_URL"], { keep: "path" });
  const wire = campaignHttpWire({
    baseUrl: endpoint.ok ? endpoint.url : "",
    accessToken: getCurrentAccessToken,
    observe: campaignHttpTrail(testSwitch(CAMPAIGN_HTTP_TRAIL_ENV)),
  });
  const table = createLiveTable({
    serviceConfigured: endpoint.ok,
    playerAppUrl: playerApp.ok ? playerApp.url : undefined,
    activation: campaignActivationSource(productionActivationSources(verifiedAccount, activeWorldRoot)),
    wire,
    memory: createTableMemory(desktop.application.dataFolder),
    // A rejected creation and an answer that is not ok both end as null, so the table has one kind
    // of failure to deal with.
    async realtime() {
      const answer = await createAuthClient().catch(() => null);
      return answer?.ok ? answer.client : null;
    },
    push: {
      liveState: (state) => pushToAll(desktop.messages, calls.onCampaignSessionLiveState, state),
      ping: (ping) => pushToAll(desktop.messages, calls.onCampaignSessionPing, ping),
      pingReadiness: (ready) => pushToAll(desktop.messages, calls.onCampaignSessionPingReadiness, ready),
    },
  });
  registerCampaignTableChannels(registry, table, wire);
  registerSentStageChannels(registry, createSentStage(desktop.application.dataFolder));

  // The table shows only to the account and world that opened it, and the windows must learn when that changes.
  let nextTry: ReturnType<typeof setTimeout> | undefined;
  // Each run replaces the waiting one. If a recall fails at 0 s, the next try is due at 15 s;
  // should the connection return at 6 s, that run cancels the timer and asks at once.
  const followHost = () => {
    clearTimeout(nextTry);
    const told = table.registry.holdsLiveTable() ? table.refresh() : Promise.resolve();
    // Whoever has signed in since may have another table.
    void told.then(async () => {
      const isSettled = !endpoint.ok || (await table.recall());
      // Two runs can overlap while they wait for their answers. Clearing again here keeps at most
      // one timer pending, and a run that has settled also cancels the other's retry.
      clearTimeout(nextTry);
      // Unreferenced, so that a pending retry does not keep the process alive.
      if (!isSettled) nextTry = setTimeout(followHost, REST_BEFORE_ASKING_AGAIN_MS).unref();
    });
  };
  onWorldChanged(followHost);
  afterAuthTransition(followHost);
  afterSignOut(followHost);
  onConnectivityRestored(() => {
    void table.pings.reopen();
    followHost();
  });
  desktop.system.on("resume", () => void table.recoverAfterWake());
  started = table;
  return table;
}

/**
 * Nothing is kept here between calls; no activation, or one without an account id, gives null.
 */
async function verifiedAccount(): Promise<string | null> {
  return (await readAuthActivation())?.accountId ?? null;
}
