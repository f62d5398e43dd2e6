/**
 * The one reader of markdown: for pages, for files that go out, for the editor, and for what is kept from readers. What
 * defines a link, what is a footnote and where a block ends is said here and nowhere else.
 */
import { Lexer, Marked, type MarkedExtension, type Token, type Tokens } from "marked";

import { DEFINITION, replaceAddressed } from "./address-links.ts";
import { emphasisSearch } from "./emphasis-search.ts";
import { WIKI_LINK } from "./wiki-links.ts";

/** Where a link can lead. The last form is a file's name. */
const ADDRESS = String.raw`<[^<>\n]*>|[a-z][a-z\d+.-]*:\/\/\S+|(?:mailto|tel):\S+|#\S*|(?:www\.|\.{0,2}\/)\S+|\S*[\w)]\.(?:[a-z\d]{2,5}|[A-Z\d]{2,5})(?:[?#]\S*)?`;
const IS_ADDRESS = new RegExp(`^(?:${ADDRESS})$`);

/**
 * A line that tells where the links of a name lead, and that no reader sees: `[harbour]: https://merrow.org`. Without an
 * address it is what somebody wrote: `[Guard]: Halt!`.
 */
const IS_DEFINITION = new RegExp(String.raw`^[^(<][^\]]*\]:[\s>]*(?:${ADDRESS})(?:\s|$)`);

const isDefinition = (line: string): boolean => IS_DEFINITION.test(line);

/** Such lines, for a part of the text that stands without them. */
export function definitionsIn(markdown: string): string[] {
  if (!markdown.includes("]:")) return [];
  const lines = Array.from(markdown.matchAll(DEFINITION), ([line]) => line).filter(isDefinition);
  return lines.map((line) => line.slice(line.indexOf("[")).replace(/\n[ \t>]*/, " "));
}

/** Of the links that such lines are for, the words stay. */
export function withoutDefinitions(markdown: string): string {
  if (!markdown.includes("]:")) return markdown;
  return replaceAddressed(markdown, isDefinition, (_address, words, isPicture) => (isPicture ? "" : words));
}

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

/** What a page knows besides. */
export const pageMarkdown: MarkedExtension = {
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
};

const LINK_HERE = new RegExp(`^${WIKI_LINK.source}`);

const blockReader = markdownReader(pageMarkdown).use({
  extensions: [
    {
      // Or a back tick in one link would begin code that ends in the next.
      name: "wikiLink",
      level: "inline",
      tokenizer(source) {
        const raw = LINK_HERE.exec(source)?.[0];
        return raw === undefined ? undefined : { type: "wikiLink", raw };
      },
    },
  ],
});

/** The outermost blocks of a text, as far as they can be traced back to their places in it. Line breaks are `\n`. */
export function topLevelBlocks(markdown: string): { start: number; token: Token }[] {
  const blocks: { start: number; token: Token }[] = [];
  let start = 0;
  for (const token of unlessTooDeep(() => blockReader.lexer(markdown)) ?? []) {
    if (!markdown.startsWith(token.raw, start)) break;
    blocks.push({ start, token });
    start += token.raw.length;
  }
  return blocks;
}

/** A quote with all that is in it, or else a block that holds no others. */
export interface Piece {
  isQuote: boolean;
}

const withoutFootnotes = markdownReader();

/** The piece of a text that each of its lines is in. Blank lines between two are in none. */
export function piecesByLine(markdown: string): readonly (Piece | undefined)[] {
  const pieces = readPieces(markdown, blockReader);
  if (!markdown.includes("[^")) return pieces;
  // Below a note in a quote, the editor reads on in the quote, since to it a note is words.
  const others = readPieces(markdown, withoutFootnotes);
  for (const [line, other] of others.entries()) {
    const above = pieces[line - 1];
    if (above?.isQuote && other?.isQuote && other === others[line - 1]) pieces[line] = above;
  }
  return pieces;
}

function readPieces(markdown: string, { defaults }: Marked): (Piece | undefined)[] {
  const pieces = Array.from<Piece | undefined>({ length: lineBreaksIn(markdown) + 1 });
  const tokens = unlessTooDeep(() => new Lexer(defaults).blockTokens(markdown, []));
  // In doubt, all belongs together.
  if (!tokens) return pieces.fill({ isQuote: true });
  addPieces(tokens, 0, pieces);
  return pieces;
}

function addPieces(tokens: readonly Token[], first: number, pieces: (Piece | undefined)[]): void {
  let line = first;
  for (const token of tokens) {
    const { type, raw } = token;
    if (type === "footnote") addPieces((token as Footnote).tokens, line, pieces);
    else if (type === "list") {
      let below = line;
      for (const item of (token as Tokens.List).items) {
        addPieces(item.tokens, below, pieces);
        below += lineBreaksIn(item.raw);
      }
    } else if (type !== "space")
      pieces.fill(
        { isQuote: type === "blockquote" },
        line,
        line + lineBreaksIn(raw.replace(/(?<!\n)\n+$/, "")) + 1,
      );
    line += lineBreaksIn(raw);
  }
}

const lineBreaksIn = (text: string): number => text.split("\n").length - 1;

/** Undefined for a text that is nested deeper than it can be read. */
export function unlessTooDeep<Read>(read: () => Read): Read | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}
