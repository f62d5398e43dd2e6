/** The words of a constructed language, as both sides see them. */
import type { FrontMatter } from "../entries.ts";
import type { ByteToken } from "../persistence.ts";

/** What a language's id and a word's id may be: each names a folder or a file. */
export const VOCABULARY_ID_RE = /^[a-z0-9][a-z0-9-]*$/;

export const vocabularyFolder = (languageId: string): string => `languages/${languageId}/vocabulary`;

export const wordPath = (languageId: string, wordId: string): string =>
  `${vocabularyFolder(languageId)}/${wordId}.md`;

/** Who invented a word, which need not be who let it into the language. */
export const WORD_AUTHORS = ["user", "ai-generated"] as const;
export type WordAuthor = (typeof WORD_AUTHORS)[number];

export const PARTS_OF_SPEECH = [
  "noun",
  "verb",
  "adjective",
  "adverb",
  "pronoun",
  "conjunction",
  "preposition",
  "compound",
  "proper-noun",
  "other",
] as const;

export interface WordMeaning {
  english: string;
  context?: string;
  /** The id of one of the language's registers. */
  register?: string;
  notes?: string;
}

/** A row of a listing. It is for showing and choosing; no save may be built on it. */
export interface VocabularyIndexEntry {
  /** From the file's name, whatever the file says. */
  id: string;
  languageId: string;
  headword: string;
  primaryMeaning: string | null;
  primaryRegister: string | null;
  partOfSpeech: string | null;
  addedBy: WordAuthor | null;
  relativePath: string;
  meanings?: WordMeaning[];
  /** The ids of the words that this one is built from. */
  compoundsOf?: string[];
}

/** One word, whole. */
export interface VocabularyEntry {
  id: string;
  languageId: string;
  relativePath: string;
  frontmatter: FrontMatter;
  body: string;
  /** When there is one, the front matter is only the id and the body is the file's whole text. */
  parseErrors: string[];
  token: ByteToken;
}

export interface SavedWord {
  relativePath: string;
  id: string;
}

export type WordSaveAnswer = ({ ok: true } & SavedWord) | { ok: false; error: string };
