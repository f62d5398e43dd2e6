/**
 * The one reader of markdown: for pages, for files that go out, and for the editor. What defines a link and what is a
 * footnote is said here and nowhere else.
 */
import { Lexer, Marked, type MarkedExtension, type Token, type Tokens, type TokensList } from "marked";

import { emphasisSearch } from "../../common/emphasis-search.ts";
import { withoutComments } from "../../common/markdown-comments.ts";

/** Where a link can lead. The last form is a file's name. */
const ADDRESS = String.raw`<[^<>\n]*>|[a-z][a-z\d+.-]*:\/\/\S+|(?:mailto|tel):\S+|#\S*|(?:www\.|\.{0,2}\/)\S+|\S*[\w)]\.(?:[a-z\d]{2,5}|[A-Z\d]{2,5})(?:[?#]\S*)?`;
const IS_ADDRESS = new RegExp(`^(?:${ADDRESS})$`);

/**
 * A line that tells where the links of a name lead, and that no reader sees: `[harbour]: https://merrow.org`. Without an
 * address it is what somebody wrote: `[Guard]: Halt!`.
 */
const DEFINITIONS = new RegExp(
  String.raw`^[ \t>]*\[(?!\^)(?:\\.|[^[\]\\])+\]:[ \t]*(?:\n[ \t>]*)?(?:${ADDRESS})(?:\s+(?:"[^"]*"|'[^']*'|\([^()]*\)))?[ \t]*$`,
  "gm",
);

export const withoutDefinitions = (markdown: string): string => markdown.replaceAll(DEFINITIONS, "");

export function markdownReader(own: MarkedExtension = {}): Marked {
  return new Marked(
    {
      tokenizer: {
        ...emphasisSearch,
        def(source) {
          const [, name = "^", address = ""] = this.rules.block.def.exec(source) ?? [];
          // False leaves it to the reader's own way.
          return name.startsWith("^") || !IS_ADDRESS.test(address) ? undefined : false;
        },
      },
    },
    own,
  );
}

/** Stands where the note belongs: `[^1]`. */
export interface FootnoteMark extends Tokens.Generic {
  type: "footnoteMark";
  label: string;
  /** Unless none has its label. */
  note?: Footnote;
}

/** `[^1]: Ibid.`, and what is indented below it. */
export interface Footnote extends Tokens.Generic {
  type: "footnote";
  label: string;
  tokens: Token[];
  /** From one, in the order of the marks; 0 until all of the text is read. */
  number: number;
  /** A note that no mark leads to is there to be read all the same. */
  hasMark: boolean;
}

const LABEL = String.raw`\[\^([^\s[\]]+)\]`;
const MARK = new RegExp(String.raw`^${LABEL}(?!\()`);
/** Any line that cannot belong to the words above it. */
const NEW_BLOCK = String.raw`[ \t]*(?:\n|$)| {0,3}(?:\[\^[^\s[\]]+\]:|#{1,6} |[>|]|[-+*] |\d+[.)] |\x60{3}|~{3}|-{3}|\*{3})`;
const NOTE = new RegExp(
  String.raw`^ {0,3}${LABEL}:[ \t]*([^\n]*(?:\n(?!${NEW_BLOCK})[^\n]+|(?:\n[ \t]*)*\n(?: {4}|\t)[^\n]*\S[^\n]*)*)`,
);
/** A line that ends a paragraph without a blank one. */
const END_OF_WORDS = String.raw`[ \t]*\n| {0,3}(?:#{1,6}\s|>|\x60{3,}[^\x60\n]*\n|~{3}|(?:[*_][ \t]*){3,}\n)`;
/** The lines of a paragraph down to a note that follows at once. */
const WORDS_ABOVE_NOTE = new RegExp(String.raw`^((?:[^\n]*\n(?!${END_OF_WORDS}))+?) {0,3}\[\^[^\s[\]]+\]:`);

const reader = markdownReader({
  // Each line break is one, as in the editor: poems are pasted with bare ones.
  breaks: true,
  extensions: [
    {
      name: "footnote",
      level: "block",
      start: (source) => {
        const words = WORDS_ABOVE_NOTE.exec(source)?.[1];
        return words === undefined ? undefined : words.length - 1;
      },
      tokenizer(source): Footnote | undefined {
        const [raw, label = "", text = ""] = NOTE.exec(source) ?? [];
        if (raw === undefined) return undefined;
        const tokens = this.lexer.blockTokens(text.replace(/^(?: {4}|\t)/gm, ""), []);
        return { type: "footnote", raw, label, tokens, number: 0, hasMark: false };
      },
    },
    {
      name: "footnoteMark",
      level: "inline",
      tokenizer(source): FootnoteMark | undefined {
        const [raw, label = ""] = MARK.exec(source) ?? [];
        return raw === undefined ? undefined : { type: "footnoteMark", raw, label };
      },
    },
  ],
});

/** Looking for a line break, the reader goes through a gap once for each of its spaces. */
const MOST_SPACES = 200;
const LONG_GAP = new RegExp(` {${MOST_SPACES},}`, "g");

/** The blocks of a text as its readers get it: without comments, and with the footnotes below all else. */
export function readMarkdown(markdown: string): Token[] {
  const text = withoutComments(markdown).replace(LONG_GAP, (gap) => gap.slice(0, MOST_SPACES));
  let tokens: TokensList;
  try {
    tokens = reader.lexer(text);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    // Nested deeper than markdown can be read. As a single paragraph, its words still can.
    return [{ type: "paragraph", raw: text, text, tokens: [{ type: "text", raw: text, text }] }];
  }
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
