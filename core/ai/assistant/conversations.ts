/** The assistant's conversations on this computer. A refusal is thrown and leaves the file as it was. */
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import {
  type AssistantConversation,
  type AssistantMessage,
  CONTEXT_BUDGET_MODES,
  type NewConversation,
  TITLE_MAX_CHARS,
  type TokenUsage,
} from "../../../common/ai/assistant.ts";
import { isMapping, isOneOf } from "../../../common/unknown-values.ts";
import { changeStateFile, readStateFile, withStateFile } from "../../base/state-files.ts";
import {
  CONVERSATION_FILE_FORMAT,
  CONVERSATIONS_FILE,
  isConversation,
  isMessage,
  isTokenUsage,
} from "./conversation-file.ts";

/**
 * The members that `buildMessage` copies besides the four that every message has. One that is not
 * named here is dropped without an error, so a new member of a message must be added to be kept.
 */
const OPTIONAL_MESSAGE_MEMBERS = [
  "model",
  "tokenUsage",
  "missingEntities",
  "retrievedEntryIds",
  "retrievedEntryTypes",
  "spoilerThreshold",
  "worldPath",
  "worldUid",
  "breadthWarning",
  "proposedEntry",
];

export type Conversations = ReturnType<typeof createConversations>;

export function createConversations(dataFolder: string) {
  const path = join(dataFolder, CONVERSATIONS_FILE);

  // Does not reject: a failed reading gives a warning and an empty list. Records that fail
  // `isConversation` are left out here but remain in the file.
  async function read(): Promise<AssistantConversation[]> {
    try {
      const reading = await withStateFile(path, () => readStateFile(path, CONVERSATION_FILE_FORMAT.parse));
      // Thrown only to reach the catch below, so that damaged content and a failed reading end in
      // the same way.
      if (reading.state === "unreadable") throw new Error("the file is not a list of conversations");
      return reading.state === "read" ? reading.value.conversations.filter(isConversation) : [];
    } catch (error) {
      console.warn("[devadidov] could not read assistant conversations:", error);
      return [];
    }
  }

  // Every change to the file passes through here. `change` gets the raw records, among them those
  // that `isConversation` would refuse, and must hand them on, or they are lost from the file.
  async function changeRecords(change: (records: readonly unknown[]) => readonly unknown[]): Promise<void> {
    // Without waiting, so that changes join the queue in the order of their calls.
    mkdirSync(dataFolder, { recursive: true });
    await changeStateFile(path, CONVERSATION_FILE_FORMAT, (file) => {
      const conversations = change(file.conversations);
      // Getting the same array back means that nothing changed, and then the same file object is
      // returned. `deleteConversation` relies on this for an unknown id, so a `change` must not
      // alter the array in place.
      return conversations === file.conversations ? file : { ...file, conversations };
    });
  }

  async function changeConversation(
    id: string,
    change: (conversation: AssistantConversation) => Partial<AssistantConversation>,
  ): Promise<AssistantConversation> {
    // Set inside the callback. When that throws, the await below rejects and the return is not
    // reached, so the value is not read unset.
    let changed!: AssistantConversation;
    await changeRecords((records) => {
      const before = records.find(isConversationWithId(id));
      if (!before) throw new Error(`Conversation not found: ${id}`);
      // The order matters: members that this version does not know come along from `before`, and
      // an `updatedAt` from `change` wins over the present time, as `appendMessage` needs.
      changed = { ...before, updatedAt: now(), ...change(before) };
      // Compared by identity and not by id, so of two records with one id only the first changes.
      // Each record keeps its place.
      return records.map((record) => (record === before ? changed : record));
    });
    return changed;
  }

  // `mark` returns only the members to replace. When it throws, the whole change is refused.
  function markMessage(
    conversationId: string,
    messageId: string,
    mark: (message: AssistantMessage) => Partial<AssistantMessage>,
  ): Promise<AssistantConversation> {
    return changeConversation(conversationId, ({ messages }) => {
      const marked = messages.find(({ id }) => id === messageId);
      if (!marked) throw new Error(`Message not found: ${messageId}`);
      return { messages: messages.map((one) => (one === marked ? { ...one, ...mark(one) } : one)) };
    });
  }

  return {
    async listConversations(): Promise<AssistantConversation[]> {
      // Latest first. Timestamps as `now` writes them have one fixed form in UTC, so comparing
      // them as text gives their order in time. Equal ones keep the order of the file.
      return (await read()).sort(
        ({ updatedAt: one }, { updatedAt: other }) => Number(one < other) - Number(one > other),
      );
    },

    async getConversation(id: string): Promise<AssistantConversation | null> {
      return (await read()).find((conversation) => conversation.id === id) ?? null;
    },

    async createConversation({
      initialQuestion,
      focusedEntryId,
      focusedEntryType,
    }: NewConversation): Promise<AssistantConversation> {
      const createdAt = now();
      const conversation: AssistantConversation = {
        id: randomUUID(),
        title: titleFromQuestion(initialQuestion),
        createdAt,
        updatedAt: createdAt,
        messages: [],
        tokenUsageTotal: { input: 0, output: 0, cache_read: 0, cache_write: 0 },
        estimatedCostGbp: 0,
        ...(focusedEntryId !== undefined && { focusedEntryId }),
        ...(focusedEntryType !== undefined && { focusedEntryType }),
      };
      // Stands last in the file; its place in the list comes from `updatedAt`.
      await changeRecords((records) => [...records, conversation]);
      return conversation;
    },

    appendMessage(conversationId: string, input: unknown): Promise<AssistantConversation> {
      // The message is built only once the conversation is found, so an unknown id is reported
      // before a malformed message. The conversation takes the message's own timestamp, and a
      // message without token usage leaves the total alone.
      return changeConversation(conversationId, ({ messages, tokenUsageTotal }) => {
        const message = buildMessage(input);
        return {
          messages: [...messages, message],
          updatedAt: message.timestamp,
          ...(message.tokenUsage && { tokenUsageTotal: addTokens(tokenUsageTotal, message.tokenUsage) }),
        };
      });
    },

    renameConversation(id: string, title: string): Promise<AssistantConversation> {
      return changeConversation(id, () => {
        if (title.trim() === "") throw new Error("Title must not be empty");
        return { title: title.trim().slice(0, TITLE_MAX_CHARS) };
      });
    },

    setConversationContextBudgetMode(id: string, mode: unknown): Promise<AssistantConversation> {
      return changeConversation(id, () => {
        if (!isOneOf(CONTEXT_BUDGET_MODES, mode))
          throw new Error("The context must be tight, balanced or wide.");
        return { contextBudgetMode: mode };
      });
    },

    async deleteConversation(id: string): Promise<boolean> {
      let existed = false;
      await changeRecords((records) => {
        // A record that has the id but is not a readable conversation is not found either: the
        // answer is false and the record stays.
        const place = records.findIndex(isConversationWithId(id));
        existed = place >= 0;
        return existed ? records.toSpliced(place, 1) : records;
      });
      return existed;
    },

    resolveEntity(conversationId: string, messageId: string, entityName: string, entryId: string) {
      return markMessage(conversationId, messageId, ({ missingEntities }) => {
        // `isMessage` does not look at this member, so a message from the file may hold anything
        // here. Hence this check and the one for a mapping below.
        if (!Array.isArray(missingEntities) || missingEntities.length === 0) {
          throw new Error("Message has no missingEntities to resolve");
        }
        const isMeant = (entity: unknown) => isMapping(entity) && entity["name"] === entityName;
        if (!missingEntities.some(isMeant)) {
          throw new Error(`Entity not found in message.missingEntities: ${entityName}`);
        }
        return {
          missingEntities: missingEntities.map((one) =>
            isMeant(one) ? { ...one, resolvedToEntryId: entryId } : one,
          ),
        };
      });
    },

    markProposalSaved(conversationId: string, messageId: string, entryId: string) {
      // Marking a proposal again replaces the entry id saved before.
      return markMessage(conversationId, messageId, ({ proposedEntry }) => {
        if (!proposedEntry) throw new Error("Message has no proposed entry to mark saved");
        return { proposedEntry: { ...proposedEntry, savedAsEntryId: entryId } };
      });
    },
  };
}

