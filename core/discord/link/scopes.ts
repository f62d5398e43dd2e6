import type { DiscordVoiceAccess } from "../../../common/discord/link.ts";

/** `sdk.social_layer_presence`, which begins the same way, gives no voice. */
const DISCORD_COMMUNICATIONS_SCOPE = "sdk.social_layer";

export function voiceAccessFor(scope: string | null): DiscordVoiceAccess {
  return scope?.split(/\s+/).includes(DISCORD_COMMUNICATIONS_SCOPE) ? "granted" : "not-granted";
}
