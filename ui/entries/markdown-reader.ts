/** Markdown as its readers get it. What it consists of, `common/markdown-reader.ts` says. */
import { Lexer, type Token, type TokensList } from "marked";

import { withoutComments } from "../../common/markdown-comments.ts";
import {
  type Footnote,
  type FootnoteMark,
  markdownReader,
  pageMarkdown,
  unlessTooDeep,
} from "../../common/markdown-reader.ts";

export { markdownReader };
export type { Footnote, FootnoteMark };

const reader = markdownReader(pageMarkdown);

/** Looking for a line break, the reader goes through a gap once for each of its spaces. */
const MOST_SPACES = 200;
const LONG_GAP = new RegExp(` {${MOST_SPACES},}`, "g");

/** The blocks of a text without comments, and with the footnotes below all else. */
export function readMarkdown(markdown: string): Token[] {
  const text = withoutComments(markdown).replace(LONG_GAP, (gap) => gap.slice(0, MOST_SPACES));
  const tokens = unlessTooDeep(() => reader.lexer(text));
  // As a single paragraph, its words can still be read.
  if (!tokens) return [{ type: "paragraph", raw: text, text, tokens: [{ type: "text", raw: text, text }] }];
  return text.includes("[^") ? withFootnotesLast(tokens) : tokens;
}

function withFootnotesLast(tokens: TokensList): Token[] {
  const notes: Footnote[] = [];
  const marks: FootnoteMark[] = [];
  void reader.walkTokens(tokens, (token) => {
    if (isFootnote(token)) notes.push(token);
    if (token.type === "footnoteMark") marks.push(token as FootnoteMark);
  });
  // Of two notes with one label, the marks mean the first.
  const byLabel = new Map(notes.toReversed().map((note) => [note.label, note]));
  let count = 0;
  for (const mark of marks) {
    const note = byLabel.get(mark.label);
    if (!note) continue;
    mark.note = note;
    note.hasMark = true;
    note.number ||= ++count;
  }
  for (const note of notes) note.number ||= ++count;
  const [below, above] = [tokens.filter(isFootnote), tokens.filter((token) => !isFootnote(token))];
  return [...above, ...below.toSorted((one, other) => one.number - other.number)];
}

const isFootnote = (token: Token): token is Footnote => token.type === "footnote";

export const readInlineMarkdown = (text: string): Token[] => Lexer.lexInline(text, reader.defaults);
