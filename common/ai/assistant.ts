/** A question to the lore assistant, its answer, and the conversations in which both are kept. */
import type { SpoilerThreshold } from "../settings.ts";
import type { AiErrorKind, AiMessage, UsageStats } from "./ai-call.ts";

/** How much entry text goes with a question. */
export const CONTEXT_BUDGET_MODES = ["tight", "balanced", "wide"] as const;
export type ContextBudgetMode = (typeof CONTEXT_BUDGET_MODES)[number];
export const DEFAULT_CONTEXT_BUDGET_MODE: ContextBudgetMode = "balanced";

export const PROPOSABLE_TYPES = ["character", "artifact", "place"] as const;
export type ProposableType = (typeof PROPOSABLE_TYPES)[number];
export const MAX_PROPOSAL_DESCRIPTION = 2000;
export const TITLE_MAX_CHARS = 60;

/** What the person chose for one question. */
export interface AskChoices {
  focusedEntryId?: string | undefined;
  /** Ids are unique within a type only. Absent in older conversations. */
  focusedEntryType?: string | undefined;
  /** Taken out of a breadth warning. */
  excludeEntryIds?: readonly string[] | undefined;
  /** In the same order. Without its type, an id stands for all that share it. */
  excludeEntryTypes?: readonly string[] | undefined;
  /** Answer although the question matches many entries. */
  forceProceed?: boolean | undefined;
  contextBudgetMode?: ContextBudgetMode | undefined;
}

export interface AssistantAskRequest {
  question: string;
  /** Oldest first. */
  conversationHistory: readonly AiMessage[];
  options: AskChoices;
  /** With one, the answer is pushed to the asking window while it is written. */
  streamId?: string;
}

export interface AssistantStreamUpdate {
  streamId: string;
  /** The whole answer so far; empty when it begins again. */
  text: string;
}

/** Something that was asked about and that the world does not have. Both texts are the model's. */
export interface MissingEntity {
  name: string;
  suggestedType: string;
}

/** It never has a name: the person rolls one from the culture's own lists. */
export interface ProposedEntry {
  type: ProposableType;
  /** Entry ids by link field. */
  links: Record<string, string[]>;
  description?: string;
}

export interface BreadthWarning {
  /** How many entries matched, before any was excluded or cut. */
  entryCount: number;
  entries: { id: string; name: string; type: string }[];
}

export interface AssistantAnswer {
  ok: true;
  /** Empty only together with a breadth warning. */
  answer: string;
  missingEntities: MissingEntity[];
  tokenUsage: UsageStats;
  /** Empty when no call was made. */
  model: string;
  retrievedEntryIds: string[];
  /** In the same order. */
  retrievedEntryTypes?: string[];
  /** What it hides was not given to the model. Absent when nothing is hidden. */
  spoilerThreshold?: SpoilerThreshold;
  reasoningNote?: string;
  proposedEntry?: ProposedEntry;
  breadthWarning?: BreadthWarning;
}

export type AssistantErrorKind = AiErrorKind | "no-entries-loaded";

export type AssistantResponse =
  | AssistantAnswer
  | { ok: false; error: { kind: AssistantErrorKind; message: string } };

export interface TokenUsage {
  input: number;
  output: number;
  cache_read: number;
  cache_write: number;
}

export interface AssistantMessage extends AiMessage {
  id: string;
  timestamp: string;
  model?: string;
  tokenUsage?: TokenUsage;
  missingEntities?: (MissingEntity & { resolvedToEntryId?: string })[];
  retrievedEntryIds?: string[];
  /** In the same order. Absent in older conversations. */
  retrievedEntryTypes?: string[];
  /**
   * The filter under which this was asked or answered. Without one, the model was given everything for the answer. A
   * question of an older conversation has none.
   */
  spoilerThreshold?: SpoilerThreshold;
  /** The folder of the world that it was said in. What was said in another one is not sent along. */
  worldPath?: string;
  /** The identity of that world, if it had one. It stays when the folder is moved. */
  worldUid?: string;
  breadthWarning?: BreadthWarning;
  proposedEntry?: ProposedEntry & { savedAsEntryId?: string };
}

/** The core gives the id and the time unless the caller does. */
export type NewAssistantMessage = Omit<AssistantMessage, "id" | "timestamp"> &
  Partial<Pick<AssistantMessage, "id" | "timestamp">>;

export interface AssistantConversation {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  messages: AssistantMessage[];
  tokenUsageTotal: TokenUsage;
  /** Always 0 today, but earlier versions read no conversation without it. */
  estimatedCostGbp: number;
  focusedEntryId?: string;
  focusedEntryType?: string;
  contextBudgetMode?: ContextBudgetMode;
}

export interface NewConversation {
  /** Gives the title. It is not stored as a message. */
  initialQuestion: string;
  focusedEntryId?: string | undefined;
  focusedEntryType?: string | undefined;
}
