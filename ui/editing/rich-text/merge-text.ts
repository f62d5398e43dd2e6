/** Joins two changes of one text, word by word. */

import { changesBetween, commonEnds, type ListChange } from "../../../common/list-changes.ts";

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
  const own = changesBetween(tokens, tokensOf(mine), MOST_DIFFERENCES);
  const others = changesBetween(tokens, tokensOf(theirs), MOST_DIFFERENCES);
  if (!own || !others) return null;
  const kept = own.filter((change) => !others.some((other) => overlap(change, other)));
  // An insertion comes before a change that starts at the same place.
  const changes = [...kept, ...others].toSorted((a, b) => a.start - b.start || a.end - b.end);
  let merged = "";
  let at = 0;
  for (const change of changes) {
    merged += tokens.slice(at, change.start).join("") + change.items.join("");
    at = change.end;
  }
  return merged + tokens.slice(at).join("");
}

function overlap(one: ListChange, other: ListChange): boolean {
  return one.start < other.end && other.start < one.end;
}

function tokensOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+|\r\n|[^]/gu) ?? [];
}
