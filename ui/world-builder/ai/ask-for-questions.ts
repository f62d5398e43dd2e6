import type { SendMessageError } from "../../../common/ai/ai-call.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { AiRunResult } from "../session/session.ts";
import { parseAiSuggestions } from "./question-reply.ts";
import { aiQuestionRequest, type AiRequestPlan } from "./question-request.ts";

/** Sends the parts one after another. A run is whole or not at all; a stopped one gives nothing. */
export async function askForQuestions(
  plan: AiRequestPlan,
  scope: string,
  signal: AbortSignal,
  onPart: (part: number) => void,
): Promise<{ run: AiRunResult } | { error: SendMessageError } | undefined> {
  const { threshold, requests, leftOut, trimmed } = plan;
  // The first few are named: a large world leaves out more than a session's file can hold.
  const names = leftOut.map(({ name }, place) => (place < 50 ? name : "…"));
  const run: AiRunResult = {
    scope,
    spoilerThreshold: threshold,
    read: requests.flat().length,
    leftOut: names,
    trimmed,
    unreadable: 0,
    dropped: 0,
    suggestions: [],
  };
  for (const [part, sent] of requests.entries()) {
    onPart(part);
    const answer = await bridge().anthropicSendMessage(aiQuestionRequest(plan, part));
    if (signal.aborted) return undefined;
    if (!answer.ok) return answer;
    const reply = parseAiSuggestions(
      answer.content,
      sent.map(({ entry }) => entry),
    );
    run.suggestions.push(...reply.suggestions);
    run.dropped += reply.dropped;
    run.unreadable += Number(reply.isUnreadable);
  }
  return { run };
}
