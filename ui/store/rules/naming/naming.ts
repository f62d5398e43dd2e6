/** How alike two names are. */
import { stripDiacritics } from "../folded-text.ts";

export type NameLikeness = "identical" | "diacritic-stripped" | "edit-distance" | "substring";

export interface NameComparison {
  similar: boolean;
  /** What makes the names similar; null when nothing does. */
  via: NameLikeness | null;
  levenshtein: { distance: number; similarity: number };
  diacriticEquivalent: boolean;
  /** Whether one name contains the other, whatever makes them similar. */
  substring: boolean;
}

export interface NameComparisonSettings {
  editDistanceThreshold?: number;
  /** In characters. */
  substringMinLength?: number;
}

export function compareNames(
  first: string,
  second: string,
  { editDistanceThreshold = 0.7, substringMinLength = 3 }: NameComparisonSettings = {},
): NameComparison {
  const a = Array.from(first);
  const b = Array.from(second);
  const distance = editDistance(a, b);
  const similarity = similarityOf(distance, a, b);
  const diacriticEquivalent = first !== second && plainName(first) === plainName(second);
  const lower = [first.toLowerCase(), second.toLowerCase()] as const;
  const substring =
    Math.min(a.length, b.length) >= substringMinLength &&
    (lower[0].includes(lower[1]) || lower[1].includes(lower[0]));

  let via: NameLikeness | null = null;
  if (first === second) via = "identical";
  else if (diacriticEquivalent) via = "diacritic-stripped";
  else if (similarity >= editDistanceThreshold) via = "edit-distance";
  else if (substring) via = "substring";
  return {
    similar: via !== null,
    via,
    levenshtein: { distance, similarity },
    diacriticEquivalent,
    substring,
  };
}

export function levenshteinSimilarity(first: string, second: string): number {
  const a = Array.from(first);
  const b = Array.from(second);
  return similarityOf(editDistance(a, b), a, b);
}

/** The name without accents and capitals. */
export function plainName(name: string): string {
  return stripDiacritics(name).toLowerCase();
}

export function similarityOf(distance: number, a: readonly string[], b: readonly string[]): number {
  const longest = Math.max(a.length, b.length);
  return longest === 0 ? 1 : 1 - distance / longest;
}

/** The row of distances that is being worked on; a new one for each of a million pairs would cost more than the rest. */
let distances = new Uint32Array(64);

/**
 * How many characters have to be added, removed or replaced to make one text the other. A distance above `limit` is
 * answered as infinite, and sooner.
 */
export function editDistance(a: readonly string[], b: readonly string[], limit = Infinity): number {
  if (Math.abs(a.length - b.length) > limit) return Infinity;
  if (distances.length <= b.length) distances = new Uint32Array(2 * b.length);
  // Row by row through the table of distances between the beginnings of the two texts, each written over the last.
  const row = distances;
  for (let j = 0; j <= b.length; j += 1) row[j] = j;
  for (let i = 1; i <= a.length; i += 1) {
    // Cells further than the limit from the diagonal hold more than the limit, so they are not worked out.
    const from = Math.max(1, i - limit);
    const to = Math.min(b.length, i + limit);
    let diagonal = row[from - 1]!;
    let left = from === 1 ? i : a.length + b.length;
    row[from - 1] = left;
    let least = left;
    for (let j = from; j <= to; j += 1) {
      const above = row[j]!;
      const replaced = a[i - 1] === b[j - 1] ? diagonal : diagonal + 1;
      left = Math.min(replaced, above + 1, left + 1);
      row[j] = left;
      diagonal = above;
      if (left < least) least = left;
    }
    if (least > limit) return Infinity;
  }
  const distance = row[b.length]!;
  return distance > limit ? Infinity : distance;
}
