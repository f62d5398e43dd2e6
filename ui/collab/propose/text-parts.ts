/** What a text consists of, for whoever lays two versions of it side by side. */
import { taggedPassages } from "../../../common/kept-passages.ts";
import { commentsIn } from "../../../common/markdown-comments.ts";
import { spoilerBlocks } from "../../../common/spoilers.ts";

/** A sentence or a hidden passage. */
export interface Part {
  text: string;
  words: readonly string[];
  /** All between it and the part above: line breaks, and the signs that its own line begins with. */
  above: string;
  isHidden: boolean;
  place: number;
}

const CODE = /^[ \t>*+-]*(`{3,}|~{3,})[^\n]*(?:\n(?![ \t>]*\1)[^\n]*)*(?:\n[^\n]*)?/gm;
/** Between two lines, with the signs of the lower one, or between two sentences of one line. */
const GAP =
  /(?<!\s)\s*\n[\s>]*(?:(?:[-*+]|#{1,6}|\d+[.)])[ \t]+[\s>]*)*|(?<=[.!?…]["'”’»)\]*_]{0,4})[ \t]+(?=\S)|(?<=[。！？])(?=[^\s。！？」』”’）])/g;

export function partsOf(written: string): Part[] {
  if (written.trim() === "") return [];
  const text = `\n\n${written.trim()}`;
  const hidden = [...spoilerBlocks(text), ...taggedPassages(text)];
  // The end of a block that is hidden whole would begin another one.
  const code = Array.from(sealed(text, hidden).matchAll(CODE), ({ 0: { length }, index }) => ({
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

export const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** The text as if each of these were one long word. */
function sealed(text: string, passages: readonly { start: number; end: number }[]): string {
  let words = "";
  for (const { start, end } of passages.toSorted((one, other) => one.start - other.start)) {
    words += text.slice(words.length, start);
    words += "x".repeat(Math.max(0, end - words.length));
  }
  return words + text.slice(words.length);
}

/** Null for what is open, and for a passage that is written in another way than most. */
export function openPassage(text: string): { marker: string; words: string } | null {
  const [, marker = "", lines = ""] = /^> (\[\w+:[^\]]+\]) ?([^]*)$/.exec(text) ?? [];
  const words = lines.replaceAll(/\n> ?/g, "\n");
  return hidden(words, marker) === text ? { marker, words } : null;
}

export const hidden = (words: string, marker: string) =>
  quoted(/^(?:\n|$)/.test(words) ? marker + words : `${marker} ${words}`);

/** Two blanks at the end of a line are a line break. */
export const quoted = (text: string) =>
  text.replaceAll(/^.*$/gm, (line) => (line.trim() === "" ? ">" : `> ${line}`));
