/*
 * Describes the requests for a language's vocabulary and for the translator with its history, word
 * and phrase regeneration, and pronunciations. Each is a question with one answer and there are no
 * pushes, so a screen that shows a list must use what a change returns or ask again. No entry is a
 * `worldSave`, so the `WorldSaves` type picks none of them.
 */
import type { FrontMatter } from "../entries.ts";
import type {
  AcceptWordRequest,
  AcceptWordResult,
  AdHocPronunciationRequest,
  AdHocPronunciationResult,
  PhraseRegenerationResult,
  PronunciationBatchRequest,
  PronunciationRequest,
  PronunciationResult,
  RegeneratePhraseRequest,
  RegenerateWordRequest,
  StoredPronunciation,
  TranslateRequest,
  TranslationResult,
  TranslatorHistoryEntry,
  WordRegenerationResult,
} from "../languages/translator.ts";
import type { VocabularyEntry, VocabularyIndexEntry, WordSaveAnswer } from "../languages/vocabulary.ts";
import type { ByteToken } from "../persistence.ts";
import { ask, request, reshapedRequest } from "./kinds.ts";

/**
 * The history calls answer differently: adding and recording accepted words return a list of
 * entries, while deleting and clearing return only a small status, so the caller has to update its
 * own list then. `translatorHistoryRecordAccepted` takes two arguments but sends one object:
 * ("h1", ["w1", "w2"]) crosses as [{ id: "h1", wordIds: ["w1", "w2"] }]. The property names are
 * therefore part of what the core receives. `loadVocabularyEntry` can answer null.
 */
export const languageCalls = {
  listVocabulary: request<[languageId: string], VocabularyIndexEntry[]>("languages:listVocabulary"),
  listAllVocabulary: ask<VocabularyIndexEntry[]>("languages:listAllVocabulary"),
  loadVocabularyEntry: request<[languageId: string, wordId: string], VocabularyEntry | null>(
    "languages:loadVocabularyEntry",
  ),
  saveVocabularyEntry: request<
    [languageId: string, wordId: string, frontmatter: FrontMatter, body: string, token: ByteToken],
    WordSaveAnswer
  >("languages:saveVocabularyEntry"),

  translatorHistoryList: ask<TranslatorHistoryEntry[]>("translator:history:list"),
  translatorHistoryAdd: request<[entry: TranslatorHistoryEntry], TranslatorHistoryEntry[]>(
    "translator:history:add",
  ),
  translatorHistoryRecordAccepted: reshapedRequest<
    [id: string, wordIds: readonly string[]],
    [accepted: { id: string; wordIds: readonly string[] }],
    TranslatorHistoryEntry[]
  >("translator:history:recordAccepted", (id, wordIds) => [{ id, wordIds }]),
  translatorHistoryDelete: request<[id: string], { ok: true; removed: boolean }>("translator:history:delete"),
  translatorHistoryClear: ask<{ ok: true }>("translator:history:clear"),
  translatorTranslate: request<[options: TranslateRequest], TranslationResult>("translator:translate"),
  translatorRegenerateWord: request<[options: RegenerateWordRequest], WordRegenerationResult>(
    "translator:regenerateWord",
  ),
  translatorAcceptWord: request<[options: AcceptWordRequest], AcceptWordResult>("translator:acceptWord"),
  translatorRegeneratePhrase: request<[options: RegeneratePhraseRequest], PhraseRegenerationResult>(
    "translator:regeneratePhrase",
  ),
  translatorGeneratePronunciation: request<[options: PronunciationRequest], PronunciationResult>(
    "translator:generatePronunciation",
  ),
  translatorGenerateAdHocPronunciation: request<
    [options: AdHocPronunciationRequest],
    AdHocPronunciationResult
  >("translator:generateAdHocPronunciation"),
  translatorGetPronunciationBatch: request<
    [options: PronunciationBatchRequest],
    Record<string, StoredPronunciation>
  >("translator:getPronunciationBatch"),
};
