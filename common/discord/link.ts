/** What a window may know of the link to Discord. No token, scope or text of the bridge program's is in it. */

export interface DiscordUser {
  readonly id: string;
  readonly username: string;
  readonly displayName: string;
}

export const DISCORD_UNAVAILABLE_REASONS = [
  "not-configured",
  "unsupported-platform",
  "bridge-missing",
  "protocol-mismatch",
  "bridge-failed",
  "sdk-unavailable",
] as const;
export type DiscordUnavailableReason = (typeof DISCORD_UNAVAILABLE_REASONS)[number];

export const DISCORD_LINK_ERRORS = [
  "not-eligible",
  "secure-storage-unavailable",
  "auth-denied",
  "auth-failed",
  "offline",
  "bridge-error",
  "session-expired",
  "halvek-sign-in-required",
] as const;
export type DiscordLinkError = (typeof DISCORD_LINK_ERRORS)[number];

/** Why the lobby service does not know that this Discord user is the signed-in account. No call admits them then. */
export const ACCOUNT_LINK_PROBLEMS = ["signed-out", "in-use", "refused", "unreachable"] as const;
export type AccountLinkProblem = (typeof ACCOUNT_LINK_PROBLEMS)[number];

export type DiscordVoiceAccess = "granted" | "not-granted";

export interface LinkedStatus {
  readonly state: "connected" | "reconnecting";
  readonly user: DiscordUser;
  readonly voiceAccess: DiscordVoiceAccess;
  readonly accountLinkProblem?: AccountLinkProblem;
}

export type DiscordStatusSnapshot =
  | { readonly state: "unavailable"; readonly reason: DiscordUnavailableReason; readonly message: string }
  | { readonly state: "disconnected"; readonly lastError?: DiscordLinkError }
  | { readonly state: "starting" | "authorising" | "connecting" }
  | LinkedStatus;

export function isLinked(status: DiscordStatusSnapshot): status is LinkedStatus {
  return status.state === "connected" || status.state === "reconnecting";
}

export const DISCORD_ENABLE_VOICE_FAILURES = [
  "not-connected",
  "busy",
  "voice-access-declined",
  "voice-access-offline",
  "voice-access-failed",
  "voice-access-wrong-account",
] as const;
export type DiscordEnableVoiceFailure = (typeof DISCORD_ENABLE_VOICE_FAILURES)[number];

export type DiscordEnableVoiceResult =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: DiscordEnableVoiceFailure };
