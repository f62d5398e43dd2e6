/** Finds entries by a name that may be misspelt, and tells when a name fits several exactly. */
import { addTo } from "../../../common/groups.ts";
import { asciiFold } from "../lore/name-folding.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";
import { nearMatcher } from "./near-match.ts";

export interface AmbiguityMatch {
  query: string;
  candidates: RetrievalEntry[];
}

interface NameSearchOptions {
  /** The entry types to look among; all of them when there are none. */
  typeFilter?: readonly string[];
  limit?: number;
}

interface NameIndex {
  searchByName(query: string, options?: NameSearchOptions): RetrievalEntry[];
  detectAmbiguity(query: string): AmbiguityMatch | null;
}

/** Of the name, the id, the aliases and the tags. */
const FIELD_WEIGHTS = [0.55, 0.25, 0.12, 0.08];

const indexes = new WeakMap<readonly RetrievalEntry[], NameIndex>();

/** Best first. */
export const searchByName = (
  entries: readonly RetrievalEntry[],
  query: string,
  options?: NameSearchOptions,
): RetrievalEntry[] => nameIndexOf(entries).searchByName(query, options);

export const detectAmbiguity = (entries: readonly RetrievalEntry[], query: string): AmbiguityMatch | null =>
  nameIndexOf(entries).detectAmbiguity(query);

/** Serves every question about the same list. */
function nameIndexOf(entries: readonly RetrievalEntry[]): NameIndex {
  const index = indexes.get(entries) ?? buildNameIndex(entries);
  indexes.set(entries, index);
  return index;
}

function buildNameIndex(entries: readonly RetrievalEntry[]): NameIndex {
  const rows = entries.map((entry) => {
    const { name, id, aliases = [], tags = [] } = entry;
    return { entry, fields: [name, id, aliases.join(" "), tags.join(" ")].map((text) => text.toLowerCase()) };
  });
  const byName = entriesByName(entries);
  return {
    searchByName(query, { typeFilter = [], limit = 25 } = {}) {
      const wanted = query.trim().toLowerCase();
      if (wanted === "") return [];
      const match = nearMatcher(wanted);
      const hits: { entry: RetrievalEntry; score: number }[] = [];
      for (const { entry, fields } of rows) {
        if (typeFilter.length > 0 && !typeFilter.includes(entry.type)) continue;
        const score = weightedScore(fields, match);
        if (score < 1) hits.push({ entry, score });
      }
      return hits
        .sort((one, other) => one.score - other.score)
        .slice(0, limit)
        .map(({ entry }) => entry);
    },
    detectAmbiguity(query) {
      const candidates = byName.get(plainName(query)) ?? [];
      return candidates.length > 1 ? { query, candidates } : null;
    },
  };
}

/** 1 when no field matches. Each that does lowers it: the more for its weight, the less for its number of words. */
function weightedScore(fields: readonly string[], match: (text: string) => number | null): number {
  let total = 1;
  for (const [place, text] of fields.entries()) {
    const score = match(text);
    if (score !== null)
      total *= (score || Number.EPSILON) ** (FIELD_WEIGHTS[place]! / Math.sqrt(text.split(" ").length));
  }
  return total;
}

function entriesByName(entries: readonly RetrievalEntry[]): Map<string, RetrievalEntry[]> {
  const byName = new Map<string, RetrievalEntry[]>();
  for (const entry of entries) {
    for (const name of new Set([entry.name, ...(entry.aliases ?? [])].map(plainName))) {
      addTo(byName, name, entry);
    }
  }
  byName.delete("");
  return byName;
}

/** Equal for "Red Hall" and "red-hall", in every script. */
const plainName = (name: string): string =>
  asciiFold(name)
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim();
