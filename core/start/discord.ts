/*
 * Builds the Discord services around one shared `service`, registers their channels and ties them
 * to account, collaboration and campaign events. The collaboration and campaign services are
 * fetched while this runs, so both features have to start earlier. The finished set is kept in a
 * module variable, from which features that start later take it. Initialising waits until the
 * window exists, and quitting undoes the wiring from the top down.
 */
import { afterAuthTransition, afterSignOut } from "../account/channel-follow-ups.ts";
import { onAuthDiscontinuity, onAuthSettled } from "../account/session-notices.ts";
import { registerDiscordChannels } from "../bridge/discord-channels.ts";
import { onConnectivityRestored } from "../collab/session/connectivity-watch.ts";
import { discordErrorCode } from "../discord/bridge/request-error.ts";
import { DiscordAudioDevices } from "../discord/devices/audio-devices.ts";
import { createAudioDevicePreferencesStore } from "../discord/devices/device-preferences.ts";
import type { DiscordService } from "../discord/link/discord-service.ts";
import { createProductionDiscordService } from "../discord/production-discord.ts";
import { DiscordFriends } from "../discord/social/friends.ts";
import { attachJoinQueue, JoinIntentQueue } from "../discord/social/join-queue.ts";
import { handleDiscordLaunchLink } from "../discord/social/launch-link.ts";
import { createDiscordPreferencesStore, DiscordPresence } from "../discord/social/presence.ts";
import { registerDiscordProductVoice } from "../discord/voice/product-voice.ts";
import { createSteadyActivation, type SteadyActivation } from "../discord/voice/steady-activation.ts";
import { VoiceManager } from "../discord/voice/voice-manager.ts";
import { onWorldChanged } from "../world/world-lease.ts";
import { startedCampaignTable } from "./campaign-table.ts";
import { startedCollaboration } from "./collab.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export interface StartedDiscord {
  readonly service: DiscordService;
  readonly voice: VoiceManager;
  readonly activation: SteadyActivation;
}

let started: StartedDiscord | undefined;

/** For the features that start after this one. */
export function startedDiscord(): StartedDiscord {
  // A feature that asks too early fails at once with a clear message, instead of carrying an
  // undefined service into its own wiring.
  if (!started) throw new Error("Discord has not been started");
  return started;
}

/** The channels are there with or without Discord, so that every screen can say why it is not to be had. */
export function startDiscord({ desktop, registry }: FeatureServices): FeatureLife {
  // A function, so the stores get the folder at the moment they ask for it and not as it stood
  // during the wiring.
  const dataFolder = () => desktop.application.dataFolder;
  const service = createProductionDiscordService(desktop.application);
  const presence = new DiscordPresence(service, createDiscordPreferencesStore(dataFolder));
  const friends = new DiscordFriends(service, presence);
  const joins = new JoinIntentQueue();
  const voice = new VoiceManager(service);
  const devices = new DiscordAudioDevices(service, createAudioDevicePreferencesStore(dataFolder));
  attachJoinQueue(service, joins);
  service.onBeforeStop(() => presence.clearBeforeStop());
  service.onBeforeStop(() => voice.beforeDiscordDisconnect());
  registerDiscordChannels(registry, desktop, { service, presence, friends, joins, voice, devices });

  const { accountLink } = service;
  // Signing in or out and a returning connection all lead to the same call. `void` drops its
  // promise, so whoever raises the event does not wait for the link.
  for (const when of [afterAuthTransition, afterSignOut, onConnectivityRestored])
    when(() => void accountLink.bringInLine());

  const session = startedCollaboration();
  const activation = createSteadyActivation({
    currentActivation: () => session.currentActivation(),
    // The arrows keep `session` as the receiver. `onOwnRoleChanged` below is handed over bare, so
    // it must not rely on `session` being its `this`.
    ensureActivation: () => session.ensureActivation(),
    onWorldChanged,
    onAuthDiscontinuity,
    onAuthSettled,
    onOwnRoleChanged: session.onOwnRoleChanged,
  });
  const table = startedCampaignTable();
  const stopProductVoice = registerDiscordProductVoice({ voice, table, activation, accountLink });
  // Set only once everything above has succeeded: if a step throws, `startedDiscord` keeps
  // throwing too and never hands out a half-built set.
  started = { service, voice, activation };

  return {
    provides: { handleDiscordLink: handleDiscordLaunchLink },
    // The promise is neither awaited nor returned, so a rejection has to be caught here. It costs
    // a warning with the error's code, and the channels registered earlier stay in place.
    afterWindow() {
      service
        .initialise()
        .catch((error: unknown) =>
          console.warn(`[halvek] discord: initialisation failed (${discordErrorCode(error)})`),
        );
    },
    // Users stop before what they use: product voice works through `voice`, and `voice` was built
    // on `service`.
    atQuit() {
      stopProductVoice();
      voice.shutdownNow();
      service.shutdownNow();
    },
  };
}
