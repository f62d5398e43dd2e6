/** What is hidden in one version of a text is found in another one, in which somebody wrote on meanwhile. */
import { hideSelected, isAsSecret, judge, markerInPlaceOf } from "./kept-passages.ts";
import { areAlike, changesBetween } from "./list-changes.ts";
import { BEAT_LINE } from "./markdown-comments.ts";

/** A sentence, or a part of one that is hidden by itself. */
interface Sentence {
  words: string;
  start: number;
  end: number;
  /** Where its line starts. */
  line: number;
  /** What keeps it from readers. */
  marker: string | null;
  /** Whether it can be in one quote with the sentence above. */
  isBelow: boolean;
}

/** `theirs`, with all that stands hidden in `ours` hidden too. */
export function withPassagesOf(theirs: string, ours: string): string {
  const hidden = sentencesIn(ours).filter(({ marker }) => marker !== null);
  if (hidden.length === 0) return theirs;
  const whole = new Set(sentencesIn(theirs).map(({ words }) => words));
  const parts = searchFor(hidden.map(({ words }) => words).filter((words) => !whole.has(words)));
  const now = sentencesIn(theirs, parts);
  const markers = missingMarkers(now, markersOf(now, sentencesIn(ours, parts)));
  let text = theirs;
  let done = "";
  // From the end, so that the earlier places stay true.
  for (let last = now.length - 1; last >= 0; last -= 1) {
    const marker = markers[last];
    if (!marker) continue;
    const { end } = now[last]!;
    while (markers[last - 1] === marker) last -= 1;
    const hidden = hideSelected(text, { start: now[last]!.start, end }, marker);
    // A comment is hidden whole, with all its sentences.
    if (!hidden) continue;
    // With all passages in it, the text would take long to read for each of hundreds.
    text = hidden.text.slice(0, hidden.start);
    done = hidden.text.slice(hidden.start) + done;
  }
  return text + done;
}

/** Many more make it another text, and would take too long to find. */
const MOST_DIFFERENCES = 1000;

/** What hid each sentence before, or what it was written into or made from. */
function markersOf(now: readonly Sentence[], before: readonly Sentence[]): (string | null)[] {
  const [words, earlierWords] = [now, before].map((sentences) => sentences.map((one) => one.words));
  const secrets = new Map(before.map((sentence) => [sentence.words, sentence.marker]));
  for (const { words: open, marker } of before) if (marker === null) secrets.set(open, null);
  const changes = changesBetween(earlierWords!, words!, MOST_DIFFERENCES);
  const lost = (changes ?? []).flatMap(({ start, end }) =>
    before.slice(start, end).filter(({ marker }) => marker !== null),
  );
  const markers: (string | null)[] = [];
  let at = 0;
  for (const { start, end, items } of changes ?? [{ start: 0, end: before.length, items: words! }]) {
    for (const { marker } of before.slice(at, start)) markers.push(marker);
    at = end;
    const isWithin = before[start - 1]?.marker && before[end]?.marker;
    for (const item of items) {
      const above = now[markers.length - 1];
      const isNextInLine = above?.line === now[markers.length]!.line;
      // A name that is hidden in one place stands in many others.
      const moved = /\s\S+\s/.test(item) && secrets.get(item);
      const earlier = lost
        .filter((old) => areAlike(old.words, item))
        .reduce<string | null>((marker, old) => markerInPlaceOf(marker, old.marker!), null);
      const around = isWithin || isNextInLine ? markers.at(-1) : null;
      const isOpen = secrets.get(item) === null;
      markers.push(isOpen ? null : moved || earlier || around || null);
    }
  }
  return [...markers, ...before.slice(at).map(({ marker }) => marker)];
}

/** What each sentence still needs to be as secret as `wanted` says. */
function missingMarkers(
  now: readonly Sentence[],
  wanted: readonly (string | null)[],
): readonly (string | null)[] {
  const missing: (string | null)[] = [];
  for (const [index, { words, marker, isBelow }] of now.entries()) {
    const needed = wanted[index];
    if (needed && !isAsSecret(marker, needed) && words.search(BEAT_LINE) < 0)
      missing.push(markerInPlaceOf(marker, needed));
    else {
      // Cut off from its beginning, the rest of a passage would be without a marker.
      const isRest = marker !== null && isBelow && now[index - 1]?.marker;
      missing.push(isRest ? missing[index - 1]! : null);
    }
  }
  return missing;
}

/** What a line begins with before its words. */
const SIGNS = /^(?:[\s>!\\#*+-]|\d+[.)](?=\s)|\[(?:spoiler|audience):[^\]]*\])*/i;
const BETWEEN_SENTENCES = /(?<=[.!?…])\s+/g;

/** No expression can be made of many more letters, such as those of a picture that is written into the text. */
const LONGEST_PART = 10_000;

/** Null when there is nothing to look for. Nothing is found within a word. */
function searchFor(words: readonly string[]): RegExp | null {
  const parts = words.filter(({ length }) => length <= LONGEST_PART);
  if (parts.length === 0) return null;
  const anyOf = parts.map((part) => part.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")).join("|");
  return new RegExp(`(?<![\\p{L}\\p{N}])(?:${anyOf})(?![\\p{L}\\p{N}])`, "gu");
}

function sentencesIn(text: string, parts: RegExp | null = null): Sentence[] {
  const verdictAt = judge(text);
  const sentences: Sentence[] = [];
  for (const { 0: written, index: line } of text.matchAll(/[^\r\n]+/g)) {
    const { marker } = verdictAt(line);
    const edges = new Set([written.length]);
    for (const { index } of written.matchAll(BETWEEN_SENTENCES)) edges.add(index);
    for (const { 0: part, index } of parts ? written.matchAll(parts) : [])
      edges.add(index).add(index + part.length);
    let from = 0;
    for (const to of [...edges].toSorted((one, other) => one - other)) {
      const words = written
        .slice(from, to)
        .replace(from === 0 ? SIGNS : "", "")
        .trim();
      if (!/[\p{L}\p{N}]/u.test(words)) continue;
      const start = line + from;
      const isBelow = !/\n\s*\n/.test(text.slice(sentences.at(-1)?.end, start));
      sentences.push({ words, start, end: line + to, line, marker, isBelow });
      from = to;
    }
  }
  return sentences;
}
