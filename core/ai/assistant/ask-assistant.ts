/**
 * Answers a question about a world from that world's entries and from nothing else. Three things hold it to that: only
 * retrieved entries reach the prompt, the prompt's rules forbid outside knowledge, and the answer has a list for what
 * the world lacks. The assistant writes nothing anywhere.
 */
import { type AiMessage, NO_USAGE } from "../../../common/ai/ai-call.ts";
import {
  type AskChoices,
  type AssistantAnswer,
  type AssistantErrorKind,
  type AssistantResponse,
  type BreadthWarning,
  DEFAULT_CONTEXT_BUDGET_MODE,
} from "../../../common/ai/assistant.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { entryMeantBy, namesakesMeantBy, type RetrievalEntry } from "../lore/retrieval-entry.ts";
import { answerPreview } from "./answer-stream.ts";
import { parseAssistantPayload } from "./assistant-answer.ts";
import { composeSystemPrompt, selectEntriesForBudget } from "./assistant-prompt.ts";
import { planRetrieval } from "./retrieval-planner.ts";

/**
 * Exactly 20 matches are still sent; 21 are held back.
 */
const BREADTH_WARNING_THRESHOLD = 20;
const HISTORY_TURN_LIMIT = 6;
const MAX_ANSWER_TOKENS = 2048;

export interface AssistantOptions extends AskChoices {
  /**
   * A rejection becomes a failure response that carries the error's message, so askAssistant does
   * not throw for it.
   */
  loadAllEntriesImpl: () => Promise<readonly RetrievalEntry[]>;
  calendar?: CalendarDefinition;
  pinnedEntryIds?: readonly string[];
  /** Is told the whole answer so far while it is written. */
  onAnswerText?: ((text: string) => void) | undefined;
  brokerImpl?: SendMessage;
}

/**
 * Loads the world, plans which entries match, stops if they are too many, then fills the budget,
 * sends one request and reads the reply. The early returns before the broker call cost no tokens.
 */
export async function askAssistant(
  question: string,
  conversationHistory: readonly AiMessage[],
  options: AssistantOptions,
): Promise<AssistantResponse> {
  const { pinnedEntryIds = [], onAnswerText, brokerImpl = sendMessage } = options;
  let world: readonly RetrievalEntry[];
  try {
    world = await options.loadAllEntriesImpl();
  } catch (error) {
    return failure("no-entries-loaded", `Tavro could not read your world's entries: ${messageOf(error)}`);
  }
  if (world.length === 0) {
    return failure(
      "no-entries-loaded",
      "No entries are loaded. Open your world’s folder before asking Tavro.",
    );
  }

  const plan = await planRetrieval(question, world, { calendar: options.calendar });
  const { excludeEntryIds = [], excludeEntryTypes = [] } = options;
  // The two lists are paired by position: the type at the same place narrows the id to one of its
  // namesakes. Where no type is given, the entry's own type stands in, so the id alone excludes
  // every namesake. With ids ["ash"] and types ["character"], the place "ash" stays.
  const isExcluded = ({ id, type }: RetrievalEntry) =>
    excludeEntryIds.some((other, place) => other === id && (excludeEntryTypes[place] ?? type) === type);
  const candidates = plan.entries.filter((entry) => !isExcluded(entry));
  // The total from the plan is compared, not the candidates left after exclusion, so the warning
  // does not vanish because one entry was excluded.
  if (options.forceProceed !== true && plan.totalMatched > BREADTH_WARNING_THRESHOLD) {
    const entries = candidates.map(({ id, name, type }) => ({ id, name, type }));
    return heldBack({ entryCount: plan.totalMatched, entries });
  }

  // Looked up in the whole world and not among the candidates, so the focus holds even when the
  // question does not match that entry or it is excluded.
  const focusedEntry = entryMeantBy(options.focusedEntryId, world, options.focusedEntryType);
  // A pin tells no type, so all that share its id are read.
  const pinned = pinnedEntryIds.flatMap((id) => namesakesMeantBy(id, world));
  // The focused entry comes first because selection keeps this order. One that is also pinned
  // appears twice here and is dropped the second time during selection.
  const guaranteed = focusedEntry ? [focusedEntry, ...pinned] : pinned;
  const mode = options.contextBudgetMode ?? DEFAULT_CONTEXT_BUDGET_MODE;
  const entries = selectEntriesForBudget(guaranteed, candidates, mode);
  // A negative start takes the last six, or all of them when there are fewer.
  const history = conversationHistory.slice(-HISTORY_TURN_LIMIT);
  const { detectedAmbiguity } = plan;

  // Earlier turns travel inside the system prompt; the only message is the question itself. The
  // stream listener only feeds the preview, and the response below is read from the complete
  // content.
  const result = await brokerImpl({
    operation: "assistant",
    system: composeSystemPrompt({ question, entries, history, focusedEntry, detectedAmbiguity }),
    messages: [{ role: "user", content: question }],
    maxTokens: MAX_ANSWER_TOKENS,
    onStreamEvent: onAnswerText && answerPreview(onAnswerText),
  });
  if (!result.ok) return failure(result.error.kind, result.error.message);
  const payload = parseAssistantPayload(result.content);
  if (!payload.ok) {
    return failure("bad-response", `Tavro’s answer came back in a form it could not read: ${payload.reason}`);
  }
  // Both lists come from the same array in the same order, so an id and its type belong together
  // by position. They name the entries that were sent, not the ones that the answer cites.
  return {
    ...payload,
    tokenUsage: result.usage,
    model: result.model,
    retrievedEntryIds: entries.map(({ id }) => id),
    retrievedEntryTypes: entries.map(({ type }) => type),
  };
}

/** Nothing was sent: the person first chooses which of the many entries matter. */
export function heldBack(breadthWarning: BreadthWarning): AssistantAnswer {
  // Held back counts as success, with an empty answer and no usage, so a caller has to look at
  // breadthWarning to tell it from a real answer.
  return {
    ok: true,
    answer: "",
    missingEntities: [],
    tokenUsage: NO_USAGE,
    model: "",
    retrievedEntryIds: breadthWarning.entries.map(({ id }) => id),
    retrievedEntryTypes: breadthWarning.entries.map(({ type }) => type),
    breadthWarning,
  };
}

function failure(kind: AssistantErrorKind, message: string): AssistantResponse {
  return { ok: false, error: { kind, message } };
}
