import type { Node } from "@tiptap/pm/model";

export interface FoundPhrase {
  phrase: string;
  from: number;
  to: number;
}

/**
 * Finds phrases in the texts of a document, in its order. What was found in a block is kept as long as the block stays
 * the same, because this runs at every key press.
 */
export function phraseSearch(phrases: readonly string[]): (document: Node) => FoundPhrase[] {
  const known = new WeakMap<Node, readonly FoundPhrase[]>();
  return (document) => {
    const found: FoundPhrase[] = [];
    if (phrases.length === 0) return found;
    document.forEach((block, offset) => {
      let inBlock = known.get(block);
      if (!inBlock) known.set(block, (inBlock = phrasesIn(block, phrases)));
      for (const { phrase, from, to } of inBlock)
        found.push({ phrase, from: from + offset, to: to + offset });
    });
    return found;
  };
}

/** Places are counted from the block's own start. */
function phrasesIn(block: Node, phrases: readonly string[]): FoundPhrase[] {
  const found: FoundPhrase[] = [];
  block.descendants((node, position) => {
    const text = node.text ?? "";
    for (const phrase of node.isText ? phrases : []) {
      for (let at = text.indexOf(phrase); at >= 0; at = text.indexOf(phrase, at + phrase.length)) {
        const from = position + 1 + at;
        found.push({ phrase, from, to: from + phrase.length });
      }
    }
  });
  return found;
}
