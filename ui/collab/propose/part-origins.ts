/** Which parts of two versions of a text are the same. */
import { changesBetween, type ListChange } from "../../../common/list-changes.ts";
import type { Part } from "./text-parts.ts";

/** More of them make it another text, and would take too long to find. */
export const MOST_DIFFERENCES = 600;
/** A corrected sentence is looked for among so many. */
const NEAR = 20;

export interface Origin<Kind extends Part = Part> {
  part: Kind;
  isMoved: boolean;
  /** Known by its place only: see `mendedWords`. */
  isGuess?: boolean;
}

/** Which part of the base each part of a version was. */
export function originsOf<Kind extends Part>(
  base: readonly Kind[],
  version: readonly Kind[],
  isSame: (before: Kind, now: Kind) => boolean = isCorrected,
): Map<Kind, Origin<Kind>> {
  const origins = new Map<Kind, Origin<Kind>>();
  const lost: Kind[] = [];
  const added: Kind[] = [];
  const [from, to] = [base, version].map((parts) => parts.map(({ text }) => text)) as [string[], string[]];
  let [at, place] = [0, 0];
  const keepUntil = (end: number) => {
    while (at < end) origins.set(version[place++]!, { part: base[at++]!, isMoved: false });
  };
  const [known, there] = [new Set(from), new Set(to)];
  const whole: ListChange = { start: 0, end: base.length, items: to, place: 0 };
  for (const { start, end, items } of changesBetween(from, to, MOST_DIFFERENCES) ?? [whole]) {
    keepUntil(start);
    const changed = version.slice(place, (place += items.length));
    for (const [index, part] of changed.entries()) {
      const corrected = base.slice(at, Math.min(end, at + NEAR)).find((one) => isSame(one, part));
      const later = changed.slice(index + 1, index + NEAR);
      const isMended = (next: Kind): boolean => {
        const words = mendedWords(next, part);
        // Each of the two may also stand elsewhere in the other text.
        if (words === Infinity || known.has(part.text) || there.has(next.text)) return false;
        return !later.some((one) => isSame(next, one) || mendedWords(next, one) < words);
      };
      const before: Kind | undefined = corrected ?? base.slice(at, Math.min(end, at + 1)).find(isMended);
      if (!before) {
        added.push(part);
        continue;
      }
      lost.push(...base.slice(at, before.place));
      origins.set(part, { part: before, isMoved: false, isGuess: !corrected });
      at = before.place + 1;
    }
    lost.push(...base.slice(at, end));
    at = end;
  }
  keepUntil(base.length);
  const gone = new Map(lost.map((part) => [part.text, part]));
  for (const part of added) {
    if (!isTelling(part)) continue;
    const moved = gone.get(part.text) ?? lost.slice(0, NEAR).find((one) => isSame(one, part));
    if (!moved || !gone.delete(moved.text)) continue;
    origins.set(part, { part: moved, isMoved: true });
  }
  return origins;
}

/** Formulaic sentences share many words, but not nearly all of them in their order. */
const CORRECTED = 0.75;

export function isCorrected(before: Part, now: Part): boolean {
  if (before.isHidden !== now.isHidden) return false;
  if (before.isHidden && sharesSentence(before, now)) return true;
  const [length, other] = [before.words.length, now.words.length];
  const least = Math.max(length, other, 1) * CORRECTED;
  if (Math.min(length, other) < least) return false;
  // Most have little in common, which is seen sooner than the way from one to the other.
  const known = new Set(before.words);
  if (now.words.filter((word) => known.has(word)).length < least) return false;
  const most = Math.min(length + other - 2 * least, MOST_DIFFERENCES);
  const changes = changesBetween(before.words, now.words, most);
  return changes !== null && changes.reduce((kept, { start, end }) => kept - (end - start), length) >= least;
}

/**
 * In a short sentence, a few other words are much of it. How many they are, where they stand together: a new name does not
 * count, and more than a few make it another one.
 */
function mendedWords(before: Part, now: Part): number {
  if (before.isHidden || now.isHidden) return before.isHidden && now.isHidden ? 0 : Infinity;
  const [was, is] = [before, now].map(({ words }) => words.map((word) => word.replace(/^\p{Lu}.*/u, "")));
  const changes = changesBetween(was!, is!, Math.abs(was!.length - is!.length) + 3);
  if (changes === null || changes.length > 1) return Infinity;
  const [change] = changes;
  if (!change) return 0;
  const [lost, added] = [change.end - change.start, change.items.length];
  const isFew = lost < was!.length && Math.min(lost, added) <= 1 && Math.max(lost, added) <= 2;
  // A name alone begins many sentences.
  const isLonger = lost === 0 && was!.some((word) => word !== "");
  return isFew || isLonger ? lost + added : Infinity;
}

const sharesSentence = (one: Part, other: Part) =>
  one.text
    .split(/[\].!?…。\n]/)
    .some((sentence) => /\S\s+\S+\s+\S/.test(sentence) && other.text.includes(sentence));

/** A shorter one may stand in many places, and be meant in each. */
export const isTelling = ({ words }: Part) => words.length > 2;
