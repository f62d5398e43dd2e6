/** Whether a text has all words of another, in their order, with others between them. */
export function holdsWordsOf(text: string, part: string): boolean {
  const wordsOf = (whole: string): string[] => whole.match(/[\p{L}\p{N}]+/gu) ?? [];
  const words = wordsOf(text);
  let at = 0;
  return wordsOf(part).every((word) => (at = words.indexOf(word, at) + 1) > 0);
}
