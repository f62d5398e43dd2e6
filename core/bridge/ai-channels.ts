/** What the page asks of Tavro AI: its state, one plain call, the assistant with its conversations, and the two scans. */
import { type AiMessage, isAiOperation, type SendMessageResult } from "../../common/ai/ai-call.ts";
import { type AskChoices, CONTEXT_BUDGET_MODES } from "../../common/ai/assistant.ts";
import { assistantCalls } from "../../common/bridge/assistant.ts";
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { SpoilerThreshold } from "../../common/settings.ts";
import { isFilledText, isOneOf, isText, mappingOrEmpty, textOrEmpty } from "../../common/unknown-values.ts";
import { getCurrentAccessToken } from "../account/access-token.ts";
import { askAssistant } from "../ai/assistant/ask-assistant.ts";
import { askAssistantStub } from "../ai/assistant/assistant-stub.ts";
import type { Conversations } from "../ai/assistant/conversations.ts";
import { prepareForQuestions, worldContext } from "../ai/assistant/world-context.ts";
import { fetchBrokerStatus } from "../ai/client/broker-client.ts";
import { sendMessage } from "../ai/client/send-message.ts";
import { runLoreReviewScan } from "../ai/reviews/lore-review-scan.ts";
import { runRuleContradictionScan } from "../ai/reviews/rule-contradiction-scan.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { textItems, textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";
import { pushTo } from "../shell/push.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * Counted in UTF-16 units, as string length is. A longer id does not fail the question, it only
 * turns the streaming off.
 */
const MAX_STREAM_ID_CHARS = 128;

/**
 * Returned, not thrown, so the page gets an unknown operation in the same shape as any other
 * failed call.
 */
const UNRECOGNISED_REQUEST: SendMessageResult = {
  ok: false,
  error: {
    kind: "bad-response",
    message: "Tavro AI received an unrecognised request. This is a bug. Please report it.",
  },
};

/**
 * The threshold comes as a function and is asked for within each request that needs it. A value
 * read once here would stay in force after the person had changed the setting.
 */
export function registerAiChannels(
  registry: BridgeRegistry,
  conversations: Conversations,
  currentThreshold: () => SpoilerThreshold,
): void {
  registry.handle(assistantCalls.halvekAiStatus, () => fetchBrokerStatus());

  registry.handle(assistantCalls.anthropicSendMessage, (request) => {
    const { operation, system, messages, maxTokens } = mappingOrEmpty(request);
    if (!isAiOperation(operation)) return UNRECOGNISED_REQUEST;
    // Only these four fields go on; whatever else the page puts into the request, such as a model,
    // is left behind. A maxTokens that is not a number counts as not given.
    return sendMessage({
      operation,
      system: textOrEmpty(system),
      messages: readMessages(messages),
      maxTokens: typeof maxTokens === "number" ? maxTokens : undefined,
    });
  });

  // The sender is needed for its window, to which pieces of the answer are pushed under the page's
  // own stream id. The whole answer is still the return value, so a page that gave no usable id
  // misses nothing but the pieces.
  registry.handleFrom(assistantCalls.assistantAsk, async ({ window }, request) => {
    const { question, conversationHistory, options, streamId } = mappingOrEmpty(request);
    if (!isText(question)) throw new Error("Nothing was asked: the question is not a text.");
    const onAnswerText =
      isFilledText(streamId) && streamId.length <= MAX_STREAM_ID_CHARS
        ? (text: string) => pushTo(window, assistantCalls.onAssistantAskStream, { streamId, text })
        : undefined;
    // Read once and kept for the whole request: the world context is built with this value and the
    // answer is labelled with it. Asking again after the awaits could label an answer with a
    // threshold it was not made under.
    const spoilerThreshold = currentThreshold();
    const world = await worldContext(requireWorldRoot(), spoilerThreshold);
    // The order matters: what the core read from the world is spread after the page's choices and
    // wins wherever both have a field of the same name.
    const all = { ...readChoices(options), ...world, onAnswerText };
    const response = testSwitchOn("DEVADIDOV_ASSISTANT_STUB")
      ? await askAssistantStub(question, all)
      : await askAssistant(question, readMessages(conversationHistory), all);
    // A successful answer under any threshold but "all" says which one applied. Failures, and
    // answers under "all", go back as they came.
    return response.ok && spoilerThreshold !== "all" ? { ...response, spoilerThreshold } : response;
  });

  registerConversationChannels(registry, conversations, currentThreshold);

  // An entry id that is missing or not a text reaches the scan as an empty text, so it is the scan
  // that answers for it.
  registry.handle(oneFileCalls.loreReviewScanEntry, (request) =>
    runLoreReviewScan(requireWorldRoot(), textOrEmpty(mappingOrEmpty(request)["entry_id"]), {
      threshold: currentThreshold(),
    }),
  );
  registry.handle(oneFileCalls.ruleContradictionScanPair, (request) => {
    const { rule_id, entry_id } = mappingOrEmpty(request);
    return runRuleContradictionScan(requireWorldRoot(), textOrEmpty(rule_id), textOrEmpty(entry_id), {
      threshold: currentThreshold(),
    });
  });
}

