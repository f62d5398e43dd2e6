/** Proposes the entities of one passage of a document. Writes nothing. */
import type { ExtractionRequest, ExtractionResult } from "../../../common/ai/proposals/extraction.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { parseExtractionAnswer } from "./extraction-answer.ts";
import { buildPassageMessage, EXTRACTION_SYSTEM_PROMPT } from "./extraction-prompt.ts";
import { passageProblem } from "./extraction-request.ts";
import { stubExtractionResponse } from "./extraction-stub.ts";
import { askForProposal, proposalFailure } from "./proposal-call.ts";

/**
 * Limits the length of one passage's answer. An answer cut short may no longer decode as JSON, so
 * a lower limit can cost the whole passage.
 */
const EXTRACTION_MAX_TOKENS = 8192;
const EXTRACTION_TIMEOUT_MS = 210_000;

/**
 * Checks what was sent, answers from the stub if its switch is on, and otherwise asks the model
 * and reads the answer against the same request.
 */
export async function dispatchExtractionCall(
  sent: unknown,
  send: SendMessage = sendMessage,
): Promise<ExtractionResult> {
  const problem = passageProblem(sent);
  // A malformed request comes back as a failure with its reason; it isn't thrown.
  if (problem) return proposalFailure("bad-json", problem);
  // The cast rests on the check above, so the two must stay in this order.
  const request = sent as ExtractionRequest;
  if (testSwitchOn("DEVADIDOV_EXTRACTION_STUB")) return stubExtractionResponse(request);
  // `sharedContext` is passed on only when it is exactly true. passageProblem doesn't look at it,
  // so any other value is simply ignored.
  return askForProposal(
    send,
    {
      operation: "extract-entities",
      system: EXTRACTION_SYSTEM_PROMPT,
      user: buildPassageMessage(request, {
        sourceNoun: "document",
        heading: "Passage to extract entities from:",
        closing:
          "Extract the entities this passage describes, per the system instructions. Return a JSON array only.",
      }),
      maxTokens: EXTRACTION_MAX_TOKENS,
      timeoutMs: EXTRACTION_TIMEOUT_MS,
      ...(request.sharedContext === true && { sharedContext: true }),
    },
    (answer) => parseExtractionAnswer(answer, request),
  );
}
