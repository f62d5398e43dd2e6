import { ask, listener, request } from "./kinds.ts";

export const assistantMembers = {
  halvekAiStatus: ask<unknown>("halvek-ai:status"),

  assistantAsk: request<[payload: unknown], unknown>("assistant:ask"),
  onAssistantAskStream: listener<unknown>("assistant:ask:stream"),
  assistantConversationsList: ask<unknown[]>("assistant:conversations:list"),
  assistantConversationsGet: request<[id: string], unknown>("assistant:conversations:get"),
  assistantConversationsCreate: request<[input: unknown], unknown>("assistant:conversations:create"),
  assistantConversationsAppendMessage: request<[conversationId: string, message: unknown], unknown>(
    "assistant:conversations:appendMessage",
  ),
  assistantConversationsRename: request<[id: string, title: string], unknown>(
    "assistant:conversations:rename",
  ),
  assistantConversationsDelete: request<[id: string], boolean>("assistant:conversations:delete"),
  assistantConversationsResolveEntity: request<
    [conversationId: string, messageId: string, entityName: string, entryId: string],
    unknown
  >("assistant:conversations:resolveEntity"),
  assistantConversationsMarkProposalSaved: request<
    [conversationId: string, messageId: string, entryId: string],
    unknown
  >("assistant:conversations:markProposalSaved"),
  assistantConversationsSetContextBudgetMode: request<[conversationId: string, mode: string], unknown>(
    "assistant:conversations:setContextBudgetMode",
  ),

  anthropicSendMessage: request<[options: unknown], unknown>("anthropic:sendMessage"),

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
