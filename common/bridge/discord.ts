import { ask, listener, request, signal } from "./kinds.ts";

export const discordMembers = {
  discordStatus: ask<unknown>("discord:status"),
  discordConnect: ask<unknown>("discord:connect"),
  discordDisconnect: ask<unknown>("discord:disconnect"),
  discordEnableVoice: ask<unknown>("discord:enable-voice"),
  onDiscordStatus: listener<unknown>("discord:status-changed"),
  discordFriends: ask<unknown>("discord:friends"),
  discordInviteFriend: request<[friendId: string], unknown>("discord:invite-friend"),
  discordBlockUser: request<[targetId: string], unknown>("discord:block-user"),
  discordUnblockUser: request<[targetId: string], unknown>("discord:unblock-user"),
  discordActivityPreference: ask<unknown>("discord:activity-preference"),
  discordSetActivityPreference: request<[showActivity: boolean], unknown>("discord:set-activity-preference"),
  discordTakeJoinIntents: ask<unknown>("discord:take-join-intents"),
  /** Joins are waiting; `discordTakeJoinIntents` hands them over. */
  onDiscordJoinIntent: signal("discord:join-intent-available"),

  discordVoiceStatus: ask<unknown>("discord-voice:status"),
  discordVoiceJoin: request<[product: string], unknown>("discord-voice:join"),
  discordVoiceLeave: ask<unknown>("discord-voice:leave"),
  discordVoiceSetSelfMute: request<[muted: boolean], unknown>("discord-voice:set-self-mute"),
  discordVoiceSetSelfDeaf: request<[deafened: boolean], unknown>("discord-voice:set-self-deaf"),
  onDiscordVoiceStatus: listener<unknown>("discord-voice:status-changed"),

  discordDevicesStatus: ask<unknown>("discord-devices:status"),
  discordDevicesRefresh: ask<unknown>("discord-devices:refresh"),
  discordDevicesSetInput: request<[deviceId: string], unknown>("discord-devices:set-input"),
  discordDevicesSetOutput: request<[deviceId: string], unknown>("discord-devices:set-output"),
  onDiscordDevices: listener<unknown>("discord-devices:changed"),
};
