/** Registers both products with the voice manager. Without an auth service there are no lobbies, and so no voice. */
import type { LiveTable } from "../../campaign/hosted/live-table.ts";
import { onMembershipEvent } from "../../collab/membership/membership-events.ts";
import type { AccountLink } from "../link/account-link.ts";
import { resolveDiscordAuthEndpoint } from "../link/auth-service-call.ts";
import { ServerLobbySyncHook } from "./lobby-sync-hook.ts";
import { createCampaignVoiceAdapter, createVodezizEvizVoiceAdapter } from "./product-adapters.ts";
import { closeServerLobby, serverLobbySource, syncServerLobby } from "./server-lobby-client.ts";
import type { SteadyActivation } from "./steady-activation.ts";
import type { VoiceManager } from "./voice-manager.ts";
import type { ServerLobbySource } from "./voice-seams.ts";

export interface ProductVoiceConfig {
  readonly voice: VoiceManager;
  readonly table: Pick<LiveTable, "registry" | "observers">;
  readonly activation: SteadyActivation;
  readonly accountLink: AccountLink;
}

/** Answers the way to undo it, which also drops the retries of syncs. That grants nothing: every join syncs again. */
export function registerDiscordProductVoice({ voice, table, activation, accountLink }: ProductVoiceConfig) {
  if (!resolveDiscordAuthEndpoint().ok) return () => {};
  const hook = new ServerLobbySyncHook({
    sync: syncServerLobby,
    close: closeServerLobby,
    log: (line) => console.warn(`[devadidov] ${line}`),
  });
  const lobbies = { hook, source: withLinkedAccount(serverLobbySource(), accountLink) };
  const campaign = createCampaignVoiceAdapter(() => table.registry.held(), lobbies);
  const meeting = createVodezizEvizVoiceAdapter(activation.currentActivation, lobbies);
  // The table also tells its observers when another world or account hides it.
  table.observers.push(campaign);
  const undo = [
    activation.onChange(meeting.changed),
    onMembershipEvent(meeting.follow),
    voice.registerProduct(campaign.adapter),
    voice.registerProduct(meeting.adapter),
    () => hook.dispose(),
  ];
  return () => {
    for (const step of undo) step();
  };
}

/** A join right after Connect would otherwise reach the service before it knows who this is in Discord. */
function withLinkedAccount(source: ServerLobbySource, accountLink: AccountLink): ServerLobbySource {
  return {
    async ensure(context) {
      await accountLink.bringInLine();
      const answer = await source.ensure(context);
      if (!answer.ok && answer.reason === "not-available") accountLink.doubt();
      return answer;
    },
  };
}
