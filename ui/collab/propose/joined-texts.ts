/**
 * Two versions of a text become one, sentence by sentence. Word by word, as in an open editor, what was written days apart
 * would make sentences that nobody wrote, and a hidden passage could lose its mark.
 */
import { holdsWordsOf } from "../../../common/collab/held-words.ts";
import { withPassagesOf } from "../../../common/hidden-words.ts";
import { markerInPlaceOf, taggedPassages } from "../../../common/kept-passages.ts";
import { changesBetween, type ListChange, WORDS } from "../../../common/list-changes.ts";
import { commentsIn } from "../../../common/markdown-comments.ts";
import { spoilerBlocks } from "../../../common/spoilers.ts";

/** A sentence or a hidden passage. */
interface Part {
  text: string;
  words: readonly string[];
  /** All between it and the part above: line breaks, and the signs that its own line begins with. */
  above: string;
  isHidden: boolean;
  place: number;
}

/** One part, as each version has it. */
interface Slot {
  base?: Part | undefined;
  mine?: Part | undefined;
  theirs?: Part | undefined;
}

/** The base with both changes in it. Where both have changed the same words, `theirs` holds. */
export function joinTexts(base: string, mine: string, theirs: string): string {
  if (mine === base || mine === theirs) return theirs;
  if (theirs === base) return mine;
  const versions = [base, mine, theirs].map((text) => text.replaceAll("\r\n", "\n"));
  const newestOf = (read: (text: string) => string) =>
    newest(...(versions.map(read) as [string, string, string]));
  const start = newestOf((text) => text.slice(0, text.length - text.trimStart().length));
  const end = newestOf((text) => text.slice(text.trimEnd().length));
  const texts = versions.map((text) => text.trim());
  const hidesMore = hasNewPassage(texts[0]!, texts[1]!);
  hideAlike(texts, { hiding: 1, other: 2 });
  hideAlike(texts, { hiding: 2, other: 1 });
  const [before, own, others] = texts.map(partsOf) as [Part[], Part[], Part[]];
  const joined = start + joinParts(before, own, others, { hidesMore }) + end;
  return mine.includes("\r\n") ? joined.replaceAll("\n", "\r\n") : joined;
}

/** A paragraph that one version has hidden is hidden in the other, too, with what became of it there. */
function hideAlike(texts: string[], { hiding, other }: { hiding: number; other: number }): void {
  const [base, hides, now] = [0, hiding, other].map((at) => texts[at]!.split(/\n{2,}/)) as [
    string[],
    string[],
    string[],
  ];
  for (const passage of hides) {
    const { marker = "", words = "" } = openPassage(passage) ?? {};
    const place = words === "" ? -1 : base.indexOf(words);
    if (place < 0) continue;
    const sentences = partsOf(words);
    const tellsOfIt = (text: string) =>
      text === words ||
      (!base.includes(text) &&
        !partsOf(text).some(({ isHidden }) => isHidden) &&
        (holdsWordsOf(text, words) ||
          partsOf(text).some((part) => sentences.some((before) => isCorrected(before, part)))));
    const alike = now.map((text) => (tellsOfIt(text) ? hidden(text, marker) : text));
    if (alike.every((text, at) => text === now[at])) continue;
    base[place] = passage;
    now.splice(0, now.length, ...alike);
    [texts[0], texts[other]] = [base.join("\n\n"), now.join("\n\n")];
  }
}

const newest = (base: string | undefined, mine: string, theirs: string) => (theirs === base ? mine : theirs);

function hasNewPassage(base: string, mine: string): boolean {
  const before = new Set(partsOf(base).map(({ text }) => text));
  return partsOf(mine).some(({ isHidden, text }) => isHidden && !before.has(text));
}

function joinParts(
  base: readonly Part[],
  mine: readonly Part[],
  theirs: readonly Part[],
  { hidesMore }: { hidesMore: boolean },
): string {
  let joined = "";
  let upper: Slot = {};
  let lineStart = "";
  for (const slot of slotsOf(base, mine, theirs)) {
    let gap = gapAbove(slot, upper);
    const text = textIn(slot, { hidesMore });
    if (text === null) {
      // Without the sentence that its line began with, the next one begins it, unless another took that place.
      const isReplaced = isNew(upper) && !(upper.mine ? slot.mine : slot.theirs);
      if (gap.includes("\n") && !isReplaced) lineStart = gap;
      continue;
    }
    if (!gap.includes("\n")) gap = lineStart || gap;
    // A line right below a hidden passage would be one more of it.
    const isWithin = isHidden(upper) && !isHidden(slot) && /^[ \t]*\n?[ \t>]*$/.test(gap);
    joined += (isWithin ? `\n\n${gap.trimStart()}` : gap) + text;
    lineStart = "";
    upper = slot;
  }
  return joined.trim();
}

const isNew = ({ base, mine, theirs }: Slot) => !base && (mine ?? theirs) !== undefined;
const isHidden = ({ mine, theirs }: Slot) => (theirs ?? mine)?.isHidden === true;

