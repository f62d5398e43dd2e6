/** Only the main window may ask. It never names a token, a scope, a lobby or a context. */
import { discordCalls as calls } from "../../common/bridge/discord.ts";
import type { RequestCall } from "../../common/bridge/kinds.ts";
import { VOICE_PRODUCTS, type VoiceCommandResult } from "../../common/discord/voice.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import type { Desktop } from "../../runtime/index.ts";
import type { DiscordAudioDevices } from "../discord/devices/audio-devices.ts";
import type { DiscordService } from "../discord/link/discord-service.ts";
import type { DiscordFriends } from "../discord/social/friends.ts";
import type { JoinIntentQueue } from "../discord/social/join-queue.ts";
import type { DiscordPresence } from "../discord/social/presence.ts";
import type { VoiceManager } from "../discord/voice/voice-manager.ts";
import { pushToAll } from "../shell/push.ts";
import { isMainWindowSender, senderGuard } from "../shell/sender-guard.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * The parts are built elsewhere and handed in. This module keeps no state of its own; it joins
 * their methods to requests and their events to pushes.
 */
export interface DiscordParts {
  readonly service: DiscordService;
  readonly presence: DiscordPresence;
  readonly friends: DiscordFriends;
  readonly joins: JoinIntentQueue;
  readonly voice: VoiceManager;
  readonly devices: DiscordAudioDevices;
}

/**
 * `handleFrom` is called with this one wide type, because the answer's type has already been
 * checked in `handle` below.
 */
type AnyRequest = RequestCall<never, readonly unknown[], unknown>;

/** The one argument; nothing when there are more or fewer. */
const only = (args: readonly unknown[]) => (args.length === 1 ? args[0] : undefined);

export function registerDiscordChannels(
  registry: BridgeRegistry,
  { windows, messages }: Pick<Desktop, "windows" | "messages">,
  { service, presence, friends, joins, voice, devices }: DiscordParts,
): void {
  // `NoInfer` lets the answer's type come from `member` alone, so a handler that returns something
  // else fails to compile instead of widening it. The arguments stay `unknown`: each handler must
  // check them or pass them to a method that does.
  function handle<Answer>(
    member: RequestCall<never, readonly unknown[], Answer>,
    handler: (...args: unknown[]) => NoInfer<Answer | Promise<Answer>>,
  ): void {
    // The part before the first colon names the family for the guard. `split` gives at least one
    // piece, so the default only satisfies the type.
    const [family = ""] = member.channel.split(":");
    // The windows are listed anew for each request, so a main window that was opened after
    // registration is recognised too.
    const guarded = senderGuard((sender) => isMainWindowSender(windows.all(), sender), family);
    registry.handleFrom<AnyRequest>(member, guarded(handler));
  }

  handle(calls.discordStatus, () => service.status);
  handle(calls.discordConnect, () => service.connect());
  handle(calls.discordCancelConnect, () => service.cancelConnect());
  handle(calls.discordDisconnect, () => service.disconnect());
  handle(calls.discordEnableVoice, () => service.enableVoice());
  handle(calls.discordFriends, () => friends.friends());
  handle(calls.discordInviteFriend, (id) => friends.inviteFriend(id));
  handle(calls.discordBlockUser, (id) => friends.blockUser(id));
  handle(calls.discordUnblockUser, (id) => friends.unblockUser(id));
  handle(calls.discordActivityPreference, () => presence.preferences());
  // Anything but a boolean changes nothing and is answered with the preferences as they stand.
  handle(calls.discordSetActivityPreference, (show) =>
    typeof show === "boolean" ? presence.setShowActivity(show) : presence.preferences(),
  );
  handle(calls.discordTakeJoinIntents, () => joins.take());
  service.onStatus((status) => pushToAll(messages, calls.onDiscordStatus, status));
  // The push carries no intent, only the news that one is waiting. The page fetches it with
  // `discordTakeJoinIntents`.
  joins.onJoinIntent(() => pushToAll(messages, calls.onDiscordJoinIntent, undefined));

  // A function and not a constant, so that the snapshot shows the call at the moment of the
  // refusal.
  const invalid = (): VoiceCommandResult => ({
    ok: false,
    error: "invalid-argument",
    voice: voice.snapshot(),
  });
  handle(calls.discordVoiceStatus, () => voice.snapshot());
  // The product must be the single argument and a known name. With two arguments `only` gives
  // undefined, which is refused like a wrong name.
  handle(calls.discordVoiceJoin, (...args) => {
    const product = only(args);
    return isOneOf(VOICE_PRODUCTS, product) ? voice.join(product) : invalid();
  });
  // Leaving takes no argument, and a call that brings one is refused and leaves the voice call as
  // it is.
  handle(calls.discordVoiceLeave, (...args) => (args.length === 0 ? voice.leave() : invalid()));
  handle(calls.discordVoiceSetSelfMute, (...args) => {
    const muted = only(args);
    return typeof muted === "boolean" ? voice.setSelfMute(muted) : invalid();
  });
  handle(calls.discordVoiceSetSelfDeaf, (...args) => {
    const deafened = only(args);
    return typeof deafened === "boolean" ? voice.setSelfDeaf(deafened) : invalid();
  });
  // The pushed snapshot is what `discordVoiceStatus` answers too, so a page can ask once and then
  // follow the pushes.
  voice.onSnapshot((snapshot) => pushToAll(messages, calls.onDiscordVoiceStatus, snapshot));

  handle(calls.discordDevicesStatus, () => devices.snapshot());
  handle(calls.discordDevicesRefresh, () => devices.refresh());
  // With no argument or several, `choose` receives undefined and has to deal with it.
  handle(calls.discordDevicesSetInput, (...args) => devices.choose("input", only(args)));
  handle(calls.discordDevicesSetOutput, (...args) => devices.choose("output", only(args)));
  devices.onSnapshot((snapshot) => pushToAll(messages, calls.onDiscordDevices, snapshot));
}
