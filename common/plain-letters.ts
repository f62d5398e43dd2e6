/** Letters of their own, which do not come apart into a letter and a mark. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ð: "d",
  þ: "th",
  æ: "ae",
  ø: "o",
  œ: "oe",
  ß: "ss",
  đ: "d",
  ł: "l",
  ı: "i",
};

/** Small letters in, small letters out. */
export function withPlainLetters(text: string): string {
  return text.replace(/[ðþæøœßđłı]/g, (letter) => PLAIN_LETTERS[letter]!);
}
