/**
 * Six kinds of lapse that a writer wants to see while writing. Each check looks for its marks first and then walks back
 * over the word: a pattern that began at every letter would stall on one long unbroken text, such as an embedded picture.
 */
import { maskNonProse } from "./mask.ts";

export type ProseRule =
  | "doubled-word"
  | "double-space"
  | "lower-case-start"
  | "unbalanced"
  | "repeated-punctuation"
  | "long-sentence";

export interface ProseFinding {
  id: string;
  rule: ProseRule;
  /** `inline` covers the fault itself; `block` points at the start of a paragraph or a sentence. */
  scope: "inline" | "block";
  start: number;
  end: number;
  phrase: string;
  /** How often the phrase stands in the masked text before this place. */
  occurrence: number;
  message: string;
  /** What mends the lapse in the phrase's place. */
  fix?: string;
}

const LETTER = "A-Za-z\\u00C0-\\u024F";
const SMALL_LETTER = "a-z\\u00E0-\\u024F";
const LONGEST_SENTENCE = 40;
const MAY_STAND_TWICE = new Set(
  "had that very no so ha bye knock now there well come blah hear tut".split(" "),
);
const ABBREVIATIONS = new Set(
  "e.g i.e etc vs cf viz approx ca no mr mrs ms dr st prof a.m p.m al vol p pp".split(" "),
);

type Lapse = Pick<ProseFinding, "start" | "end" | "message"> & { fix?: (phrase: string) => string };

function findings(rule: ProseRule, masked: string, body: string, lapses: readonly Lapse[]): ProseFinding[] {
  return lapses.map(({ start, end, message, fix }) => {
    const phrase = body.slice(start, end);
    const occurrence = masked.slice(0, start).split(phrase).length - 1;
    return {
      id: `${rule}:${start}`,
      rule,
      scope: fix ? "inline" : "block",
      start,
      end,
      phrase,
      occurrence,
      message,
      ...(fix && { fix: fix(phrase) }),
    };
  });
}

/** Where the run of non-space characters that ends at `end` begins, at `floor` at the earliest. */
function runStart(text: string, end: number, floor = 0): number {
  let start = end;
  while (start > floor && /\S/.test(text[start - 1]!)) start -= 1;
  return start;
}

/** The pieces of a text between the matches of a pattern, without the white space before each. */
function piecesOf(text: string, gap: RegExp, offset = 0): { start: number; text: string }[] {
  const pieces = [];
  let from = 0;
  for (const end of [
    ...[...text.matchAll(gap)].map(({ 0: found, index }) => index + found.length),
    text.length,
  ]) {
    const piece = text.slice(from, end).trimStart();
    if (piece !== "") pieces.push({ start: offset + end - piece.length, text: piece.trimEnd() });
    from = end;
  }
  return pieces;
}

const BLANK_LINE = /\n[ \t\r]*\n/;
const paragraphsOf = (masked: string) => piecesOf(masked, new RegExp(BLANK_LINE, "g"));
const lengthOfFirstWords = (text: string, count: number) =>
  new RegExp(`^\\S+(?:\\s+\\S+){0,${count - 1}}`).exec(text)![0].length;

function findDoubledWords(masked: string, body: string): ProseFinding[] {
  const doubled = new RegExp(`(?<![${LETTER}'’-])([${LETTER}]+)[ \\t]+\\1(?![${LETTER}'’-])`, "gi");
  const lapses = [...masked.matchAll(doubled)]
    .filter(({ 1: word }) => !MAY_STAND_TWICE.has(word!.toLowerCase()))
    .map(({ 0: both, 1: word = "", index }) => ({
      start: index,
      end: index + both.length,
      message: `"${word}" is written twice in a row.`,
      fix: () => word,
    }));
  return findings("doubled-word", masked, body, lapses);
}

function findDoubleSpaces(masked: string, body: string): ProseFinding[] {
  const lapses = [...masked.matchAll(/(?<=\S) {2,}(?=(\S+))/g)]
    .map(({ 0: spaces, 1: next = "", index }) => ({
      start: runStart(masked, index),
      end: index + spaces.length + next.length,
      message: "Two spaces between words.",
      fix: (phrase: string) => phrase.replace(/ +/, " "),
    }))
    .filter(({ start, end }) => body.slice(start, end) === masked.slice(start, end));
  return findings("double-space", masked, body, lapses);
}

