/** Joins two changes of one text, word by word. */

/** One stretch of the base text, by tokens, and what it became. */
interface Change {
  start: number;
  end: number;
  text: string;
}

/** More differences than this are a different text, and would take too long to find. */
const MOST_DIFFERENCES = 600;

/**
 * The base with both changes in it; where they meet, `theirs` holds. Null when the texts are too different to tell what
 * changed.
 */
export function mergeText(base: string, mine: string, theirs: string): string | null {
  const [baseLines, myLines, theirLines] = [base, mine, theirs].map((text) => text.split("\n")) as [
    string[],
    string[],
    string[],
  ];
  if (baseLines.length !== myLines.length) return mergeWords(base, mine, theirs);
  // Line stands for line, so only those that they changed need a closer look: a list can have thousands.
  const { start, tail } = commonEnds(baseLines, theirLines);
  const changed = (lines: readonly string[]) => lines.slice(start, lines.length - tail).join("\n");
  const merged = mergeWords(changed(baseLines), changed(myLines), changed(theirLines));
  if (merged === null) return null;
  const between = theirLines.length > start + tail ? [merged] : [];
  return [...myLines.slice(0, start), ...between, ...myLines.slice(myLines.length - tail)].join("\n");
}

function mergeWords(base: string, mine: string, theirs: string): string | null {
  const tokens = tokensOf(base);
  const own = changesOf(tokens, tokensOf(mine));
  const others = changesOf(tokens, tokensOf(theirs));
  if (!own || !others) return null;
  const kept = own.filter((change) => !others.some((other) => overlap(change, other)));
  // An insertion comes before a change that starts at the same place.
  const changes = [...kept, ...others].toSorted((a, b) => a.start - b.start || a.end - b.end);
  let merged = "";
  let at = 0;
  for (const change of changes) {
    merged += tokens.slice(at, change.start).join("") + change.text;
    at = change.end;
  }
  return merged + tokens.slice(at).join("");
}

function overlap(one: Change, other: Change): boolean {
  return one.start < other.end && other.start < one.end;
}

function tokensOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+|\r\n|[^]/gu) ?? [];
}

/** How many tokens two lists share at their start, and at their end. */
function commonEnds(from: readonly string[], to: readonly string[]): { start: number; tail: number } {
  const shorter = Math.min(from.length, to.length);
  let start = 0;
  while (start < shorter && from[start] === to[start]) start += 1;
  let tail = 0;
  while (tail < shorter - start && from.at(-1 - tail) === to.at(-1 - tail)) tail += 1;
  return { start, tail };
}

/** The shortest way from one list to the other (Myers' greedy search), as changes of the first. */
function changesOf(from: readonly string[], to: readonly string[]): Change[] | null {
  const { start, tail } = commonEnds(from, to);
  const a = from.slice(start, from.length - tail);
  const b = to.slice(start, to.length - tail);
  if (a.length === 0 && b.length === 0) return [];
  if (a.length === 0 || b.length === 0) return [{ start, end: start + a.length, text: b.join("") }];

  const rounds = searchRounds(a, b);
  return rounds && changesFrom(rounds, a, b, start);
}

/** For each number of differences, how far along `a` every diagonal comes. */
function searchRounds(a: readonly string[], b: readonly string[]): Map<number, number>[] | null {
  const rounds: Map<number, number>[] = [];
  let reached = new Map([[1, 0]]);
  for (let differences = 0; differences <= MOST_DIFFERENCES; differences += 1) {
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
): Change[] {
  const changes: Change[] = [];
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
    const text = above ? (b[fromY] ?? "") : "";
    const next = changes.at(-1);
    // Neighbouring steps are one change.
    if (next?.start === end) {
      next.start = start;
      next.text = text + next.text;
    } else {
      changes.push({ start, end, text });
    }
    x = fromX;
    y = fromY;
  }
  return changes.toReversed();
}
