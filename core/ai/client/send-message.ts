/** The one way in which a feature asks the model for a text. */
import type { AiRequest, SendMessageResult } from "../../../common/ai/ai-call.ts";
import { describeBrokerFailure } from "../../../common/ai/ai-failures.ts";
import type { BrokerOutcome } from "./broker-answers.ts";
import { callBrokerAi, type TextCallOptions } from "./broker-client.ts";

export interface SendMessageOptions extends AiRequest, TextCallOptions {
  /** The call is one of a series with the same system text, such as the passages of one document. */
  sharedContext?: boolean | undefined;
}

export type SendMessage = (options: SendMessageOptions) => Promise<SendMessageResult>;

/** Never throws, logs nothing, and repeats nothing beyond the client's one retry. */
export async function sendMessage(options: SendMessageOptions): Promise<SendMessageResult> {
  const { operation, system, messages, maxTokens, sharedContext, ...callOptions } = options;
  const request = { operation, system, messages, maxOutputTokens: maxTokens, sharedContext };
  return adaptBrokerOutcome(await callBrokerAi(request, callOptions));
}

function adaptBrokerOutcome(outcome: BrokerOutcome): SendMessageResult {
  if (outcome.kind !== "ok") return { ok: false, error: describeBrokerFailure(outcome) };
  const { content, model, usage } = outcome;
  return {
    ok: true,
    content,
    model,
    usage: {
      input_tokens: usage.inputTokens,
      output_tokens: usage.outputTokens,
      cache_read_tokens: usage.cacheReadTokens,
      cache_creation_tokens: usage.cacheCreationTokens,
    },
  };
}
