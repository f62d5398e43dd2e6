import { ask, request, reshapedRequest } from "./kinds.ts";

export const languageMembers = {
  listVocabulary: request<[languageId: string], unknown[]>("languages:listVocabulary"),
  listAllVocabulary: ask<unknown[]>("languages:listAllVocabulary"),
  loadVocabularyEntry: request<[languageId: string, wordId: string], unknown>(
    "languages:loadVocabularyEntry",
  ),
  saveVocabularyEntry: request<
    [languageId: string, wordId: string, frontmatter: Record<string, unknown>, body: string, token: string],
    unknown
  >("languages:saveVocabularyEntry"),

  translatorHistoryList: ask<unknown[]>("translator:history:list"),
  translatorHistoryAdd: request<[entry: unknown], unknown[]>("translator:history:add"),
  translatorHistoryRecordAccepted: reshapedRequest<
    [id: string, wordIds: readonly string[]],
    [accepted: { id: string; wordIds: readonly string[] }],
    unknown[]
  >("translator:history:recordAccepted", (id, wordIds) => [{ id, wordIds }]),
  translatorHistoryDelete: request<[id: string], { ok: true; removed: boolean }>("translator:history:delete"),
  translatorHistoryClear: ask<{ ok: true }>("translator:history:clear"),
  translatorTranslate: request<[options: unknown], unknown>("translator:translate"),
  translatorRegenerateWord: request<[options: unknown], unknown>("translator:regenerateWord"),
  translatorAcceptWord: request<[options: unknown], unknown>("translator:acceptWord"),
  translatorRegeneratePhrase: request<[options: unknown], unknown>("translator:regeneratePhrase"),
  translatorGeneratePronunciation: request<[options: unknown], unknown>("translator:generatePronunciation"),
  translatorGenerateAdHocPronunciation: request<[options: unknown], unknown>(
    "translator:generateAdHocPronunciation",
  ),
  translatorGetPronunciationBatch: request<[options: unknown], unknown>("translator:getPronunciationBatch"),
};
