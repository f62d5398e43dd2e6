/** Joins two changes of one text. */

import { changesBetween, commonEnds, type ListChange } from "../../../common/list-changes.ts";

/** More differences than this are a different text, and would take too long to find. */
const MOST_DIFFERENCES = 600;

/**
 * The base with both changes in it; where they meet, `theirs` holds. Null when the texts are too different to tell what
 * changed.
 */
export function mergeText(base: string, mine: string, theirs: string): string | null {
  // A rewritten page has too many other words, but not many other lines.
  return merge(base, mine, theirs, wordsOf) ?? merge(base, mine, theirs, linesOf);
}

function merge(
  base: string,
  mine: string,
  theirs: string,
  partsOf: (text: string) => readonly string[],
): string | null {
  const parts = partsOf(base);
  const own = changesBetween(parts, partsOf(mine), MOST_DIFFERENCES);
  const others = changesBetween(parts, partsOf(theirs), MOST_DIFFERENCES);
  if (!own || !others) return null;
  const kept = own.filter((change) => !others.some((other) => overlap(change, other)));
  // An insertion comes before a change that starts at the same place.
  const changes = [...kept, ...others].toSorted((a, b) => a.start - b.start || a.end - b.end);
  let merged = "";
  let at = 0;
  for (const change of changes) {
    merged += parts.slice(at, change.start).join("") + change.items.join("");
    at = change.end;
  }
  return merged + parts.slice(at).join("");
}

/**
 * `source` is another spelling of `plain`, and gets the change that leads from there to `wanted`. Null as above. Only for
 * spellings: their lines stand for each other, so only those that the change touches need a closer look.
 */
export function mergeIntoSpelling(plain: string, source: string, wanted: string): string | null {
  const [plainLines, sourceLines, wantedLines] = [plain, source, wanted].map((text) => text.split("\n")) as [
    string[],
    string[],
    string[],
  ];
  if (plainLines.length !== sourceLines.length) return merge(plain, source, wanted, wordsOf);
  // A list can have thousands of lines that are all spelt in another way.
  const { start, tail } = commonEnds(plainLines, wantedLines);
  const changed = (lines: readonly string[]) => lines.slice(start, lines.length - tail).join("\n");
  const merged = merge(changed(plainLines), changed(sourceLines), changed(wantedLines), wordsOf);
  if (merged === null) return null;
  const between = wantedLines.length > start + tail ? [merged] : [];
  return [...sourceLines.slice(0, start), ...between, ...sourceLines.slice(sourceLines.length - tail)].join(
    "\n",
  );
}

function overlap(one: ListChange, other: ListChange): boolean {
  return one.start < other.end && other.start < one.end;
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+|\r\n|[^]/gu) ?? [];
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];
