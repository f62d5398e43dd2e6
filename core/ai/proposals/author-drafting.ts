/** The one door for the pack studio's writing. The studio composes each prompt and reads each answer itself. */
import {
  AUTHOR_STAGES,
  type AuthorBrokerRequest,
  type AuthorBrokerResult,
  type AuthorStage,
} from "../../../common/ai/proposals/studio-calls.ts";
import { hasTexts, isOneOf } from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { stubAuthorBrokerResponse } from "./author-stub.ts";

/**
 * For each stage, `maxTokens` is both the default and the ceiling of an answer's length, and
 * `timeoutMs` goes to the call as it is. The record type demands an entry for every stage.
 */
const STAGE_BUDGETS: Readonly<Record<AuthorStage, { maxTokens: number; timeoutMs: number }>> = {
  drafting: { maxTokens: 8192, timeoutMs: 180_000 },
  verifying: { maxTokens: 6144, timeoutMs: 150_000 },
  aliasing: { maxTokens: 512, timeoutMs: 30_000 },
  "entity-listing": { maxTokens: 32_768, timeoutMs: 300_000 },
  "field-regen": { maxTokens: 4096, timeoutMs: 120_000 },
};
const MIN_CALL_MAX_TOKENS = 256;

/**
 * Checks the request, then lets the stub answer if its switch is on, and otherwise sends one user
 * message. `entryId` matters only to the stub; the real call doesn't carry it.
 */
export async function dispatchAuthorBrokerCall(
  request: unknown,
  entryId?: string,
  send: SendMessage = sendMessage,
): Promise<AuthorBrokerResult> {
  if (!isAuthorRequest(request)) {
    const message = "Nothing was asked: pack writing needs a known stage, its instructions and a message.";
    return { ok: false, errorKind: "unknown", message };
  }
  if (testSwitchOn("DEVADIDOV_AUTHOR_PIPELINE_STUB")) return stubAuthorBrokerResponse(request, entryId);
  const { stage, system, user, maxTokens } = request;
  const answer = await send({
    operation: "author-draft",
    system,
    messages: [{ role: "user", content: user }],
    maxTokens: capMaxTokens(stage, maxTokens),
    timeoutMs: STAGE_BUDGETS[stage].timeoutMs,
  });
  // A success passes through unchanged. A failure is flattened: the nested `error.kind` and
  // `error.message` become `errorKind` and `message`.
  return answer.ok ? answer : { ok: false, errorKind: answer.error.kind, message: answer.error.message };
}

function isAuthorRequest(request: unknown): request is AuthorBrokerRequest {
  // Only the two texts and the stage are checked. `maxTokens` may still be anything, which is why
  // capMaxTokens tests it again.
  return hasTexts(request, "system", "user") && isOneOf(AUTHOR_STAGES, request["stage"]);
}

function capMaxTokens(stage: AuthorStage, requested: number | undefined): number {
  const cap = STAGE_BUDGETS[stage].maxTokens;
  // A missing, fractional or non-numeric request gets the stage's full budget.
  if (requested === undefined || !Number.isInteger(requested)) return cap;
  // The floor is applied first and the cap last, so the cap has the final word. For drafting, 100
  // becomes 256, 5000 stays, and 20000 becomes 8192.
  return Math.min(cap, Math.max(MIN_CALL_MAX_TOKENS, requested));
}
