import { Marked, type Token } from "marked";

import { emphasisSearch } from "./emphasis-search.ts";

const reader = new Marked({ tokenizer: emphasisSearch });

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

function tokensOf(markdown: string): Token[] {
  try {
    return reader.lexer(markdown);
  } catch (error) {
    // Nested deeper than it can be read.
    if (error instanceof RangeError) return [];
    throw error;
  }
}
