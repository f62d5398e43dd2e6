/** What a window may know of the voice call. No field here can carry a lobby, its secret or a context's id. */

export const VOICE_PRODUCTS = ["campaign", "vodeziz-eviz"] as const;
export type DiscordVoiceProduct = (typeof VOICE_PRODUCTS)[number];

export type VoiceRole = "host" | "participant";

/** A live table by its session uid, or a hosted world by its uid. */
export interface ProductContext {
  readonly product: DiscordVoiceProduct;
  readonly contextId: string;
}

export const VOICE_STATES = [
  "idle",
  "joining-lobby",
  "in-lobby",
  "joining-call",
  "connected",
  "reconnecting",
  "interrupted",
  "leaving",
  "failed",
] as const;
export type VoiceState = (typeof VOICE_STATES)[number];

export const VOICE_FAILURE_REASONS = [
  "forbidden",
  "rate-limited",
  "offline",
  "not-found",
  "unsupported",
  "timeout",
  "call-lost",
  "lobby-lost",
  "not-admitted",
  "credential-unavailable",
  "bridge-error",
  "needs-voice-access",
] as const;
export type VoiceFailureReason = (typeof VOICE_FAILURE_REASONS)[number];

export const VOICE_END_REASONS = ["user", "context-ended", "discord-disconnected", "app-quit"] as const;
export type VoiceEndReason = (typeof VOICE_END_REASONS)[number];

export const VOICE_COMMAND_ERRORS = [
  "invalid-argument",
  "not-linked",
  "product-unavailable",
  "no-context",
  "another-voice-active",
  "busy",
  "not-in-call",
  "command-failed",
] as const;
export type VoiceCommandError = (typeof VOICE_COMMAND_ERRORS)[number];

export type VoiceHostPresence = "self" | "present" | "left" | "not-joined" | "unknown";

export interface VoiceParticipant {
  readonly discordUserId: string;
  readonly displayName: string | null;
  readonly isSelf: boolean;
  readonly isHost: boolean;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly speaking: boolean;
}

export interface DiscordVoiceSnapshot {
  readonly state: VoiceState;
  /** Of the call, or of the one that failed. */
  readonly product: DiscordVoiceProduct | null;
  readonly role: VoiceRole | null;
  /** Only while `failed`. */
  readonly failure: VoiceFailureReason | null;
  /** Only while `idle`, after a call. */
  readonly ended: VoiceEndReason | null;
  readonly host: VoiceHostPresence;
  readonly self: { readonly muted: boolean; readonly deafened: boolean };
  /** The retry that is being waited for, from 1. */
  readonly attempt: number | null;
  readonly participants: readonly VoiceParticipant[];
}

export type VoiceCommandResult =
  | { readonly ok: true; readonly voice: DiscordVoiceSnapshot }
  | { readonly ok: false; readonly error: VoiceCommandError; readonly voice: DiscordVoiceSnapshot };
