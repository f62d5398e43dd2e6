/*
 * Describes the calls between a screen and the core for the Discord link, friends, voice and audio
 * devices. State travels two ways: a screen asks for a snapshot, and a listener then delivers
 * later ones of the same type, so one handler can take both. Commands answer with a result of
 * their own or with the new snapshot.
 */
import type { AudioDeviceSetResult, AudioDevicesSnapshot } from "../discord/audio-devices.ts";
import type {
  DiscordFriendList,
  DiscordPreferences,
  InviteResult,
  RelationshipResult,
} from "../discord/friends.ts";
import type { JoinIntent } from "../discord/joins.ts";
import type { DiscordEnableVoiceResult, DiscordStatusSnapshot } from "../discord/link.ts";
import type { DiscordVoiceProduct, DiscordVoiceSnapshot, VoiceCommandResult } from "../discord/voice.ts";
import { ask, listener, request, signal } from "./kinds.ts";

/**
 * None of these pushes is buffered, so nothing here asks for one to be kept for a screen that
 * subscribes late; asking for the status as well covers that gap. Payloads are cast to the
 * snapshot type without a check, so a change of shape in the core has to be matched here.
 * `onDiscordJoinIntent` carries no payload at all: its listener has to call
 * `discordTakeJoinIntents` to learn which joins wait.
 */
export const discordCalls = {
  discordStatus: ask<DiscordStatusSnapshot>("discord:status"),
  discordConnect: ask<DiscordStatusSnapshot>("discord:connect"),
  discordCancelConnect: ask<DiscordStatusSnapshot>("discord:cancel-connect"),
  discordDisconnect: ask<DiscordStatusSnapshot>("discord:disconnect"),
  discordEnableVoice: ask<DiscordEnableVoiceResult>("discord:enable-voice"),
  onDiscordStatus: listener<DiscordStatusSnapshot>("discord:status-changed"),
  discordFriends: ask<DiscordFriendList>("discord:friends"),
  discordInviteFriend: request<[friendId: string], InviteResult>("discord:invite-friend"),
  discordBlockUser: request<[targetId: string], RelationshipResult>("discord:block-user"),
  discordUnblockUser: request<[targetId: string], RelationshipResult>("discord:unblock-user"),
  discordActivityPreference: ask<DiscordPreferences>("discord:activity-preference"),
  discordSetActivityPreference: request<[showActivity: boolean], DiscordPreferences>(
    "discord:set-activity-preference",
  ),
  discordTakeJoinIntents: ask<JoinIntent[]>("discord:take-join-intents"),
  /** Joins are waiting; `discordTakeJoinIntents` hands them over. */
  onDiscordJoinIntent: signal("discord:join-intent-available"),

  discordVoiceStatus: ask<DiscordVoiceSnapshot>("discord-voice:status"),
  discordVoiceJoin: request<[product: DiscordVoiceProduct], VoiceCommandResult>("discord-voice:join"),
  discordVoiceLeave: ask<VoiceCommandResult>("discord-voice:leave"),
  discordVoiceSetSelfMute: request<[muted: boolean], VoiceCommandResult>("discord-voice:set-self-mute"),
  discordVoiceSetSelfDeaf: request<[deafened: boolean], VoiceCommandResult>("discord-voice:set-self-deaf"),
  onDiscordVoiceStatus: listener<DiscordVoiceSnapshot>("discord-voice:status-changed"),

  discordDevicesStatus: ask<AudioDevicesSnapshot>("discord-devices:status"),
  discordDevicesRefresh: ask<AudioDevicesSnapshot>("discord-devices:refresh"),
  discordDevicesSetInput: request<[deviceId: string], AudioDeviceSetResult>("discord-devices:set-input"),
  discordDevicesSetOutput: request<[deviceId: string], AudioDeviceSetResult>("discord-devices:set-output"),
  onDiscordDevices: listener<AudioDevicesSnapshot>("discord-devices:changed"),
};
