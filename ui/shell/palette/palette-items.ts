import Fuse, { type IFuseOptions } from "fuse.js";

import { searchEntries } from "../../store/entry-search.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import type { IconName } from "../../widgets/icon.tsx";

export type PaletteItem = PaletteEntry | PaletteAction;

export interface PaletteEntry {
  kind: "entry";
  id: string;
  name: string;
  type: string;
}

export interface PaletteAction {
  kind: "action";
  icon: IconName;
  label: string;
  /** Keys that do the same. */
  meta?: string | undefined;
  group: "Actions" | "Navigate";
  /** What people look for there, or what other programs call it. */
  alsoCalled?: readonly string[] | undefined;
  /** Takes up whatever was typed, so it is offered for every text, after all that fits. */
  always?: true;
  run: () => void;
}

export interface PaletteHit {
  item: PaletteItem;
  /** Lower means a better match. */
  score: number;
}

/** Also their order when two fit equally well. */
const GROUPS = ["Entries", "Actions", "Navigate"] as const;

export interface PaletteGroup {
  name: (typeof GROUPS)[number];
  items: readonly PaletteItem[];
}

const MOST_ENTRIES = 8;
/** Scores that differ by less are the same number, computed in another order. */
const SAME_SCORE = 1e-9;
const options = {
  includeScore: true,
  threshold: 0.35,
  ignoreLocation: true,
  ignoreDiacritics: true,
} as const;

/** What fits the text, the best group first. Nothing for an empty text. In steps, for a world has many names. */
export function* groupPaletteHits(
  entries: readonly AnyEntry[],
  actions: readonly PaletteAction[],
  query: string,
): Generator<void, PaletteGroup[]> {
  const entryHits = yield* searchNames(entries, query);
  const named = actions.filter(({ always }) => !always);
  const takers = actions.filter(({ always }) => always).map((item): PaletteHit => ({ item, score: 1 }));
  const actionHits = [...searchActions(named, query), ...takers];
  const groups = [
    { name: "Entries", hits: entryHits },
    { name: "Actions", hits: actionHits.filter(({ item }) => isIn(item, "Actions")) },
    { name: "Navigate", hits: actionHits.filter(({ item }) => isIn(item, "Navigate")) },
  ] as const;
  return groups
    .filter(({ hits }) => hits.length > 0)
    .toSorted((one, other) => {
      const difference = bestScore(one.hits) - bestScore(other.hits);
      return Math.abs(difference) <= SAME_SCORE ? 0 : difference;
    })
    .map(({ name, hits }) => ({ name, items: hits.map(({ item }) => item) }));
}

/** Behind a label that is the very word, and before one that has it among others. */
const OTHER_NAME_SCORE = 0.002;
/** Before all that only resembles what was typed. */
const OTHER_WORD_SCORE = 0.05;

function searchActions(actions: readonly PaletteAction[], query: string): PaletteHit[] {
  const scores = new Map(
    hitsOf(actions, query, { ...options, keys: ["label"] }).map(({ item, score }) => [item, score]),
  );
  const wanted = query.trim().toLowerCase();
  for (const action of actions) {
    const words = action.alsoCalled?.map((word) => word.toLowerCase()) ?? [];
    if (wanted.length < 3 || !words.some((word) => word.startsWith(wanted))) continue;
    const score = words.includes(wanted) ? OTHER_NAME_SCORE : OTHER_WORD_SCORE;
    scores.set(action, Math.min(scores.get(action) ?? 1, score));
  }
  return [...scores]
    .map(([item, score]) => ({ item, score }))
    .toSorted((one, other) => one.score - other.score);
}

const isIn = (item: PaletteItem, group: PaletteAction["group"]): boolean =>
  item.kind === "action" && item.group === group;
const bestScore = (hits: readonly PaletteHit[]): number => hits[0]?.score ?? 1;

export const paletteEntryOf = ({ type, entry }: AnyEntry): PaletteEntry => ({
  kind: "entry",
  id: entry.id,
  name: entry.name,
  type,
});

function hitsOf<Item extends PaletteItem>(
  items: readonly Item[],
  query: string,
  how: IFuseOptions<Item>,
): PaletteHit[] {
  return new Fuse(items, how).search(query).map(({ item, score = 1 }) => ({ item, score }));
}

const isPicture = ({ item }: PaletteHit): boolean => item.kind === "entry" && item.type === "asset";

const NAMES_AT_ONCE = 2000;

/**
 * The fuzzy search takes too long to go through a large world at every key press. So it only puts in order what holds
 * the text as it was typed, and looks through all names when nothing does.
 */
function* searchNames(entries: readonly AnyEntry[], query: string): Generator<void, PaletteHit[]> {
  if (query.trim() === "") return [];
  const holding: AnyEntry[] = [];
  for (let start = 0; start < entries.length; start += NAMES_AT_ONCE) {
    holding.push(...searchEntries(entries.slice(start, start + NAMES_AT_ONCE), query));
    yield;
  }
  // Once more, for those of all whose own name begins with it come first.
  const exact = searchEntries(holding, query).slice(0, 200);
  if (exact.length === 0) return yield* searchAlike(entries, query);
  const candidates = exact.map(paletteEntryOf);
  const hits = hitsOf(candidates, query, { ...options, keys: ["name"] });
  // An entry may hold the text in another name of its own only.
  const found = new Set(hits.map(({ item }) => item));
  const byOtherNames = candidates.filter((item) => !found.has(item));
  // A name means the person, and not the picture that was called after them.
  hits.sort((one, other) => Number(isPicture(one)) - Number(isPicture(other)));
  return [...hits, ...byOtherNames.map((item) => ({ item, score: 0.5 }))].slice(0, MOST_ENTRIES);
}

function* searchAlike(entries: readonly AnyEntry[], query: string): Generator<void, PaletteHit[]> {
  const wanted = lettersOf(query);
  const mostWrong = query.length > LONGEST_WHOLE ? Infinity : options.threshold * query.length;
  let best: PaletteHit[] = [];
  for (let start = 0; start < entries.length; start += NAMES_AT_ONCE) {
    const some = entries
      .slice(start, start + NAMES_AT_ONCE)
      .filter((row) => countLetters(wanted & ~lettersOfName(row)) <= mostWrong)
      .map(paletteEntryOf);
    best = [...best, ...hitsOf(some, query, { ...options, keys: ["name"] })]
      .toSorted((one, other) => one.score - other.score)
      .slice(0, MOST_ENTRIES);
    yield;
  }
  return best;
}

/** The fuzzy search takes a longer text apart. */
const LONGEST_WHOLE = 32;

/** Which letters a text has, a bit for each. A name that lacks too many of those wanted need not be compared. */
function lettersOf(text: string): number {
  let letters = 0;
  for (const letter of foldForSearch(text)) letters |= 1 << (letter.charCodeAt(0) & 31);
  return letters;
}

const nameLetters = new WeakMap<AnyEntry, number>();

function lettersOfName(row: AnyEntry): number {
  let letters = nameLetters.get(row);
  if (letters === undefined) nameLetters.set(row, (letters = lettersOf(row.entry.name)));
  return letters;
}

function countLetters(letters: number): number {
  let count = 0;
  for (let left = letters; left !== 0; left &= left - 1) count += 1;
  return count;
}