/** Rather as in a version that has the two next to each other. */
function gapAbove({ base, mine, theirs }: Slot, upper: Slot): string {
  if (!mine || !theirs) return (theirs ?? mine ?? base)!.above;
  const isNextInTheirs = upper.theirs?.place === theirs.place - 1;
  const isNextInMine = upper.mine?.place === mine.place - 1;
  return isNextInTheirs && !isNextInMine ? theirs.above : newest(base?.above, mine.above, theirs.above);
}

// ---- What a text consists of -------------------------------------------------------------------------------

const CODE = /^[ \t>*+-]*(`{3,}|~{3,})[^\n]*(?:\n(?![ \t>]*\1)[^\n]*)*(?:\n[^\n]*)?/gm;
/** Between two lines, with the signs of the lower one, or between two sentences of one line. */
const GAP =
  /(?<!\s)\s*\n[\s>]*(?:(?:[-*+]|#{1,6}|\d+[.)])[ \t]+[\s>]*)*|(?<=[.!?…]["'”’»)\]*_]{0,4})[ \t]+(?=\S)|(?<=[。！？])(?=[^\s。！？」』”’）])/g;

function partsOf(written: string): Part[] {
  if (written.trim() === "") return [];
  const text = `\n\n${written.trim()}`;
  const hidden = [...spoilerBlocks(text), ...taggedPassages(text)];
  const code = Array.from(text.matchAll(CODE), ({ 0: { length }, index }) => ({
    start: index,
    end: index + length,
  }));
  const gaps = [...sealed(text, [...hidden, ...commentsIn(text), ...code]).matchAll(GAP)];
  const secrets = new Set(hidden.map(({ start }) => start));
  return gaps.map(({ 0: above, index }, place) => {
    const start = index + above.length;
    const own = text.slice(start, gaps[place + 1]?.index);
    return { text: own, words: wordsIn(own), above, isHidden: secrets.has(start), place };
  });
}

const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** The text as if each of these were one long word. */
function sealed(text: string, passages: readonly { start: number; end: number }[]): string {
  let words = "";
  for (const { start, end } of passages.toSorted((one, other) => one.start - other.start)) {
    words += text.slice(words.length, start);
    words += "x".repeat(Math.max(0, end - words.length));
  }
  return words + text.slice(words.length);
}

// ---- Which parts are the same ------------------------------------------------------------------------------

/** More of them make it another text, and would take too long to find. */
const MOST_DIFFERENCES = 600;
/** A corrected sentence is looked for among so many. */
const NEAR = 20;

interface Origin {
  part: Part;
  isMoved: boolean;
}

/** Which part of the base each part of a version was. */
function originsOf(base: readonly Part[], version: readonly Part[]): Map<Part, Origin> {
  const origins = new Map<Part, Origin>();
  const lost: Part[] = [];
  const added: Part[] = [];
  const [from, to] = [base, version].map((parts) => parts.map(({ text }) => text)) as [string[], string[]];
  let [at, place] = [0, 0];
  const keepUntil = (end: number) => {
    while (at < end) origins.set(version[place++]!, { part: base[at++]!, isMoved: false });
  };
  const whole: ListChange = { start: 0, end: base.length, items: to, place: 0 };
  for (const { start, end, items } of changesBetween(from, to, MOST_DIFFERENCES) ?? [whole]) {
    keepUntil(start);
    for (const part of version.slice(place, (place += items.length))) {
      const before = base.slice(at, Math.min(end, at + NEAR)).find((one) => isCorrected(one, part));
      if (!before) {
        added.push(part);
        continue;
      }
      lost.push(...base.slice(at, before.place));
      origins.set(part, { part: before, isMoved: false });
      at = before.place + 1;
    }
    lost.push(...base.slice(at, end));
    at = end;
  }
  keepUntil(base.length);
  const gone = new Map(lost.map((part) => [part.text, part]));
  for (const part of added) {
    if (!isTelling(part)) continue;
    const moved = gone.get(part.text) ?? lost.slice(0, NEAR).find((one) => isCorrected(one, part));
    if (!moved || !gone.delete(moved.text)) continue;
    origins.set(part, { part: moved, isMoved: true });
  }
  return origins;
}

type Written = Pick<Part, "text" | "words" | "isHidden">;

/** Formulaic sentences share many words, but not nearly all of them in their order. */
const CORRECTED = 0.75;

function isCorrected(before: Written, now: Written): boolean {
  if (before.isHidden !== now.isHidden) return false;
  if (before.isHidden && sharesSentence(before, now)) return true;
  const [length, other] = [before.words.length, now.words.length];
  const least = Math.max(length, other, 1) * CORRECTED;
  if (Math.min(length, other) < least) return false;
  const most = Math.min(length + other - 2 * least, MOST_DIFFERENCES);
  const changes = changesBetween(before.words, now.words, most);
  return changes !== null && changes.reduce((kept, { start, end }) => kept - (end - start), length) >= least;
}

const sharesSentence = (one: Written, other: Written) =>
  one.text
    .split(/[\].!?…。\n]/)
    .some((sentence) => /\S\s+\S+\s+\S/.test(sentence) && other.text.includes(sentence));

/** A shorter one may stand in many places, and be meant in each. */
const isTelling = ({ words }: Part) => words.length > 2;

function slotsOf(base: readonly Part[], mine: readonly Part[], theirs: readonly Part[]): Slot[] {
  const [ownOrigins, origins] = [originsOf(base, mine), originsOf(base, theirs)];
  const slots: Slot[] = theirs.map((part) => ({ theirs: part, base: origins.get(part)?.part }));
  const slotOf = new Map(slots.flatMap((slot) => (slot.base ? [[slot.base, slot] as const] : [])));
  // What they have taken out keeps its place, for what was written beside it.
  for (const part of base.toReversed()) {
    if (slotOf.has(part)) continue;
    const slot: Slot = { base: part };
    const below = slotOf.get(base[part.place + 1]!);
    slots.splice(below ? slots.indexOf(below) : slots.length, 0, slot);
    slotOf.set(part, slot);
  }
  let place = 0;
  for (const part of mine) {
    const origin = ownOrigins.get(part);
    const found = origin ? slotOf.get(origin.part)! : sameAddition(part, slots, place);
    const isMoved = origin?.isMoved && !(found?.theirs && origins.get(found.theirs)?.isMoved);
    if (found && !isMoved) {
      found.mine = part;
      place = slots.indexOf(found) + 1;
      continue;
    }
    if (found) {
      const old = slots.indexOf(found);
      slots.splice(old, 1);
      if (old < place) place -= 1;
    }
    // What they have added to the same paragraph stays in it.
    while (isAddition(slots[place]) && breaksIn(slots[place]!.theirs!.above) < breaksIn(part.above))
      place += 1;
    slots.splice(place, 0, { ...found, mine: part });
    place += 1;
  }
  return slots;
}

const isAddition = (slot?: Slot) => slot?.theirs !== undefined && !slot.base && !slot.mine;
const breaksIn = (gap: string) => gap.split("\n").length;

/** What was taken from an earlier proposal stands in the next one, too, and may go on there. */
function sameAddition(part: Part, slots: readonly Slot[], place: number): Slot | undefined {
  for (let next = place; isAddition(slots[next]); next += 1) {
    const { text, isHidden } = slots[next]!.theirs!;
    if (isHidden === part.isHidden && part.words.length > 0 && holdsWordsOf(text, part.text))
      return slots[next];
  }
  return isTelling(part)
    ? slots.find((slot) => isAddition(slot) && slot.theirs!.text === part.text)
    : undefined;
}

// ---- What becomes of them ----------------------------------------------------------------------------------

/** Null for what is taken out. */
function textIn({ base, mine, theirs }: Slot, { hidesMore }: { hidesMore: boolean }): string | null {
  const left = theirs ?? mine;
  if (!base || !left) return left?.text ?? null;
  if (theirs?.text === base.text) return mine?.text ?? null;
  if (mine?.text === base.text) return theirs?.text ?? null;
  if (base.isHidden) return joinPassages(base.text, mine?.text, theirs?.text);
  if (mine && theirs) return joinWords(base.text, mine.text, theirs.text);
  // What is no longer in `mine` may be in a passage that was hidden there.
  return hidesMore ? null : (theirs?.text ?? null);
}

/** Corrections that stand next to each other would make a sentence that neither has written. */
function joinWords(base: string, mine: string, theirs: string): string {
  const [words, own, others] = [base, mine, theirs].map((text) => text.match(WORDS) ?? []);
  const [ownChanges, changes] = [own!, others!].map((now) => changesBetween(words!, now, MOST_DIFFERENCES));
  const isNear = (one: ListChange) =>
    changes!.some((other) => one.start < other.end + 3 && other.start < one.end + 3);
  // One of them may have opened a comment.
  if (!ownChanges || !changes || base.includes("<!--") || ownChanges.some(isNear)) return theirs;
  for (const { start, end, items } of [...ownChanges, ...changes].toSorted((a, b) => b.start - a.start))
    words!.splice(start, end - start, ...items);
  return words!.join("");
}

/** What is left of a hidden passage stays behind its mark. */
function joinPassages(base: string, mine: string | undefined, theirs: string | undefined): string | null {
  const [was, own, others] = [base, mine ?? theirs!, theirs ?? mine!].map(openPassage);
  // One that is written in another way than most is not taken apart.
  if (!was || !own || !others) return mine && theirs ? withPassagesOf(theirs, mine) : (theirs ?? mine)!;
  const words = joinTexts(was.words, mine ? own.words : "", theirs ? others.words : "");
  return words.trim() === "" ? null : hidden(words, markerInPlaceOf(own.marker, others.marker));
}

function openPassage(text: string): { marker: string; words: string } | null {
  const [, marker = "", lines = ""] = /^> (\[\w+:[^\]]+\]) ?([^]*)$/.exec(text) ?? [];
  const words = lines.replaceAll(/\n> ?/g, "\n");
  return hidden(words, marker) === text ? { marker, words } : null;
}

const hidden = (words: string, marker: string) =>
  `${marker} ${words}`.replaceAll(/^.*$/gm, (line) => `> ${line}`.trimEnd());
