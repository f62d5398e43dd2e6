/**
 * What of a document readers do not get. The rules that judge a text judge its blocks too, so that the editor shades and
 * guards whatever a page, an export or a player's copy leaves out.
 */
import type { Node } from "@tiptap/pm/model";

import { judge, type Verdict } from "../../../common/kept-passages.ts";
import { SPOILER_LEVELS, type SpoilerLevel } from "../../store/rules/spoilers.ts";

export interface Line {
  /** Counted from the place before the block that holds it. */
  from: number;
  to: number;
  /** What hides it, as it is written; null for a line that everybody reads. */
  marker: string | null;
  /** How long the marker is that hides it from its start on, with the white space after it. */
  markerLength: number;
}

/** Most texts keep nothing back, and need no judge. */
export const MAY_KEEP = /\[\s*(?:spoiler|audience)\s*:/i;
/** In a screenplay, the sign of a quote is a part of the text. */
const MARKER = /^[^\p{L}[]*\[(?:spoiler:\w+|audience:[^\]]+)\\?\]\s*/iu;

const NONE: readonly Line[] = [];
const known = new WeakMap<Node, readonly Line[]>();

/** The lines of one of a document's own blocks; none when it keeps nothing back. Asked of every block at every key. */
export function linesOf(block: Node): readonly Line[] {
  let lines = known.get(block);
  if (!lines) known.set(block, (lines = judged(block)));
  return lines;
}

/** The lines of all blocks that a range touches, by their places in the document. */
export function linesIn(document: Node, from: number, to: number): readonly Line[] {
  const lines: Line[] = [];
  let end = 0;
  for (const block of document.children) {
    const at = end;
    end += block.nodeSize;
    if (end < from) continue;
    if (at > to) break;
    const own = MAY_KEEP.test(block.textContent)
      ? linesOf(block)
      : judgeLines([...writtenLines(block, 0, "")]);
    lines.push(...own.map((line) => ({ ...line, from: at + line.from, to: at + line.to })));
  }
  return lines;
}

/** The line that a place of the document is in, if readers do not get it. */
export function keptLineAt(document: Node, place: number): Line | undefined {
  const $place = document.resolve(place);
  if ($place.depth === 0) return undefined;
  const inside = place - $place.before(1);
  return linesOf($place.node(1)).find(
    ({ from, to, marker }) => marker !== null && from <= inside && inside <= to,
  );
}

/** How secret the passage is that a place of the document is in. */
export function levelAt(document: Node, place: number): SpoilerLevel {
  const marker = keptLineAt(document, place)?.marker;
  if (marker === undefined) return "public";
  return SPOILER_LEVELS.find((level) => marker === `[spoiler:${level}]`) ?? "hidden";
}

function judged(block: Node): readonly Line[] {
  return MAY_KEEP.test(block.textContent) ? judgeLines([...writtenLines(block, 0, "")]) : NONE;
}

function judgeLines(written: readonly WrittenLine[]): Line[] {
  const verdictAt = judge(written.map((line) => line.sign + line.words).join("\n"));
  let start = 0;
  return written.flatMap(({ sign, words, from }) => {
    const verdict = verdictAt(start);
    start += sign.length + words.length + 1;
    return from === null ? [] : [judgedLine(words, from, verdict)];
  });
}

export const judgedLine = (words: string, from: number, { marker, opens }: Verdict): Line => ({
  from,
  to: from + words.length,
  marker,
  markerLength: opens ? (MARKER.exec(words)?.[0].length ?? 0) : 0,
});

interface WrittenLine {
  /** Tells which quotes the line is in. */
  sign: string;
  words: string;
  /** Null for one between two blocks. */
  from: number | null;
}

function* writtenLines(block: Node, at: number, sign: string): Generator<WrittenLine> {
  if (block.isTextblock) {
    let from = at + 1;
    let lineSign = block.type.name === "heading" ? `${sign}# ` : sign;
    const isFenced = block.type.name === "codeBlock";
    if (isFenced) {
      yield { sign, words: FENCE, from: null };
      lineSign = belowFirst(sign);
    }
    for (const words of wordsOf(block).split("\n")) {
      yield { sign: lineSign, words, from };
      from += words.length + 1;
      // Nor are empty lines above the first words.
      if (words.trim() !== "") lineSign = belowFirst(sign);
    }
    if (isFenced) yield { sign: lineSign, words: FENCE, from: null };
    return;
  }
  const inner = sign + (SIGNS[block.type.name] ?? "");
  const children: [Node, number][] = [];
  block.forEach((child, offset) => void children.push([child, at + 1 + offset]));
  let next = inner;
  for (const [child, place] of children) {
    yield* writtenLines(child, place, next);
    yield { sign: belowFirst(inner), words: "", from: null };
    // An item begins with a paragraph, and an empty one is not written.
    if (!child.isTextblock || child.content.size > 0) next = belowFirst(inner);
  }
}

/** Only the first words of an item stand behind its sign. */
const belowFirst = (sign: string): string => sign.replaceAll("-", " ");

const SIGNS: Readonly<Record<string, string>> = { blockquote: "> ", listItem: "- " };
/** Longer than any in the code. */
const FENCE = "`".repeat(40);
const NO_SIGN = "\ufffc";

/**
 * What gets a backslash in the text, and a marker with it is none: a backslash itself, and the sign of a block that is mere
 * letters. Only behind a single ">" the marker hides all the same.
 */
const ESCAPED = /\\(?=[[\]>])|(?!>[ \t]*\[)[-+*#>\d](?<=^[ \t]*.)(?=[^\p{L}[\n]*\[)/gmu;

/** As long as in the document, and without signs that are none there. */
function wordsOf(block: Node): string {
  // A heading is written on one line.
  const lineBreak = block.type.name === "heading" ? " " : "\n";
  const parts = block.children.map(({ type, marks, text }) => {
    if (text === undefined) return type.name === "hardBreak" ? lineBreak : NO_SIGN;
    if (marks.every((mark) => mark.type.name === "markdownText")) return text;
    // Behind a sign of emphasis, no marker is the first of its line, and one with such a sign in it is none.
    return text
      .replaceAll(marks.some((mark) => mark.type.name === "code") ? /[<[]/g : "[", NO_SIGN)
      .replace(/^(\s*)[^\s<]/, `$1${NO_SIGN}`);
  });
  const words = parts.join("");
  if (block.type.name === "markdownBlock") return words;
  // A comment that is typed counts once it is whole.
  const lastEnd = block.type.spec.code ? -1 : words.lastIndexOf("-->");
  const written = block.type.spec.code ? words : words.replace(ESCAPED, NO_SIGN);
  return written.replaceAll("<!--", (sign, place: number) => (place > lastEnd ? `${NO_SIGN}!--` : sign));
}