/**
 * Ids, names and titles are made texts here, so a wrong type arrives as an empty one. The appended
 * message and the budget mode are handed on as they came, which leaves their checking to the
 * conversations.
 */
function registerConversationChannels(
  registry: BridgeRegistry,
  conversations: Conversations,
  currentThreshold: () => SpoilerThreshold,
): void {
  const calls = assistantCalls;
  registry.handle(calls.assistantConversationsList, () => {
    // Deliberately not awaited: the list should not wait for a token and for the world to be
    // prepared, and it needs nothing from either.
    void expectQuestions(currentThreshold());
    return conversations.listConversations();
  });
  registry.handle(calls.assistantConversationsGet, (id) => conversations.getConversation(textOrEmpty(id)));
  registry.handle(calls.assistantConversationsCreate, (input) => {
    const { initialQuestion, focusedEntryId, focusedEntryType } = mappingOrEmpty(input);
    return conversations.createConversation({
      initialQuestion: textOrEmpty(initialQuestion),
      focusedEntryId: textOrUndefined(focusedEntryId),
      focusedEntryType: textOrUndefined(focusedEntryType),
    });
  });
  registry.handle(calls.assistantConversationsAppendMessage, (id, message) =>
    conversations.appendMessage(textOrEmpty(id), message),
  );
  registry.handle(calls.assistantConversationsRename, (id, title) =>
    conversations.renameConversation(textOrEmpty(id), textOrEmpty(title)),
  );
  registry.handle(calls.assistantConversationsDelete, (id) =>
    conversations.deleteConversation(textOrEmpty(id)),
  );
  registry.handle(calls.assistantConversationsResolveEntity, (id, messageId, name, entryId) =>
    conversations.resolveEntity(
      textOrEmpty(id),
      textOrEmpty(messageId),
      textOrEmpty(name),
      textOrEmpty(entryId),
    ),
  );
  registry.handle(calls.assistantConversationsMarkProposalSaved, (id, messageId, entryId) =>
    conversations.markProposalSaved(textOrEmpty(id), textOrEmpty(messageId), textOrEmpty(entryId)),
  );
  registry.handle(calls.assistantConversationsSetContextBudgetMode, (id, mode) =>
    conversations.setConversationContextBudgetMode(textOrEmpty(id), mode),
  );
}

/** Whoever is signed in and looks at the conversations is about to ask something. */
async function expectQuestions(threshold: SpoilerThreshold): Promise<void> {
  // Failing to get a token counts as being signed out, and then nothing is prepared.
  const token = await getCurrentAccessToken().catch(() => null);
  // Looked up after the token has arrived, so a world that was opened or closed in the meantime is
  // taken into account.
  const root = activeWorldRoot();
  if (token && root !== null) await prepareForQuestions(root, threshold);
}

/**
 * Gives one message for each item, in the same order; an item that is no mapping becomes an empty
 * user message and is not dropped. Any role but "assistant" counts as "user", so a page cannot
 * slip in a system message: { role: "system", content: 3 } comes out as { role: "user", content:
 * "" }. Anything but a list gives no messages.
 */
function readMessages(value: unknown): AiMessage[] {
  return (Array.isArray(value) ? value : []).map(mappingOrEmpty).map(({ role, content }) => ({
    role: role === "assistant" ? role : "user",
    content: textOrEmpty(content),
  }));
}

/** These and no more: the pinned entries, the calendar and the entries are the core's to read. */
function readChoices(value: unknown): AskChoices {
  const choices = mappingOrEmpty(value);
  const { forceProceed, contextBudgetMode: mode } = choices;
  // Each field falls back by itself, so one bad value does not cost the others. Lists lose only
  // the items that are not texts, and forceProceed takes the literal true alone: "true" or 1 count
  // as false. A mode outside the known ones becomes undefined.
  return {
    focusedEntryId: textOrUndefined(choices["focusedEntryId"]),
    focusedEntryType: textOrUndefined(choices["focusedEntryType"]),
    excludeEntryIds: textItems(choices["excludeEntryIds"]),
    excludeEntryTypes: textItems(choices["excludeEntryTypes"]),
    forceProceed: forceProceed === true,
    contextBudgetMode: isOneOf(CONTEXT_BUDGET_MODES, mode) ? mode : undefined,
  };
}
