/** Cuts a text into the passages that are read one at a time. Each is an exact piece of the text. */
import { splitTextBlocks } from "./text-blocks.ts";

export interface Passage {
  /** From 0. */
  index: number;
  text: string;
  startOffset: number;
}

export interface ChunkPlan {
  chunks: Passage[];
  /** The text goes on after the last passage. */
  truncated: boolean;
  includedWords: number;
  totalWords: number;
}

export interface ChunkPlanSetting {
  /** A passage ends with the block that brings it to this many words. */
  targetWords?: number;
  maxWords?: number;
}

const MAX_PASSAGES = 80;

interface Span {
  start: number;
  end: number;
  words: number;
}

export function planPassages(
  text: string,
  { targetWords = 1200, maxWords = 1600 }: ChunkPlanSetting = {},
): ChunkPlan {
  const spans: Span[] = [];
  for (const block of splitTextBlocks(text)) {
    for (const piece of piecesOf(text, block, Math.min(targetWords, maxWords), maxWords)) {
      const last = spans.at(-1);
      if (last && last.words < targetWords && last.words + piece.words <= maxWords) {
        last.end = piece.end;
        last.words += piece.words;
      } else spans.push(piece);
    }
  }
  const included = spans.slice(0, MAX_PASSAGES);
  return {
    chunks: included.map(({ start, end }, index) => ({
      index,
      text: text.slice(start, end),
      startOffset: start,
    })),
    truncated: spans.length > MAX_PASSAGES,
    includedWords: wordsIn(included),
    totalWords: wordsIn(spans),
  };
}

const wordsIn = (spans: readonly Span[]): number => spans.reduce((sum, { words }) => sum + words, 0);

/** Scripts that put no space between words would make one endless word, so a few of their signs count as one. */
const WORD = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]{1,2}[。！？、]?|\S{1,40}/gu;
const SENTENCE_END = /[.!?。！？]["'”’)]*$/;

/** The block whole, or, when no passage could hold it, in pieces that end with a sentence where they can. */
function piecesOf(
  text: string,
  { start, end }: Omit<Span, "words">,
  targetWords: number,
  maxWords: number,
): Span[] {
  const pieces: Span[] = [];
  let open: Span | undefined;
  for (const { 0: word, index } of text.slice(start, end).matchAll(WORD)) {
    if (!open) pieces.push((open = { start: start + index, end, words: 0 }));
    open.end = start + index + word.length;
    open.words += 1;
    if (open.words >= maxWords || (open.words >= targetWords && SENTENCE_END.test(word))) open = undefined;
  }
  const words = wordsIn(pieces);
  return words <= maxWords ? [{ start, end, words }] : pieces;
}
