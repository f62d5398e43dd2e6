/** What follows when a step on the way into a call fails. */
import type { VoiceFailureReason } from "../../../common/discord/voice.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import type { BridgeRequestCode } from "../bridge/request-error.ts";

export type StepCode = BridgeRequestCode | "malformed-result" | "call-dropped" | "lobby-dropped";

const LINK_CODES: readonly StepCode[] = ["not-connected", "bridge-not-running"];

const RETRYABLE_CODES: readonly StepCode[] = [
  "offline",
  "rate-limited",
  "internal",
  "timeout",
  "bridge-crashed",
  "malformed-result",
  "call-dropped",
  "lobby-dropped",
];

const TOLD_AS_THEY_ARE = [
  "forbidden",
  "rate-limited",
  "offline",
  "not-found",
  "unsupported",
  "timeout",
] as const;

/** For a passing fault the link as it is now decides: there is no use in retrying without it, nor in waiting with it. */
export function verdictFor(code: StepCode, { isConnected }: { isConnected: boolean }) {
  if (!LINK_CODES.includes(code) && !RETRYABLE_CODES.includes(code)) return "fail";
  return isConnected ? "retry" : "link-down";
}

export function failureFor(code: StepCode): VoiceFailureReason {
  if (isOneOf(TOLD_AS_THEY_ARE, code)) return code;
  if (code === "call-dropped") return "call-lost";
  return code === "lobby-dropped" ? "lobby-lost" : "bridge-error";
}

export function failureForRefusal(reason: string): VoiceFailureReason {
  return reason === "not-admitted" ? reason : "credential-unavailable";
}
