/**
 * What one version of a text has hidden is to be hidden in the others, too, with all that was written there since: in these
 * paragraphs, between them and in their place. Laid side by side as they are, the versions would show it.
 */
import { holdsWordsOf } from "../../../common/collab/held-words.ts";
import { markerInPlaceOf } from "../../../common/kept-passages.ts";
import { isCorrected, isTelling, type Origin, originsOf } from "./part-origins.ts";
import { hidden, openPassage, type Part, partsOf, quoted, wordsIn } from "./text-parts.ts";

/** A paragraph, or a hidden passage with all its paragraphs. Its words are compared as if it were open. */
interface Paragraph extends Part {
  written: string;
  /** Null for what is open. */
  marker: string | null;
  sentences: readonly Part[];
}

interface Versions {
  hiding: string;
  other: string;
}

export function hideAlike(base: string, { hiding, other }: Versions): { base: string; other: string } {
  const [before, hides, now] = [base, hiding, other].map(paragraphsOf) as [
    Paragraph[],
    Paragraph[],
    Paragraph[],
  ];
  const known = new Set(before.map(({ written }) => written));
  const passages = new Map(
    hides
      .filter(({ marker, text, written }) => marker !== null && text !== "" && !known.has(written))
      .map((passage) => [passage, paragraphsOf(passage.text)]),
  );
  if (passages.size === 0) return { base, other };

  const opened = numbered(hides.flatMap((one) => passages.get(one) ?? [one]));
  const open = new Set(textsOf(hides.filter(({ marker }) => marker === null)));
  const origins = originsOf(opened, before, isSame);
  // Whoever began the text, or began it anew, has hidden nothing that stood there.
  if (origins.size === 0) return { base, other };
  const findBefore = searchIn(before, opened, origins);
  const findNow = searchIn(now, before, originsOf(before, now, isSame));
  const secrets = new Map<Paragraph, Paragraph>();
  for (const [passage, covered] of passages) {
    const taken = new Set(textsOf(covered));
    // Where it took a single sentence out of a paragraph, the rest stays open.
    const isWhole = (one: Paragraph) => !textsOf([one]).some((text) => open.has(text) && !taken.has(text));
    const shown = findBefore(covered).filter(isWhole);
    // One that was hidden before, and has only been changed, hides nothing more.
    if (shown.length === 1 && shown[0]!.marker !== null) continue;
    const since = findNow(shown);
    // Where it was taken out, nothing is to be joined.
    if (since.length === 0) continue;
    // What only the other version has hidden keeps its own passage.
    const isOwn = (one: Paragraph) =>
      one.marker !== null && shown.every((earlier) => earlier.marker === null);
    for (const one of [...shown, ...since])
      if (!isOwn(one)) secrets.set(one, passage);
      else one.written = one.written.replace(one.marker!, () => markerInPlaceOf(one.marker, passage.marker!));
  }
  return { base: withHidden(before, secrets), other: withHidden(now, secrets) };
}

const paragraphsOf = (whole: string): Paragraph[] =>
  whole.split(/\n{2,}/).map((written, place) => {
    const { marker = null, words = written } = openPassage(written) ?? {};
    const text = words.trim();
    const sentences = partsOf(text).filter((part) => part.words.length > 0);
    return { written, marker, sentences, text, words: wordsIn(text), above: "", isHidden: false, place };
  });

const numbered = (paragraphs: readonly Paragraph[]): Paragraph[] =>
  paragraphs.map((one, place) => Object.assign(one, { place }));

const textsOf = (paragraphs: readonly Paragraph[]): string[] =>
  paragraphs.flatMap(({ sentences }) => sentences.map(({ text }) => text));

const hasSentence = (one: Paragraph, part: Part): boolean =>
  one.sentences.some((earlier) => isCorrected(earlier, part));

const tellsOf = (one: Paragraph, other: Paragraph): boolean =>
  one.text === other.text ||
  isCorrected(one, other) ||
  other.sentences.some((part) => isTelling(part) && hasSentence(one, part));

/** Written on, or with a few more words in it. With many between them, its words may stand in any longer text. */
const isGrown = (one: Paragraph, now: Paragraph): boolean =>
  one.words.length > 0 &&
  (now.text.startsWith(one.text.replace(/[\p{P}\s]+$/u, "")) ||
    (now.words.length < one.words.length + 5 && holdsWordsOf(now.text, one.text)));

const isSame = (one: Paragraph, other: Paragraph): boolean =>
  tellsOf(one, other) || isGrown(one, other) || isGrown(other, one);

/** Whether an open paragraph has a sentence of others now, as where they were joined. */
const hasTakenIn = (now: Paragraph, before: Paragraph, others: readonly Paragraph[]): boolean =>
  now.text !== before.text &&
  now.sentences.some((part) => !hasSentence(before, part) && others.some((one) => hasSentence(one, part)));

/** Also the short half of one that was parted. */
const isPartOf = (now: Paragraph, before: Paragraph): boolean =>
  before.words.length > 0 &&
  (tellsOf(before, now) || (now.words.length > 0 && before.text.includes(now.text)));

/**
 * Finds some paragraphs of one version in another, with whatever is new there and tells of them, stands between them or took
 * the place of one.
 */
function searchIn(
  version: readonly Paragraph[],
  from: readonly Paragraph[],
  origins: ReadonlyMap<Paragraph, Origin<Paragraph>>,
) {
  const left = new Set(Array.from(origins.values(), ({ part }) => part));
  const isInPlace = (one: Paragraph) => origins.get(one)?.isMoved === false;
  const placeOf = (one: Paragraph | undefined) => one && origins.get(one)?.part.place;
  return (meant: readonly Paragraph[]): Paragraph[] => {
    const gone = meant.filter((one) => !left.has(one));
    /** Null for what is new there. */
    const verdicts = version.map((paragraph) => {
      const origin = origins.get(paragraph)?.part;
      if (origin) return meant.includes(origin) || hasTakenIn(paragraph, origin, meant);
      return meant.some((one) => isPartOf(paragraph, one)) || null;
    });
    const isKnown = (verdict: boolean | null) => verdict !== null;
    return version.filter((_, at) => {
      if (verdicts[at] !== null) return verdicts[at];
      if (verdicts.slice(0, at).findLast(isKnown) && verdicts.slice(at).find(isKnown)) return true;
      const above = placeOf(version.slice(0, at).findLast(isInPlace)) ?? -1;
      const below = placeOf(version.slice(at).find(isInPlace)) ?? from.length;
      return gone.some(({ place }) => place > above && place < below);
    });
  };
}

/** What one passage hides is one here, too, where it stands together. */
function withHidden(paragraphs: readonly Paragraph[], secrets: ReadonlyMap<Paragraph, Paragraph>): string {
  let text = "";
  let upper: Paragraph | undefined;
  for (const one of paragraphs) {
    const passage = secrets.get(one);
    const isContinued = passage !== undefined && passage === upper;
    upper = passage;
    if (!passage) {
      text += `\n\n${one.written}`;
      continue;
    }
    // One that was hidden before has lost its own marker there, unless somebody wrote it by hand.
    const words = one.marker && !passage.text.includes(one.marker) ? quoted(one.text) : one.written;
    // Right behind the marker, a heading or a list would be none.
    const start = /^[#>|*+`~\-\d]/.test(words) ? "\n\n" : "";
    text += isContinued ? `\n>\n${quoted(words)}` : `\n\n${hidden(start + words, passage.marker!)}`;
  }
  return text.slice(2);
}
