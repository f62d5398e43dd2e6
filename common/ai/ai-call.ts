/** One call to Tavro AI, as every feature and every screen sees it. */
import { isOneOf } from "../unknown-values.ts";

/** The only routing word that the broker is given. It picks the model itself. */
export const AI_OPERATIONS = [
  "assistant",
  "translate",
  "translate-pronunciation",
  "translate-regenerate-word",
  "extract-entities",
  "session-analysis",
  "map-columns",
  "proving-ground-turn",
  "proving-ground-fold",
  "lore-review",
  "rule-contradiction",
  "world-builder",
  "author-draft",
  "pedigree-tag",
] as const;
export type AiOperation = (typeof AI_OPERATIONS)[number];

export const isAiOperation = (value: unknown): value is AiOperation => isOneOf(AI_OPERATIONS, value);

export const PICTURE_SHAPES = ["portrait", "square", "landscape"] as const;
export type PictureShape = (typeof PICTURE_SHAPES)[number];

export const isPictureShape = (value: unknown): value is PictureShape => isOneOf(PICTURE_SHAPES, value);

export interface AiMessage {
  role: "user" | "assistant";
  content: string;
}

/** All that a screen may say about a call. */
export interface AiRequest {
  operation: AiOperation;
  system: string;
  messages: readonly AiMessage[];
  /** Absent for the broker's own default for the operation. */
  maxTokens?: number | undefined;
}

export interface UsageStats {
  input_tokens: number;
  output_tokens: number;
  cache_read_tokens: number;
  cache_creation_tokens: number;
}

export const NO_USAGE: Readonly<UsageStats> = {
  input_tokens: 0,
  output_tokens: 0,
  cache_read_tokens: 0,
  cache_creation_tokens: 0,
};

export function addUsage(one: UsageStats, other: UsageStats): UsageStats {
  return {
    input_tokens: one.input_tokens + other.input_tokens,
    output_tokens: one.output_tokens + other.output_tokens,
    cache_read_tokens: one.cache_read_tokens + other.cache_read_tokens,
    cache_creation_tokens: one.cache_creation_tokens + other.cache_creation_tokens,
  };
}

export type AiErrorKind =
  /** Not signed in, or the sign-in was not accepted. */
  | "no-key"
  /** Signed in, but the account cannot use AI now. */
  | "invalid-key"
  | "server-error"
  | "network"
  | "bad-response"
  | "rate-limit"
  /** The broker's provider took too long. Our own deadline counts as `network`. */
  | "timeout"
  | "unknown";

export interface SendMessageError {
  kind: AiErrorKind;
  /** Ours, never the service's; shown as it stands. */
  message: string;
  /** Whole seconds that the broker asked us to wait. */
  retry_after?: number;
}

export type SendMessageResult =
  | { ok: true; content: string; model: string; usage: UsageStats }
  | { ok: false; error: SendMessageError };

/** Whether Tavro AI can be used, found out without spending a model call. */
export type BrokerStatus =
  | { kind: "eligible" }
  | { kind: "ineligible"; reason: "account_not_active" | "email_unverified" }
  | { kind: "signed-out" | "not-configured" | "unreachable" | "bad-response" };
