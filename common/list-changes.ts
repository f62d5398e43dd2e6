/** What has changed between two lists of lines, paragraphs or words, by Myers' greedy search. */

/** One stretch of the first list, and what stands in its place in the second. */
export interface ListChange {
  start: number;
  end: number;
  items: string[];
  /** Where the items begin in the second list. */
  place: number;
}

/** How many items two lists share at their start, and at their end. */
export function commonEnds(from: readonly string[], to: readonly string[]): { start: number; tail: number } {
  const shorter = Math.min(from.length, to.length);
  let start = 0;
  while (start < shorter && from[start] === to[start]) start += 1;
  let tail = 0;
  while (tail < shorter - start && from.at(-1 - tail) === to.at(-1 - tail)) tail += 1;
  return { start, tail };
}

/** The shortest way from one list to the other, as changes of the first. Null when it takes more than `most` steps. */
export function changesBetween(
  from: readonly string[],
  to: readonly string[],
  most: number,
): ListChange[] | null {
  const { start, tail } = commonEnds(from, to);
  const a = from.slice(start, from.length - tail);
  const b = to.slice(start, to.length - tail);
  if (a.length === 0 && b.length === 0) return [];
  if (a.length === 0 || b.length === 0) return [{ start, end: start + a.length, items: b, place: start }];

  const rounds = searchRounds(a, b, most);
  return rounds && changesFrom(rounds, a, b, start);
}

/** For each number of differences, how far along `a` every diagonal comes. */
function searchRounds(
  a: readonly string[],
  b: readonly string[],
  most: number,
): Map<number, number>[] | null {
  const rounds: Map<number, number>[] = [];
  let reached = new Map([[1, 0]]);
  for (let differences = 0; differences <= most; differences += 1) {
    rounds.push(reached);
    const next = new Map(reached);
    for (let diagonal = -differences; diagonal <= differences; diagonal += 2) {
      let x = stepInto(reached, diagonal, differences);
      while (x < a.length && x - diagonal < b.length && a[x] === b[x - diagonal]) x += 1;
      next.set(diagonal, x);
      if (x >= a.length && x - diagonal >= b.length) return rounds;
    }
    reached = next;
  }
  return null;
}

function comesFromAbove(
  reached: ReadonlyMap<number, number>,
  diagonal: number,
  differences: number,
): boolean {
  if (diagonal === -differences) return true;
  if (diagonal === differences) return false;
  return (reached.get(diagonal - 1) ?? -1) < (reached.get(diagonal + 1) ?? -1);
}

function stepInto(reached: ReadonlyMap<number, number>, diagonal: number, differences: number): number {
  return comesFromAbove(reached, diagonal, differences)
    ? (reached.get(diagonal + 1) ?? 0)
    : (reached.get(diagonal - 1) ?? 0) + 1;
}

function changesFrom(
  rounds: readonly ReadonlyMap<number, number>[],
  a: readonly string[],
  b: readonly string[],
  offset: number,
): ListChange[] {
  const changes: ListChange[] = [];
  let x = a.length;
  let y = b.length;
  for (let differences = rounds.length - 1; differences > 0; differences -= 1) {
    const reached = rounds[differences]!;
    const diagonal = x - y;
    const above = comesFromAbove(reached, diagonal, differences);
    const fromDiagonal = above ? diagonal + 1 : diagonal - 1;
    const fromX = reached.get(fromDiagonal) ?? 0;
    const fromY = fromX - fromDiagonal;
    const start = fromX + offset;
    const end = above ? start : start + 1;
    const items = above ? b.slice(fromY, fromY + 1) : [];
    const next = changes.at(-1);
    // Neighbouring steps are one change.
    if (next?.start === end) {
      next.start = start;
      next.place = fromY + offset;
      next.items.unshift(...items);
    } else {
      changes.push({ start, end, items, place: fromY + offset });
    }
    x = fromX;
    y = fromY;
  }
  return changes.toReversed();
}

/** A paragraph counts as rewritten, not replaced, when this share of its words stayed. */
const ALIKE = 0.4;
/** A link between entries is one word: half a link says nothing. */
export const WORDS = /\[\[[^[\]]*\]\]|[\p{L}\p{N}]+(?:['’]\p{L}+)*|\s+|[^]/gu;

/** Whether one reads as a new version of the other. */
export function areAlike(one: string, other: string): boolean {
  // However much was written after it, a beginning that stands is still there.
  if (one !== "" && other !== "" && (one.startsWith(other) || other.startsWith(one))) return true;
  const [words, others] = [wordsIn(one), wordsIn(other)];
  const shared = [...words].filter((word) => others.has(word)).length;
  return shared >= ALIKE * Math.max(words.size, others.size, 1);
}

const wordsIn = (text: string): Set<string> =>
  new Set(text.match(WORDS)?.filter((word) => /[\p{L}\p{N}]/u.test(word)));
