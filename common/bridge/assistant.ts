/*
 * Declares, as data, the AI calls that a screen can make: asking the assistant, keeping its
 * conversations, sending a message, requesting proposals and making pictures. An `ask` names only
 * its answer type, a `request` also types the arguments as a tuple, and a `listener` types what is
 * pushed. The answer to `assistantAsk` and the updates of `onAssistantAskStream` travel on
 * separate channels, so a screen that wants updates has to subscribe as well as ask. Changes to an
 * existing conversation answer with an `AssistantConversation`, except deletion, which answers a
 * boolean.
 */
import type { AiRequest, BrokerStatus, SendMessageResult, PictureShape } from "../ai/ai-call.ts";
import type {
  AssistantAskRequest,
  AssistantConversation,
  AssistantResponse,
  AssistantStreamUpdate,
  ContextBudgetMode,
  NewAssistantMessage,
  NewConversation,
} from "../ai/assistant.ts";
import type { GeneratePictureAnswer, KeepPictureAnswer } from "../ai/pictures/picture-maker.ts";
import type { MappingRequest, MappingResult } from "../ai/proposals/column-mapping.ts";
import type { ExtractionRequest, ExtractionResult } from "../ai/proposals/extraction.ts";
import type { SessionAnalysisRequest, SessionAnalysisResult } from "../ai/proposals/session-analysis.ts";
import type {
  AuthorBrokerPayload,
  AuthorBrokerResult,
  PedigreeRequest,
  PedigreeResult,
} from "../ai/proposals/studio-calls.ts";
import { ask, listener, request } from "./kinds.ts";

/**
 * The keys become member names of `bridgeCalls`, while the strings are the channels, so renaming a
 * key does not move its channel. The type arguments vanish at run time: changing one here alters
 * what the compiler accepts from callers, but checks nothing that crosses.
 * `assistantConversationsGet` can answer null, so callers need a branch for it before reading. A
 * picture is kept or discarded by its `pictureId`, and keeping it also needs a subfolder and an
 * entry id.
 */
export const assistantCalls = {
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

  pedigreePropose: request<[request: PedigreeRequest], PedigreeResult>("pedigree:propose"),
  mappingPropose: request<[request: MappingRequest], MappingResult>("mapping:propose"),
  extractionPropose: request<[request: ExtractionRequest], ExtractionResult>("extraction:propose"),
  sessionAnalysisPropose: request<[request: SessionAnalysisRequest], SessionAnalysisResult>(
    "session-analysis:propose",
  ),
  authorBrokerDispatch: request<[payload: AuthorBrokerPayload], AuthorBrokerResult>("author-broker:dispatch"),

  pictureGenerate: request<[request: { prompt: string; shape: PictureShape }], GeneratePictureAnswer>(
    "pictures:generate",
  ),
  pictureKeep: request<
    [request: { pictureId: string; destSubfolder: string; entryId: string }],
    KeepPictureAnswer
  >("pictures:keep"),
  pictureDiscard: request<[pictureId: string], { kind: "ok" }>("pictures:discard"),
};
