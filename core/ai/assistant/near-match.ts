/**
 * How nearly a query stands somewhere in a text. Every question searches all names of the world several times; a general
 * search library took longer for that than reading the world from the disk does.
 */

/** The share of a query's characters that may be wrong, missing or too many. */
const THRESHOLD = 0.4;
/** One bit of a number stands for each character. */
const PIECE = 32;
/** Being part of a text is not quite being that text. */
const BEST_PARTIAL = 0.001;

/**
 * For texts in small letters: 0 for the query itself, up to 1 for the worst match, null for none. A long query is
 * matched in pieces, of which one must match.
 */
export function nearMatcher(query: string): (text: string) => number | null {
  const pieces = Array.from({ length: Math.ceil(query.length / PIECE) }, (_, place) => {
    const start = Math.max(0, Math.min(place * PIECE, query.length - PIECE));
    return pieceMatcher(query.slice(start, start + PIECE));
  });
  return (text) => {
    if (text === query) return 0;
    let sum = 0;
    for (const scoreIn of pieces) sum += scoreIn(text);
    return sum < pieces.length ? sum / pieces.length : null;
  };
}

/** The fewest edits that make the piece a part of the text, by Myers' bit vectors, as a share. 1 when there are too many. */
function pieceMatcher(piece: string): (text: string) => number {
  const placesOf = new Int32Array(0x10000);
  for (let at = 0; at < piece.length; at++) placesOf[piece.charCodeAt(at)]! |= 1 << at;
  const lastBit = 1 << (piece.length - 1);
  const allowed = Math.floor(piece.length * THRESHOLD);

  return (text) => {
    if (text.length < piece.length - allowed) return 1;
    // One column of the table of edit distances, kept as the rows at which it rises and those at which it falls.
    let rises = -1;
    let falls = 0;
    let edits = piece.length;
    let fewest = edits;
    for (let at = 0; at < text.length; at++) {
      const equal = placesOf[text.charCodeAt(at)]!;
      const unchanged = (((equal & rises) + rises) ^ rises) | equal | falls;
      const grew = falls | ~(unchanged | rises);
      const shrank = rises & unchanged;
      if (grew & lastBit) edits += 1;
      if (shrank & lastBit) edits -= 1;
      if (edits < fewest) fewest = edits;
      rises = (shrank << 1) | ~(unchanged | (grew << 1));
      falls = (grew << 1) & unchanged;
    }
    return fewest > allowed ? 1 : Math.max(BEST_PARTIAL, fewest / piece.length);
  };
}
