/** What the Translator screen asks of the core, and what it is answered. */

/** Stands in a pair of languages where the others have the id of their entry. */
export const ENGLISH = "english";

export type TranslationDirection = "to-language" | "to-english";

/** How much of a large vocabulary goes with a request. */
export type VocabularyDepth = "quick" | "standard" | "thorough";

/** A word that the writer has just accepted. It goes with every later request, so that the model keeps it. */
export interface PinnedWord {
  headword: string;
  english: string;
  register?: string | undefined;
}

export interface WordProposal extends PinnedWord {
  context?: string | undefined;
  part_of_speech?: string | undefined;
  compounds_of?: string[] | undefined;
}

export interface ProposedWord extends WordProposal {
  /** The headword's slug, or the headword itself when that gives none. */
  id: string;
}

export interface VocabularyUsage {
  sent: number;
  total: number;
  strategy: "full" | "retrieved" | "fallback";
}

export interface TranslatorTokenUsage {
  input: number;
  output: number;
  cache_read: number;
  cache_write: number;
}

export interface TranslatorError {
  kind:
    | "empty-input"
    | "language-not-found"
    | "language-not-enabled"
    | "word-not-found"
    | "broker"
    | "bad-json"
    | "no-alternative"
    | "invalid"
    | "collision"
    | "unknown";
  message: string;
  /** For `broker` the kind of the AI's failure; for `unknown` what the disk or the save said. */
  detail?: string;
  /** For `collision`: the word that is there. */
  existing?: { id: string; headword: string; meaning: string | null };
}

export interface TranslatorFailure {
  ok: false;
  error: TranslatorError;
}

export type TranslatorOutcome<Success> = ({ ok: true } & Success) | TranslatorFailure;

/** What steers every request that writes in a language. */
export interface Steering {
  /** Ids of one of the language's registers and modes. */
  register?: string | null | undefined;
  mode?: string | null | undefined;
  pinnedWords?: readonly PinnedWord[] | undefined;
}

export interface CallFacts {
  vocabulary_used: VocabularyUsage;
  model_used: string;
  token_usage: TranslatorTokenUsage;
}

export interface TranslateRequest extends Steering {
  sourceLanguage: string;
  targetLanguage: string;
  /** Anything but a `VocabularyDepth` means `standard`. */
  depth?: string | undefined;
  input: string;
}

export type TranslationResult = TranslatorOutcome<
  CallFacts & {
    translation: string;
    literal_gloss: string | null;
    register_used: string | null;
    mode_used: string | null;
    notes: string | null;
    proposed_words: ProposedWord[];
  }
>;

export interface RegenerateWordRequest extends Steering {
  languageId: string;
  english: string;
  /** The forms that were tried for this meaning. */
  rejectionList: readonly string[];
  translationContext?: string | undefined;
  sourceInput?: string | undefined;
}

export type WordRegenerationResult = TranslatorOutcome<CallFacts & { word: ProposedWord }>;

export interface RegeneratePhraseRequest extends Steering {
  languageId: string;
  sourceInput: string;
  fullTranslation: string;
  selectedText: string;
  direction: TranslationDirection;
  instruction?: string | undefined;
}

export type PhraseRegenerationResult = TranslatorOutcome<
  CallFacts & { replacement: string; notes: string | null; proposed_words: ProposedWord[] }
>;

export interface AcceptWordRequest {
  languageId: string;
  word: WordProposal & { pronunciation?: string | undefined; notes?: string | undefined };
  sourceInput?: string | undefined;
  /** The writer changed the proposal before accepting it. */
  edited?: boolean | undefined;
}

export type AcceptWordResult = TranslatorOutcome<{ word: ProposedWord; relativePath: string }>;

export interface PronunciationRequest {
  languageId: string;
  wordId: string;
  /** Asks for a new one although the word's file holds one. */
  force?: boolean | undefined;
}

export type PronunciationResult = TranslatorOutcome<{
  pronunciation: string;
  /** It came from the word's file, and no model was asked. */
  cached: boolean;
  model_used: string | null;
}>;

export interface AdHocPronunciationRequest {
  languageId: string;
  word: string;
}

export type AdHocPronunciationResult = TranslatorOutcome<{
  pronunciation: string;
  model_used: string;
  persisted: false;
}>;

export interface PronunciationBatchRequest {
  languageId: string;
  slugs: readonly string[];
}

export interface StoredPronunciation {
  inVocabulary: boolean;
  pronunciation: string | null;
}

/** Only the six texts are vouched for in a record that was read from the file. */
export interface TranslatorHistoryEntry {
  id: string;
  timestamp: string;
  source_language: string;
  target_language: string;
  register?: unknown;
  mode?: unknown;
  input: string;
  /** As it was first answered. */
  translation: string;
  literal_gloss?: unknown;
  /** The ids of the words that were accepted from it. */
  new_words_added?: unknown;
  model_used?: unknown;
  token_usage?: unknown;
  /** The level of the spoiler filter under which it was made. */
  spoiler_threshold?: unknown;
}
