/** Which entries are offered for a link that is being typed. */
import { cutToFileName, slugify } from "../../../common/new-ids.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { fuzzyPattern, lettersOf, wrongShare, type FuzzyPattern } from "./fuzzy-match.ts";
import type { WikiLinkAttributes } from "./wiki-link-node.ts";

/** What an entry is found by, and how much a match there counts. */
const WEIGHTS = { name: 0.55, id: 0.25, aliases: 0.12, tags: 0.08 } as const;
type SearchKey = keyof typeof WEIGHTS;
const KEYS = Object.keys(WEIGHTS) as SearchKey[];

const TOLERANCE = 0.4;
/** A match without a wrong letter, inside a longer text. */
const FOUND_WHOLE = 0.001;
/** Pictures come after entries that match as well. */
const ASSET_PENALTY = 0.15;

interface IndexedText {
  text: string;
  letters: number;
  /** A match says less in a text of many words. */
  weight: number;
}

export interface IndexedEntry {
  row: AnyEntry;
  texts: readonly IndexedText[];
}

/** Rows never change, so each is folded once in its life and not at every key press. */
const indexed = new WeakMap<AnyEntry, IndexedEntry>();

function indexedEntry(row: AnyEntry): IndexedEntry {
  const known = indexed.get(row);
  if (known) return known;
  const words: Record<SearchKey, string> = {
    name: row.entry.name,
    id: row.entry.id,
    aliases: wordsIn(row.entry["aliases"]).join(" "),
    tags: wordsIn(row.entry["tags"]).join(" "),
  };
  const texts = KEYS.map((key) => {
    const text = foldForSearch(String(words[key] ?? ""));
    return { text, letters: lettersOf(text), weight: WEIGHTS[key] / Math.sqrt(text.split(/ +/).length) };
  });
  const entry = { row, texts: texts.filter(({ text }) => text !== "") };
  indexed.set(row, entry);
  return entry;
}

/** The best matches first. Nothing typed yet answers the first rows as they come. */
export function rankLinkSuggestions(
  rows: readonly AnyEntry[],
  query: string,
  types: ReadonlySet<string>,
  limit: number,
): AnyEntry[] {
  const wanted = foldForSearch(query.trim());
  const isCandidate = (row: AnyEntry) => types.size === 0 || types.has(row.type);
  if (wanted === "") return firstOf(rows, isCandidate, limit);

  const pattern = fuzzyPattern(wanted, TOLERANCE);
  const ranked: { row: AnyEntry; rank: number }[] = [];
  /** Where the last entry stands that is called so, for a name means the person and not their picture. */
  let lastNamesake = 0;
  for (const row of rows) {
    if (!isCandidate(row)) continue;
    const entry = indexedEntry(row);
    const rank = rankOf(entry, pattern, wanted);
    if (rank === null) continue;
    ranked.push({ row, rank });
    if (row.type !== "asset" && entry.texts[0]?.text.startsWith(wanted))
      lastNamesake = Math.max(lastNamesake, rank);
  }
  const placeOf = ({ row, rank }: (typeof ranked)[number]) =>
    row.type === "asset" ? Math.max(rank + ASSET_PENALTY, lastNamesake) : rank;
  return ranked
    .toSorted((one, other) => placeOf(one) - placeOf(other) || one.rank - other.rank)
    .slice(0, limit)
    .map(({ row }) => row);
}

/**
 * The link that is meant by a name between brackets. A name without an entry links to the file name that an entry of
 * this name will get.
 */
export function linkByName(rows: readonly AnyEntry[], typed: string): WikiLinkAttributes {
  if (findEntryById(rows, typed)) return { slug: typed, display: null };
  const wanted = foldForSearch(typed);
  const named = rows.filter(({ entry }) =>
    [entry.name, ...wordsIn(entry["aliases"])].some((name) => foldForSearch(String(name)) === wanted),
  );
  const row = named.find(({ type }) => type !== "asset") ?? named[0];
  const slug = row?.entry.id ?? (slugify(typed) || cutToFileName(typed));
  return { slug, display: typed === (row?.entry.name ?? slug) ? null : typed };
}

function firstOf(rows: readonly AnyEntry[], test: (row: AnyEntry) => boolean, limit: number): AnyEntry[] {
  const first: AnyEntry[] = [];
  for (const row of rows) {
    if (first.length === limit) break;
    if (test(row)) first.push(row);
  }
  return first;
}

/** From 0, the best, to 1. Each text that matches makes the rank better, by its weight. */
function rankOf({ texts }: IndexedEntry, pattern: FuzzyPattern, wanted: string): number | null {
  let rank: number | null = null;
  for (const { text, letters, weight } of texts) {
    const share = text === wanted ? Number.EPSILON : wrongShare(pattern, text, letters);
    if (share !== null) rank = (rank ?? 1) * (share || FOUND_WHOLE) ** weight;
  }
  return rank;
}

/** Folds the names before the first letter is typed, a few at a time. Answers how to stop. */
export function indexInIdleTime(rows: readonly AnyEntry[]): () => void {
  let at = 0;
  let timer = setTimeout(function some() {
    const end = Math.min(rows.length, at + 500);
    while (at < end) indexedEntry(rows[at++]!);
    if (at < rows.length) timer = setTimeout(some);
  });
  return () => clearTimeout(timer);
}
