/** Every way in which a call to the broker can fail, with the sentence that the person reads. */
import type { AiErrorKind, SendMessageError } from "./ai-call.ts";

/**
 * The type of the codes is derived from this list. A code added here leaves BROKER_ERROR_MAP
 * incomplete, and the type check fails until it has a sentence.
 */
export const KNOWN_ERROR_CODES = [
  "unauthenticated",
  "account_not_active",
  "email_unverified",
  "two_step_required",
  "not_configured",
  "account_lookup_failed",
  "validation_failed",
  "request_too_large",
  "rate_limited",
  "provider_error",
  "provider_timeout",
  "provider_unreadable",
  "ticket_invalid",
  "already_completed",
  "picture_refused",
] as const;
export type BrokerErrorCode = (typeof KNOWN_ERROR_CODES)[number];

/** Holds only our own codes and numbers, so it may be logged. */
export type BrokerFailure =
  | { kind: "signed-out" | "not-configured" | "unreachable" | "bad-response" }
  | { kind: "error"; code: BrokerErrorCode | "unknown-error"; retryAfterSeconds?: number };

/**
 * The order matters: describeBrokerFailure takes the pair apart by position.
 */
type Sentence = readonly [kind: AiErrorKind, message: string];

/**
 * Shared by both tables, so being signed out reads the same whether it is the failure's own kind
 * or the broker's "unauthenticated" code.
 */
const SIGNED_OUT: Sentence = [
  "no-key",
  "You need to be signed in to your Tavro account to use Tavro AI. Open Account to sign in.",
];

/**
 * Sorts many broker codes into fewer kinds. Several codes share "server-error" or "invalid-key",
 * so after the translation only the message tells them apart. "unknown-error" is not in
 * KNOWN_ERROR_CODES and has to be named in the key type separately.
 */
const BROKER_ERROR_MAP: Readonly<Record<BrokerErrorCode | "unknown-error", Sentence>> = {
  unauthenticated: SIGNED_OUT,
  account_not_active: [
    "invalid-key",
    "Tavro AI is unavailable while your account is inactive. Open Account to check its status.",
  ],
  email_unverified: [
    "invalid-key",
    "Confirm your email address to use Tavro AI. Open Account to resend the confirmation.",
  ],
  two_step_required: [
    "invalid-key",
    "Pack writing needs two-step sign-in. Sign out, then sign in again with your authenticator code.",
  ],
  not_configured: ["server-error", "Tavro AI is unavailable right now. Please try again shortly."],
  account_lookup_failed: ["server-error", "Tavro AI could not check your account. Please try again shortly."],
  validation_failed: ["bad-response", "Tavro AI rejected the request. This is a bug. Please report it."],
  request_too_large: [
    "bad-response",
    "That request is too large for Tavro AI. Narrow the selection and try again.",
  ],
  rate_limited: ["rate-limit", "Tavro AI is busy. Please wait a moment and try again."],
  provider_error: ["server-error", "Tavro AI could not complete that request. Please try again."],
  provider_timeout: ["timeout", "Tavro AI took too long to answer. Please try again."],
  provider_unreadable: ["bad-response", "Tavro AI returned an answer that could not be read."],
  "unknown-error": ["unknown", "Tavro AI failed for an unexpected reason."],
  ticket_invalid: ["server-error", "Tavro AI could not validate this request attempt. Please try again."],
  already_completed: [
    "server-error",
    "This request already completed, but the answer was lost on the way back. Asking again runs it as a new request.",
  ],
  picture_refused: [
    "server-error",
    "OpenAI would not draw this description. Try changing the description or the style.",
  ],
};

/**
 * Covers the failures that carry no code. Excluding "error" from the union means that any further
 * kind added to BrokerFailure must get a sentence here before the code compiles.
 */
const WITHOUT_CODE: Readonly<Record<Exclude<BrokerFailure["kind"], "error">, Sentence>> = {
  "signed-out": SIGNED_OUT,
  "not-configured": ["server-error", "Tavro AI is not configured in this build."],
  unreachable: ["network", "Could not reach Tavro AI. Check your connection and try again."],
  "bad-response": ["bad-response", "Tavro AI returned a response that could not be read."],
};

/**
 * Picks the table by the failure's kind, then adds the wait if there is one. A "rate_limited"
 * error with retryAfterSeconds 30 becomes kind "rate-limit" with its sentence and retry_after 30.
 */
export function describeBrokerFailure(failure: BrokerFailure): SendMessageError {
  const [kind, message] =
    failure.kind === "error" ? BROKER_ERROR_MAP[failure.code] : WITHOUT_CODE[failure.kind];
  const wait = failure.kind === "error" ? failure.retryAfterSeconds : undefined;
  // Spreading false adds nothing, so without a wait the retry_after key is absent, not present as
  // undefined. The comparison with undefined lets a wait of 0 through, which a plain truth test
  // would drop.
  return { kind, message, ...(wait !== undefined && { retry_after: wait }) };
}
