import type { AiRequest, BrokerStatus, SendMessageResult } from "../ai/ai-call.ts";
import type {
  AssistantAskRequest,
  AssistantConversation,
  AssistantResponse,
  AssistantStreamUpdate,
  ContextBudgetMode,
  NewAssistantMessage,
  NewConversation,
} from "../ai/assistant.ts";
import { ask, listener, request } from "./kinds.ts";

export const assistantMembers = {
  halvekAiStatus: ask<BrokerStatus>("halvek-ai:status"),

  assistantAsk: request<[request: AssistantAskRequest], AssistantResponse>("assistant:ask"),
  onAssistantAskStream: listener<AssistantStreamUpdate>("assistant:ask:stream"),
  assistantConversationsList: ask<AssistantConversation[]>("assistant:conversations:list"),
  assistantConversationsGet: request<[id: string], AssistantConversation | null>(
    "assistant:conversations:get",
  ),
  assistantConversationsCreate: request<[input: NewConversation], AssistantConversation>(
    "assistant:conversations:create",
  ),
  assistantConversationsAppendMessage: request<
    [conversationId: string, message: NewAssistantMessage],
    AssistantConversation
  >("assistant:conversations:appendMessage"),
  assistantConversationsRename: request<[id: string, title: string], AssistantConversation>(
    "assistant:conversations:rename",
  ),
  assistantConversationsDelete: request<[id: string], boolean>("assistant:conversations:delete"),
  assistantConversationsResolveEntity: request<
    [conversationId: string, messageId: string, entityName: string, entryId: string],
    AssistantConversation
  >("assistant:conversations:resolveEntity"),
  assistantConversationsMarkProposalSaved: request<
    [conversationId: string, messageId: string, entryId: string],
    AssistantConversation
  >("assistant:conversations:markProposalSaved"),
  assistantConversationsSetContextBudgetMode: request<
    [conversationId: string, mode: ContextBudgetMode],
    AssistantConversation
  >("assistant:conversations:setContextBudgetMode"),

  anthropicSendMessage: request<[request: AiRequest], SendMessageResult>("anthropic:sendMessage"),

  pedigreePropose: request<[request: unknown], unknown>("pedigree:propose"),
  mappingPropose: request<[request: unknown], unknown>("mapping:propose"),
  extractionPropose: request<[request: unknown], unknown>("extraction:propose"),
  sessionAnalysisPropose: request<[request: unknown], unknown>("session-analysis:propose"),
  authorBrokerDispatch: request<[payload: unknown], unknown>("author-broker:dispatch"),

  pictureGenerate: request<
    [request: { prompt: string; shape: "portrait" | "square" | "landscape" }],
    unknown
  >("pictures:generate"),
  pictureKeep: request<[request: { pictureId: string; destSubfolder: string; entryId: string }], unknown>(
    "pictures:keep",
  ),
  pictureDiscard: request<[pictureId: string], { kind: "ok" }>("pictures:discard"),
};
