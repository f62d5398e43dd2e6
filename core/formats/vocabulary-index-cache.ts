// The rows of the last listing of each language, so that the next one reads only the files that changed. It lies below
// the save engine, which tells it of every word that was saved, removed or restored: a file's stamp can survive those.

import { resolve } from "node:path";
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";

export interface CachedRow {
  modifiedMs: number;
  size: number;
  row: VocabularyIndexEntry;
}

/** By file name. */
type CachedRows = Map<string, CachedRow>;

/** Only one world's rows are kept: that of the newest listing. */
let cachedRoot: string | null = null;
const languages = new Map<string, CachedRows>();
let invalidations = 0;
const stats = { filesRead: 0, cacheHits: 0 };

export interface CachedListing {
  /** The row of a file that still has this stamp. */
  unchanged(fileName: string, modifiedMs: number, size: number): CachedRow | undefined;
  countRead(): void;
  /** Puts these rows in place of the language's, unless a word has landed since the listing began. */
  keep(rows: CachedRows): void;
}

export function beginCachedListing(root: string, languageId: string): CachedListing {
  if (cachedRoot !== resolve(root)) {
    invalidateVocabularyIndexCache();
    cachedRoot = resolve(root);
  }
  const earlier = languages.get(languageId);
  const invalidationsBefore = invalidations;
  return {
    unchanged(fileName, modifiedMs, size) {
      const cached = earlier?.get(fileName);
      if (cached?.modifiedMs !== modifiedMs || cached.size !== size) return undefined;
      stats.cacheHits++;
      return cached;
    },
    countRead() {
      stats.filesRead++;
    },
    keep(rows) {
      if (invalidations === invalidationsBefore) languages.set(languageId, rows);
    },
  };
}

/** Forgets one word, one language, or everything. */
export function invalidateVocabularyIndexCache(root?: string, languageId?: string, wordId?: string): void {
  invalidations++;
  if (root === undefined || languageId === undefined) languages.clear();
  else if (resolve(root) !== cachedRoot) return;
  else if (wordId === undefined) languages.delete(languageId);
  else languages.get(languageId)?.delete(`${wordId}.md`);
}

/** @internal How the listings were served, for tests. */
export const vocabularyIndexCacheStats = () => ({ ...stats });

/** @internal */
export function resetVocabularyIndexCacheStats(): void {
  stats.filesRead = 0;
  stats.cacheHits = 0;
}
