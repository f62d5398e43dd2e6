/**
 * Two versions of a text become one, sentence by sentence. Word by word, as in an open editor, what was written days apart
 * would make sentences that nobody wrote, and a hidden passage could lose its mark.
 */
import { holdsWordsOf } from "../../../common/collab/held-words.ts";
import { withPassagesOf } from "../../../common/hidden-words.ts";
import { markerInPlaceOf } from "../../../common/kept-passages.ts";
import { changesBetween, type ListChange, WORDS } from "../../../common/list-changes.ts";
import { hideAlike } from "./hidden-alike.ts";
import { isCorrected, isTelling, MOST_DIFFERENCES, type Origin, originsOf } from "./part-origins.ts";
import { hidden, openPassage, type Part, partsOf } from "./text-parts.ts";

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
  const [from, own, others] = versions.map((text) => text.trim()) as [string, string, string];
  const withOwn = hideAlike(from, { hiding: own, other: others });
  const withBoth = hideAlike(withOwn.base, { hiding: withOwn.other, other: own });
  const parts = [withBoth.base, withBoth.other, withOwn.other].map(partsOf) as [Part[], Part[], Part[]];
  const joined = start + joinParts(...parts, { hidesMore: hasNewPassage(from, own) }) + end;
  return mine.includes("\r\n") ? joined.replaceAll("\n", "\r\n") : joined;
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

function slotsOf(base: readonly Part[], mine: readonly Part[], theirs: readonly Part[]): Slot[] {
  const [ownOrigins, origins] = [originsOf(base, mine), originsOf(base, theirs)];
  leaveTablesApart(mine, ownOrigins, origins);
  for (const [one, other] of [
    [ownOrigins, origins],
    [origins, ownOrigins],
  ] as const) {
    const left = new Set(Array.from(other.values(), ({ part }) => part));
    // What the other has taken out must not take these words along.
    for (const [part, origin] of one) if (origin.isGuess && !left.has(origin.part)) one.delete(part);
  }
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

const isRow = (text: string) => text.startsWith("|");

/** Where both have added columns, as the first row tells, the rows of one do not fit into the table of the other. */
function leaveTablesApart(
  mine: readonly Part[],
  ownOrigins: Map<Part, Origin>,
  origins: Map<Part, Origin>,
): void {
  const theirs = new Map(Array.from(origins, ([part, origin]) => [origin.part, part]));
  const cellsIn = ({ text }: Part) => text.split("|").length;
  let isApart = false;
  for (const part of mine) {
    const before = ownOrigins.get(part)?.part;
    const other = before && theirs.get(before);
    if (!isRow(part.text) || part.above.includes("\n\n"))
      isApart =
        other !== undefined &&
        isRow(part.text) &&
        part.text !== other.text &&
        Math.min(cellsIn(part), cellsIn(other)) > cellsIn(before!);
    if (!isApart || !other) continue;
    ownOrigins.delete(part);
    origins.delete(other);
  }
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
  if (mine?.text === theirs?.text) return left.text;
  if (theirs?.text === base.text) return mine?.text ?? null;
  if (mine?.text === base.text) return theirs?.text ?? null;
  if (base.isHidden) return joinPassages(base.text, mine?.text, theirs?.text);
  if (mine && theirs) {
    const joined = joinWords(base.text, mine.text, theirs.text);
    if (joined !== null) return joined;
    // A short one was only known by its place, and may be another sentence by now.
    return [mine, theirs].every((part) => isCorrected(base, part))
      ? theirs.text
      : mine.text + theirs.above + theirs.text;
  }
  // What is no longer in `mine` may be in a passage that was hidden there.
  return hidesMore ? null : (theirs?.text ?? null);
}

/** Null for corrections that stand next to each other: they would make a sentence that neither has written. */
function joinWords(base: string, mine: string, theirs: string): string | null {
  const [words, own, others] = [base, mine, theirs].map((text) => text.match(WORDS) ?? []);
  const [ownChanges, changes] = [own!, others!].map((now) => changesBetween(words!, now, MOST_DIFFERENCES));
  // A new name fits beside whatever stands there, and so does a cell of a table. Another word may turn its meaning around.
  const isFitting = ({ start, end, items }: ListChange) => {
    const lengths = [end - start, items.length];
    const isName = [words![start], items[0]].every((word) => /^[\p{Lu}\p{Lo}]/u.test(word ?? ""));
    return (isName || isRow(base)) && Math.min(...lengths) === 1 && Math.max(...lengths) <= 3;
  };
  const isNear = (one: ListChange) =>
    changes!.some((other) => {
      const areBothNew = one.start === one.end && other.start === other.end;
      const room = !areBothNew && (isFitting(one) || isFitting(other)) ? 0 : 3;
      return one.start < other.end + room && other.start < one.end + room;
    });
  // One of them may have opened a comment.
  if (!ownChanges || !changes || base.includes("<!--") || ownChanges.some(isNear)) return null;
  // From the end, so that the earlier places stay true. What was written in front of a word comes after the word's change.
  const fromEnd = [...ownChanges, ...changes].toSorted((a, b) => b.start - a.start || b.end - a.end);
  for (const { start, end, items } of fromEnd) words!.splice(start, end - start, ...items);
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
