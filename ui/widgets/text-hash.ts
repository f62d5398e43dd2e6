/** A small stable number for a text, to choose one of a few looks. Never for anything that is stored. */
export function hashOfText(text: string): number {
  let hash = 0;
  for (const letter of text) hash = (hash * 31 + (letter.codePointAt(0) ?? 0)) >>> 0;
  return hash;
}
