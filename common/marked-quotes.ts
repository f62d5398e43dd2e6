/**
 * Where a quote goes on that keeps a passage from readers, be it by a spoiler level or by an audience. Whatever shows,
 * exports or shares a text asks here, and the editor too, so that all hide the same; in doubt they hide more.
 */
import { commentsIn } from "./markdown-comments.ts";
import { type Piece, piecesByLine } from "./markdown-reader.ts";

/**
 * How a quote can begin that markdown does not know for one. In a screenplay, a passage of one line stands behind a "!", or
 * it would read as a transition, and editors of markdown may put a backslash before the sign.
 */
const OTHER_SIGN = /^(\s*)(?:!+\s*|\\)>/;

const IN_QUOTE = /^\s*(?:\[\^[^\s[\]]+\]:\s*)?>/;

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
  let read: readonly (Piece | undefined)[] | undefined;
  const pieceOf = (index: number) =>
    (read ??= piecesByLine(lines.map(({ words }) => words.replace(OTHER_SIGN, "$1>")).join("\n")))[index];
  return {
    lines,
    isQuoted: (index) => pieceOf(index)?.isQuote === true,
    continuesQuote(index) {
      const [above, piece] = [pieceOf(index - 1), pieceOf(index)];
      if (!above || !piece) return false;
      if (piece === above || above.isQuote) return piece === above;
      // Words that keep something back without a quote may mean the one right below them, and so may its lines where markdown
      // reads code, or more words of an item.
      return piece.isQuote || [index - 1, index].every((line) => IN_QUOTE.test(lines[line]!.words));
    },
  };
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