function findLowerCaseStarts(masked: string, body: string): ProseFinding[] {
  const word = `[${SMALL_LETTER}][${LETTER}'’]*`;
  // Headings, items, quotations, tables and indented code begin as they please.
  const isExempt = (at: number) =>
    /^(?: {4}|\t|[ \t]*(?:[#>|]|[-*+][ \t]|\d+[.)][ \t]))/.test(
      body.slice(body.lastIndexOf("\n", at) + 1, at + 1),
    );
  const lapses: Lapse[] = [];
  const add = (start: number, end: number, letterAt: number) => {
    const capital = body[letterAt]!.toUpperCase();
    // Capitals lie between the small letters beyond ASCII.
    if (capital === body[letterAt]) return;
    const fix = () => body.slice(start, letterAt) + capital + body.slice(letterAt + 1, end);
    lapses.push({ start, end, message: "A sentence starts in lower case.", fix });
  };

  const opening = new RegExp(`^${word}(?:\\s+\\S+)?`);
  for (const { start, text } of paragraphsOf(masked)) {
    const words = opening.exec(text)?.[0];
    if (words && !isExempt(start)) add(start, start + words.length, start);
  }
  for (const { 0: found, 1: space = "", index } of masked.matchAll(
    new RegExp(`(?<=\\S)[.!?](\\s+)${word}`, "g"),
  )) {
    const before = masked.slice(runStart(masked, index), index).replace(/^[("“‘'*_]+/, "");
    const endsNoSentence =
      before.endsWith(".") || /^[A-Z]$/.test(before) || ABBREVIATIONS.has(before.toLowerCase());
    const letterAt = index + 1 + space.length;
    if (masked[index] === "." && endsNoSentence) continue;
    if (space.includes("\n") && (BLANK_LINE.test(space) || isExempt(letterAt))) continue;
    add(index, index + found.length, letterAt);
  }
  return findings(
    "lower-case-start",
    masked,
    body,
    lapses.toSorted((one, other) => one.start - other.start),
  );
}

const BRACKETS = [
  ["(", ")", "bracket"],
  ["[", "]", "square bracket"],
  ["{", "}", "brace"],
] as const;

function findUnbalanced(masked: string, body: string): ProseFinding[] {
  const paragraphs = paragraphsOf(masked);
  const lapses = paragraphs.flatMap(({ start, text }, index) => {
    const count = (sign: string) => text.split(sign).length - 1;
    const problems: string[] = BRACKETS.flatMap(([opening, closing, name]) => {
      const open = count(opening) - count(closing);
      return open === 0
        ? []
        : open > 0
          ? `opens a ${name} it never closes`
          : `closes a ${name} it never opened`;
    });
    // A speech of several paragraphs opens each of them, and closes only the last.
    const goesOn = /^["“]/.test(paragraphs[index + 1]?.text ?? "");
    const open = count("“") - count("”");
    if (count('"') % 2 === 1 && !goesOn) problems.push("has an odd number of quotation marks");
    if (open < 0 || (open > 0 && !goesOn))
      problems.push("has an opening quotation mark without its closing one");
    if (problems.length === 0) return [];
    return {
      start,
      end: start + lengthOfFirstWords(text, 4),
      message: `This paragraph ${problems.join(" and ")}.`,
    };
  });
  return findings("unbalanced", masked, body, lapses);
}

function findRepeatedPunctuation(masked: string, body: string): ProseFinding[] {
  const lapses: Lapse[] = [];
  for (const { 0: marks, index } of masked.matchAll(/([,;:!?])\1+|\.{2,}/g)) {
    if (marks === "...") continue;
    const isLongEllipsis = marks.startsWith("....");
    lapses.push({
      start: runStart(masked, index, lapses.at(-1)?.end),
      end: index + marks.length,
      message: isLongEllipsis
        ? "More dots than an ellipsis needs."
        : `"${marks}" repeats a punctuation mark.`,
      fix: (phrase) => phrase.slice(0, -marks.length) + (isLongEllipsis ? "..." : marks[0]),
    });
  }
  return findings("repeated-punctuation", masked, body, lapses);
}

function findLongSentences(masked: string, body: string): ProseFinding[] {
  const lapses = paragraphsOf(masked)
    .flatMap(({ start, text }) => piecesOf(text, /[.!?…]["”’')\]*_]*\s/g, start))
    .flatMap(({ start, text }) => {
      // A dash that stands alone is no word.
      const words = text.split(/\s+/).filter((word) => !/^[-–—]+$/.test(word)).length;
      if (words <= LONGEST_SENTENCE) return [];
      return {
        start,
        end: start + lengthOfFirstWords(text, 5),
        message: `This sentence runs to ${words} words. A full stop somewhere would help.`,
      };
    });
  return findings("long-sentence", masked, body, lapses);
}

const CHECKS = [
  findDoubledWords,
  findDoubleSpaces,
  findLowerCaseStarts,
  findUnbalanced,
  findRepeatedPunctuation,
  findLongSentences,
];

/** Every lapse of a markdown text, in its order. */
export function checkProse(body: string): ProseFinding[] {
  const masked = maskNonProse(body);
  return CHECKS.flatMap((check) => check(masked, body)).toSorted((one, other) => one.start - other.start);
}
