/**
 * Finds a word in a text although some letters are wrong, missing or too many (Wu and Manber's bit-parallel search). It
 * looks at 10,000 entries in a few milliseconds, so a list can follow every key press.
 */

/** Longer queries are compared by their beginning: a number holds one bit for each letter. */
const LONGEST = 30;

export interface FuzzyPattern {
  text: string;
  /** For each letter, the places where the pattern has it. */
  places: ReadonlyMap<string, number>;
  mostErrors: number;
  letters: number;
}

/** One bit for each letter that a text has; a quick way to see that two texts have too little in common. */
export function lettersOf(text: string): number {
  let letters = 0;
  for (let at = 0; at < text.length; at += 1) letters |= 1 << (text.charCodeAt(at) & 31);
  return letters;
}

function countBits(bits: number): number {
  let count = 0;
  for (let rest = bits; rest !== 0; rest &= rest - 1) count += 1;
  return count;
}

/** `tolerance` is the share of the letters that may be wrong. */
export function fuzzyPattern(query: string, tolerance: number): FuzzyPattern {
  const text = query.slice(0, LONGEST);
  const places = new Map<string, number>();
  for (let place = 0; place < text.length; place += 1) {
    places.set(text[place]!, (places.get(text[place]!) ?? 0) | (1 << place));
  }
  return { text, places, mostErrors: Math.floor(text.length * tolerance), letters: lettersOf(text) };
}

/**
 * The share of wrong letters in the best match anywhere in the text, or null when there is none. `letters` are those of
 * the text.
 */
export function wrongShare(pattern: FuzzyPattern, text: string, letters = lettersOf(text)): number | null {
  const { text: wanted, places, mostErrors } = pattern;
  // Each letter that the text lacks is a mistake.
  if (countBits(pattern.letters & ~letters) > mostErrors) return null;
  if (text.includes(wanted)) return 0;
  if (mostErrors === 0 || text.length < wanted.length - mostErrors) return null;
  const found = 1 << (wanted.length - 1);
  // After each letter, bit `i` of `ends[n]` says: the first i + 1 letters match up to here with n errors.
  const ends = Array.from({ length: mostErrors + 1 }, (_, errors) => (1 << errors) - 1);
  let best = mostErrors + 1;
  for (let at = 0; at < text.length && best > 1; at += 1) {
    const here = places.get(text[at]!) ?? 0;
    let before = ends[0]!;
    ends[0] = ((before << 1) | 1) & here;
    for (let errors = 1; errors < best; errors += 1) {
      const old = ends[errors]!;
      ends[errors] = (((old << 1) | 1) & here) | before | (before << 1) | (ends[errors - 1]! << 1) | 1;
      before = old;
      if (ends[errors]! & found) best = errors;
    }
  }
  return best > mostErrors ? null : best / wanted.length;
}
