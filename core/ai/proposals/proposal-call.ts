/** What all proposals share: one call, one reading of its answer, and the same six kinds of failure. */
import { type AiErrorKind, NO_USAGE } from "../../../common/ai/ai-call.ts";
import type {
  ExtractionErrorKind,
  ProposalFailure,
  Proposed,
} from "../../../common/ai/proposals/extraction.ts";
import type { SendMessage, SendMessageOptions } from "../client/send-message.ts";
import type { Reading } from "../../../common/ai/proposals/model-json.ts";

/**
 * Callers give the user's text alone; askForProposal wraps it as the single message of the call.
 */
type ProposalCall = Omit<SendMessageOptions, "messages"> & { user: string };

/**
 * A failed call and an unreadable answer both end as the same failure shape, so callers need to
 * test ok only once. The read function turns raw text into the proposal's own keys and is not run
 * when the call failed.
 */
export async function askForProposal<What>(
  send: SendMessage,
  { user, ...call }: ProposalCall,
  read: (answer: string) => Reading<What>,
): Promise<Proposed<What>> {
  const answer = await send({ ...call, messages: [{ role: "user", content: user }] });
  if (!answer.ok) return proposalFailure(mapBrokerErrorKind(answer.error.kind), answer.error.message);
  const reading = read(answer.content);
  if (!reading.ok) return proposalFailure("bad-json", reading.reason);
  // The reading already holds ok: true and its own keys. Usage and model come last, so they stand
  // even if a reading had keys of those names.
  return { ...reading, usage: answer.usage, model: answer.model };
}

/**
 * Folds the client's kinds into fewer: "invalid-key" becomes "no-key", and "server-error" becomes
 * "broker-failed".
 */
function mapBrokerErrorKind(kind: AiErrorKind): ExtractionErrorKind {
  if (kind === "no-key" || kind === "invalid-key") return "no-key";
  return kind === "rate-limit" || kind === "network" || kind === "timeout" ? kind : "broker-failed";
}

export function proposalFailure(kind: ExtractionErrorKind, message: string): ProposalFailure {
  return { ok: false, error: { kind, message } };
}

/**
 * The const assertion keeps ok as the literal true, which result types need to tell success from
 * failure.
 */
export const STUB_SUCCESS = { ok: true, usage: NO_USAGE, model: "stub-model" } as const;

/** The two words with which a development build brings about a failure. */
export function stubFailure(word: string | null | undefined): ProposalFailure | undefined {
  // Other words, null and undefined give undefined, so callers can fall back to a stubbed success.
  if (word === "stub-broker-failure") return proposalFailure("broker-failed", "Broker call failed (stub)");
  if (word === "stub-bad-json") return proposalFailure("bad-json", "Model returned non-JSON content (stub)");
  return undefined;
}
