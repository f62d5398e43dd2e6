/**
 * `halvek-assistant-conversations.json` in the data folder. It belongs to the person and not to a world: an entry id in
 * it means whatever the open world has under that id.
 */
import type { AssistantConversation, AssistantMessage, TokenUsage } from "../../../common/ai/assistant.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import type { StateFileFormat } from "../../base/state-files.ts";

export const CONVERSATIONS_FILE = "halvek-assistant-conversations.json";
const SCHEMA_VERSION = 1;

/** Its records stay as they were read, so that one this version cannot understand is written back in its place. */
export interface ConversationFile {
  conversations: readonly unknown[];
}

export const CONVERSATION_FILE_FORMAT: StateFileFormat<ConversationFile> = {
  parse(text) {
    const file: unknown = JSON.parse(text);
    if (!isMapping(file) || !Array.isArray(file["conversations"])) return null;
    const { schemaVersion: _written, ...rest } = file;
    return { ...rest, conversations: file["conversations"] };
  },
  serialise: (file) => JSON.stringify({ schemaVersion: SCHEMA_VERSION, ...file }, null, 2),
  empty: () => ({ conversations: [] }),
};

export function isConversation(value: unknown): value is AssistantConversation {
  if (!isMapping(value)) return false;
  const { id, title, createdAt, updatedAt, messages, tokenUsageTotal, estimatedCostGbp } = value;
  return (
    [id, title, createdAt, updatedAt].every(isText) &&
    Array.isArray(messages) &&
    messages.every(isMessage) &&
    isTokenUsage(tokenUsageTotal) &&
    typeof estimatedCostGbp === "number"
  );
}

export function isMessage(value: unknown): value is AssistantMessage {
  if (!isMapping(value)) return false;
  const { id, role, content, timestamp } = value;
  return [id, content, timestamp].every(isText) && (role === "user" || role === "assistant");
}

export function isTokenUsage(value: unknown): value is TokenUsage {
  if (!isMapping(value)) return false;
  const { input, output, cache_read, cache_write } = value;
  return [input, output, cache_read, cache_write].every(Number.isFinite);
}
