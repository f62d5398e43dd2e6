import { Marked, type Token, type Tokens } from "marked";

import { emphasisSearch } from "./emphasis-search.ts";
import { WIKI_LINK } from "./wiki-links.ts";

const LINK_HERE = new RegExp(`^${WIKI_LINK.source}`);

const reader = new Marked({
  tokenizer: emphasisSearch,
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
  for (const token of tokensOf(markdown)) {
    if (!markdown.startsWith(token.raw, start)) break;
    blocks.push({ start, token });
    start += token.raw.length;
  }
  return blocks;
}

/** The lines, from 0, at which a block begins that is in no quote. Items have such blocks too. */
export function linesWithBlocks(markdown: string): ReadonlySet<number> {
  const begins = new Set<number>();
  let line = 0;
  let place = 0;
  for (const { start, token } of topLevelBlocks(markdown)) {
    line += lineBreaksIn(markdown.slice(place, start));
    place = start;
    addBlocks([token], line, begins);
  }
  return begins;
}

function addBlocks(tokens: readonly Token[], first: number, begins: Set<number>): void {
  let line = first;
  for (const token of tokens) {
    if (token.type !== "space") begins.add(line);
    if (token.type === "list") {
      let below = line;
      for (const item of (token as Tokens.List).items) {
        addBlocks(item.tokens, below, begins);
        below += lineBreaksIn(item.raw);
      }
    }
    line += lineBreaksIn(token.raw);
  }
}

const lineBreaksIn = (text: string): number => text.split("\n").length - 1;

function tokensOf(markdown: string): Token[] {
  try {
    return reader.lexer(markdown);
  } catch (error) {
    // Nested deeper than it can be read.
    if (error instanceof RangeError) return [];
    throw error;
  }
}
