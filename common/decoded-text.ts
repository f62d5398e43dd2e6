// Both sides have it; the type libraries of `common/` do not know it.
declare const TextDecoder: new (
  encoding: string,
  options?: { fatal: boolean },
) => { decode(bytes: Uint8Array): string };

const BEYOND_LATIN_1 = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008DŽ\u008F\u0090‘’“”•–—˜™š›œ\u009DžŸ";

/**
 * The text of a file that another program wrote. Only for reading into something new: a file of the world is UTF-8, and
 * a save that was built on a guess would change what it holds.
 */
export function decodedText(bytes: Uint8Array): string {
  // Excel's "Unicode text" says by its first two bytes what it is.
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    const text = new TextDecoder("utf-8").decode(bytes);
    // A few damaged letters among many sound ones: it is UTF-8 all the same.
    if (countOf(text, /[^\0-\u007F\uFFFD]/g) > countOf(text, /\uFFFD/g)) return text;
    // Some versions of Node.js take this encoding for Latin-1, which has control characters in these places.
    return new TextDecoder("windows-1252")
      .decode(bytes)
      .replace(/[\u0080-\u009F]/g, (sign) => BEYOND_LATIN_1[sign.charCodeAt(0) - 0x80]!);
  }
}

const countOf = (text: string, sign: RegExp): number => text.match(sign)?.length ?? 0;