const now = (): string => new Date().toISOString();

/**
 * The id is compared first, so that only a record that has it goes through the check of all its
 * messages.
 */
const isConversationWithId =
  (id: string) =>
  (record: unknown): record is AssistantConversation =>
    isMapping(record) && record["id"] === id && isConversation(record);

function titleFromQuestion(question: string): string {
  const text = question.trim().replace(/\s+/g, " ");
  if (text === "") return "Untitled conversation";
  // One character is left for the ellipsis, which keeps the title within the limit. The trim
  // avoids a space before it.
  return text.length <= TITLE_MAX_CHARS ? text : `${text.slice(0, TITLE_MAX_CHARS - 1).trimEnd()}…`;
}

/** One message that could not be read again would take its whole conversation out of the list. */
function buildMessage(input: unknown): AssistantMessage {
  // Input that is no mapping becomes an empty one. It then lacks a role and content, and is
  // refused below like any other malformed message.
  const given = isMapping(input) ? input : {};
  // These defaults stand in for undefined only. An id or a timestamp of null is kept as null and
  // refused by `isMessage`.
  const { id = randomUUID(), role, content, timestamp = now(), tokenUsage } = given;
  const optional = OPTIONAL_MESSAGE_MEMBERS.filter((key) => given[key] !== undefined).map((key) => [
    key,
    given[key],
  ]);
  const message: unknown = { id, role, content, timestamp, ...Object.fromEntries(optional) };
  // The token usage needs its own check because `isMessage` ignores it. A malformed one would
  // spoil the conversation's total, and `isConversation` would then refuse the whole record.
  if (!isMessage(message) || (tokenUsage !== undefined && !isTokenUsage(tokenUsage))) {
    throw new Error("The message was not kept: it is not in a form that Tavro could read again.");
  }
  return message;
}

/** An endless sum would be written as null. */
function addTokens(total: TokenUsage, more: TokenUsage): TokenUsage {
  // Two finite counts can still add up to infinity, so the sum stops at the largest safe integer:
  // 9007199254740990 and 5 give 9007199254740991.
  const sum = (key: keyof TokenUsage) => Math.min(total[key] + more[key], Number.MAX_SAFE_INTEGER);
  return {
    ...total,
    input: sum("input"),
    output: sum("output"),
    cache_read: sum("cache_read"),
    cache_write: sum("cache_write"),
  };
}
