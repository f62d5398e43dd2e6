/** Finds the entries that a discovered entity may be. */
import { nameKey, nameKeysOf } from "../extraction/name-keys.ts";

export interface NamedThing {
  type: string;
  name: string;
  aliases: readonly string[];
}

export interface Matchable extends NamedThing {
  id: string;
}

export interface CandidateMatch {
  entryId: string;
  /** They share a whole name or alias, and not only a word of one. */
  isExact: boolean;
}

export interface EntityMatcher {
  /** Entries of the entity's type, the best first. */
  matchesFor(entity: NamedThing): CandidateMatch[];
  isConfidentMatch(matches: readonly CandidateMatch[]): boolean;
  /** Entries of any type that have this name or alias. */
  named(name: string): readonly Matchable[];
}

const MOST_LOOSE_MATCHES = 8;
const SMALL_WORDS = new Set(["the", "and", "von", "van"]);

/**
 * Two-letter words and the small ones are left out, as they would tie unrelated names together:
 * the key "the house of vane" gives "house" and "vane". A set, so that an entry is filed once
 * under a word that several of its names share.
 */
const wordsOf = (keys: readonly string[]): Set<string> =>
  new Set(keys.flatMap((key) => key.split(" ")).filter((word) => word.length > 2 && !SMALL_WORDS.has(word)));

export function createEntityMatcher(entries: readonly Matchable[]): EntityMatcher {
  const byKey = new Map<string, Matchable[]>();
  const byWord = new Map<string, Matchable[]>();
  // `push` returns the new length, which is never nullish, so `set` runs only for a key that has
  // no list yet.
  const file = (index: typeof byKey, key: string, entry: Matchable) =>
    index.get(key)?.push(entry) ?? index.set(key, [entry]);
  for (const entry of entries) {
    const keys = nameKeysOf(entry);
    for (const key of keys) file(byKey, key, entry);
    for (const word of wordsOf(keys)) file(byWord, word, entry);
  }
  return {
    matchesFor(entity) {
      const idsIn = (found: readonly Matchable[] = []) =>
        found.filter(({ type }) => type === entity.type).map(({ id }) => id);
      const keys = nameKeysOf(entity);
      const exact = new Set(keys.flatMap((key) => idsIn(byKey.get(key))));
      // Counts, for each entry, the words it shares with the entity. Exact matches are passed
      // over, so no id is answered twice.
      const sharedWords = new Map<string, number>();
      for (const id of [...wordsOf(keys)].flatMap((word) => idsIn(byWord.get(word))))
        if (!exact.has(id)) sharedWords.set(id, (sharedWords.get(id) ?? 0) + 1);
      // An entry that shares two words comes before one that shares one. The sort is stable, so
      // ties stay in the order they were found.
      const loose = [...sharedWords].sort(([, one], [, other]) => other - one).slice(0, MOST_LOOSE_MATCHES);
      return [
        ...[...exact].map((entryId) => ({ entryId, isExact: true })),
        ...loose.map(([entryId]) => ({ entryId, isExact: false })),
      ];
    },
    // Two exact matches leave open which entry is meant, so they are no more confident than none.
    // Loose ones do not count.
    isConfidentMatch: (matches) => matches.filter(({ isExact }) => isExact).length === 1,
    named: (name) => byKey.get(nameKey(name)) ?? [],
  };
}
