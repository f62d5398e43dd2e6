/** Covers what in a markdown text is not prose, character for character, so that offsets mean the same in both. */

/** No letter, and no space. Beyond the first 256 characters, it would make every search in a plain text twice as slow. */
export const MASK = "\u007F";

const NOT_PROSE: readonly RegExp[] = [
  /```[^]*?(?:```|$)/g,
  /`[^`\n]*`/g,
  // None goes on where another one begins: in a stranger's text, ten thousand beginnings can stand in a row.
  /\[\[[^[\]\n]*\]\]/g,
  /\{\{[^{}\n]*\}\}/g,
  /!\[[^[\]\n]*\]\((?:[^()\n]|\([^()\n]*\))*\)/g,
  /\bhttps?:\/\/[^\s)\]>"']*/g,
  /<[^<>\n]+>/g,
  // What begins a heading, an item of a list or a quotation.
  /^[ \t]*(?:#{1,6}[ \t]|[-*+][ \t]|\d+[.)][ \t]|>[ \t]?)/gm,
  // The rows of a table, and rules.
  /^[ \t]*\|.*/gm,
  /^[ \t]*[-*_]{3,}[ \t]*$/gm,
];
const MARKDOWN_LINK = /\[([^[\]\n]*)\]\((?:[^()\n]|\([^()\n]*\))*\)/g;

export function maskNonProse(body: string): string {
  const stretches = NOT_PROSE.flatMap((pattern) =>
    [...body.matchAll(pattern)].map(({ 0: found, index }) => [index, index + found.length] as const),
  );
  for (const { 0: link, 1: words = "", index } of body.matchAll(MARKDOWN_LINK)) {
    stretches.push([index, index + 1], [index + 1 + words.length, index + link.length]);
  }
  let masked = "";
  for (const [start, end] of stretches.toSorted(([one], [other]) => one - other)) {
    const from = Math.max(start, masked.length);
    // Line breaks stay, so that a block of code still parts the paragraphs around it.
    if (end > from) masked += body.slice(masked.length, from) + body.slice(from, end).replace(/[^\n]/g, MASK);
  }
  return masked + body.slice(masked.length);
}
