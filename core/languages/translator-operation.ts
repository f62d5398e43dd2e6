/** What the translator's operations share: whom they call, how they fail, and the words that go with a request. */
import type { SendMessageError, UsageStats } from "../../common/ai/ai-call.ts";
import type {
  CallFacts,
  PinnedWord,
  TranslatorError,
  TranslatorFailure,
  VocabularyUsage,
} from "../../common/languages/translator.ts";
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { byHeadword } from "../../common/languages/word-folding.ts";
import { sendMessage } from "../ai/client/send-message.ts";
import { defaultLoadLanguage } from "./language-context.ts";
import { loadVocabularyEntry, saveVocabularyEntry } from "./word-files.ts";
import { listVocabulary } from "./word-index.ts";
import { selectVocabulary, type VocabularySelectionOptions } from "./word-selection.ts";

const COLLABORATORS = {
  loadLanguage: defaultLoadLanguage,
  listVocabulary,
  loadVocabulary: loadVocabularyEntry,
  saveVocabulary: saveVocabularyEntry,
  sendMessage,
  now: () => new Date(),
};
type Collaborators = typeof COLLABORATORS;

/** A request, the world it was made in, and whichever collaborators a test replaces. None of these come from a page. */
export type OperationOptions<Request> = Request & Partial<Collaborators> & { worldRoot: string };

export const collaboratorsOf = (options: Partial<Collaborators>): Collaborators => ({
  ...COLLABORATORS,
  ...options,
});

/** In place of the sizes that an operation would choose. */
export interface VocabularySizeOverrides {
  vocabularyBudget?: number;
  vocabularyFullListThreshold?: number;
}

export function failure(kind: TranslatorError["kind"], message: string, detail?: string): TranslatorFailure {
  return { ok: false, error: { kind, message, ...(detail !== undefined && { detail }) } };
}

export const brokerFailure = ({ kind, message }: SendMessageError) => failure("broker", message, kind);

export function callFacts(vocabulary: VocabularyUsage, model: string, usage: UsageStats): CallFacts {
  return {
    vocabulary_used: vocabulary,
    model_used: model,
    token_usage: {
      input: usage.input_tokens,
      output: usage.output_tokens,
      cache_read: usage.cache_read_tokens,
      cache_write: usage.cache_creation_tokens,
    },
  };
}

export interface RetrievedVocabulary {
  entries: readonly VocabularyIndexEntry[];
  usage: VocabularyUsage;
  /** Every word of the language. */
  all: readonly VocabularyIndexEntry[];
}

interface RetrievalOptions extends Omit<VocabularySelectionOptions, "pinnedIds"> {
  pinnedWords?: readonly PinnedWord[] | undefined;
}

/** A vocabulary that cannot be listed fails nothing: the request goes without words. */
export async function retrieveVocabulary(
  list: Collaborators["listVocabulary"],
  root: string,
  languageId: string,
  { pinnedWords = [], ...selection }: RetrievalOptions,
): Promise<RetrievedVocabulary> {
  try {
    const all = await list(root, languageId);
    const findWord = byHeadword(all);
    const pinnedIds = pinnedWords.flatMap(({ headword }) => findWord(headword)?.id ?? []);
    const { entries, totalAvailable, strategy } = selectVocabulary(all, { ...selection, pinnedIds });
    return { entries, usage: { sent: entries.length, total: totalAvailable, strategy }, all };
  } catch (error) {
    console.warn(`[devadidov] translator: could not list vocabulary for "${languageId}":`, error);
    return { entries: [], usage: { sent: 0, total: 0, strategy: "fallback" }, all: [] };
  }
}
