/**
 * Where a quote goes on that keeps a passage from readers, be it by a spoiler level or by an audience. Whatever shows,
 * exports or shares a text asks here, and the editor too, so that all hide the same; in doubt they hide more.
 */
import { linesWithBlocks } from "./markdown-blocks.ts";
import { commentsIn } from "./markdown-comments.ts";

/** In a screenplay, a passage of one line stands behind a "!", or it would read as a transition. */
const QUOTED = /^\s*(?:!+\s*)?>/;
/** Also one in an item. */
const HOLDS_QUOTE = /^\s*(?:(?:[-*+]|\d+[.)])\s+)*>/;
/** Heading, code, item or a line across the page: no such line goes on with the words above it. */
const BEGINS_BLOCK =
  /^ {0,3}(?:#{1,6}(?:\s|$)|`{3,}[^`]*$|~{3}|[-*+](?:[ \t]|$)|\d{1,9}[.)](?:[ \t]|$)|([-*_])(?:[ \t]*\1){2,}[ \t]*$)/;
/** As markdown counts: a no-break space, as pasted text has, is a word, and so is a ">" that stands too far in. */
const HAS_WORDS = /[^ \t>]|^(?: {4}| {0,3}\t)[ \t]*>/;

/** A line of a text. One that ends within a comment goes on behind it, for no reader sees the break. */
export interface WrittenLine {
  /** Without its line break. */
  text: string;
  start: number;
  /** The same without comments, which is what tells whether somebody may read it. */
  words: string;
}

interface WrittenText {
  lines: readonly WrittenLine[];
  /** Whether a line is in a quote at all. */
  isQuoted: (index: number) => boolean;
  /** Whether a line belongs to the quote that the line above it is in. Markdown lets words go on without a ">". */
  continuesQuote: (index: number) => boolean;
}

export function readLines(text: string): WrittenText {
  const lines = linesOf(text);
  let starts: ReadonlySet<number> | undefined;
  function continuesQuote(index: number): boolean {
    const { words } = lines[index]!;
    const above = lines[index - 1]?.words ?? "";
    const beginsBlock = () => (starts ??= linesThatBeginBlocks(lines)).has(index);
    // A quote below a list is another one than that in its last item.
    if (QUOTED.test(words)) return above.startsWith(">") || !isQuoted(index - 1) || !beginsBlock();
    return HAS_WORDS.test(words) && HAS_WORDS.test(above) && !BEGINS_BLOCK.test(words) && !beginsBlock();
  }
  let quoted: boolean[] | undefined;
  function isQuoted(index: number): boolean {
    if (!quoted) {
      quoted = [];
      for (const [place, { words }] of lines.entries())
        quoted.push(HOLDS_QUOTE.test(words) || (quoted[place - 1] === true && continuesQuote(place)));
    }
    return quoted[index] === true;
  }
  return { lines, isQuoted, continuesQuote };
}

function linesOf(text: string): WrittenLine[] {
  const comments = commentsIn(text);
  const lines: WrittenLine[] = [];
  let start = 0;
  let from = 0;
  let words = "";
  let next = 0;
  // A line can also end as on the first Macs.
  for (const { 0: lineBreak, index } of text.matchAll(/\r\n|[\r\n]|$/g)) {
    for (let comment = comments[next]; comment && comment.start < index; comment = comments[(next += 1)]) {
      words += text.slice(from, comment.start);
      from = comment.end;
    }
    if (from > index) continue;
    lines.push({ text: text.slice(start, index), start, words: words + text.slice(from, index) });
    start = from = index + lineBreak.length;
    words = "";
  }
  return lines;
}

/**
 * Only the reader of markdown knows what stands below a table, code or a tag. A comment can part what joins without it, and
 * the other way round: a line begins a block only if it does so with them and without.
 */
function linesThatBeginBlocks(lines: readonly WrittenLine[]): ReadonlySet<number> {
  const begins = linesWithBlocks(lines.map(({ words }) => words).join("\n"));
  if (lines.every(({ text, words }) => text === words)) return begins;
  const written = lines.map(({ text }) => text.replaceAll(/\r\n?/g, "\n"));
  const beginsAsWritten = linesWithBlocks(written.join("\n"));
  let first = 0;
  return new Set(
    written.flatMap((text, index) => {
      const last = first + text.split("\n").length - 1;
      // A comment above the words of a line may have a line of its own.
      const place = lines[index]!.words.startsWith(text.slice(0, 1)) ? first : last;
      first = last + 1;
      return begins.has(index) && beginsAsWritten.has(place) ? [index] : [];
    }),
  );
}
