/*
 * Holds the bit-vector matcher against a slow, plain table of edit distances on 600 generated
 * pairs, then tries a query that is too long for one piece.
 */
import { expect, test } from "vitest";
import { nearMatcher } from "./near-match.ts";

/** The plain table of edit distances, in which a match may begin and end anywhere in the text. */
function fewestEdits(query: string, text: string): number {
  // Zeros in the first row let a match begin at any column for free, and the minimum of the last
  // row lets it end at any column.
  let row = Array.from({ length: text.length + 1 }, () => 0);
  for (let at = 0; at < query.length; at++) {
    const next = [at + 1];
    for (let column = 0; column < text.length; column++) {
      next.push(
        Math.min(row[column]! + Number(query[at] !== text[column]), row[column + 1]! + 1, next[column]! + 1),
      );
    }
    row = next;
  }
  return Math.min(...row);
}

test("agrees with the plain table for queries of every length up to a whole piece", () => {
  // A fixed seed gives the same words on each run, so a failing pair comes back.
  let seed = 7;
  const below = (limit: number) => (seed = (seed * 48_271) % 0x7fff_ffff) % limit;
  const word = (length: number) => Array.from({ length }, () => "abж"[below(3)]).join("");
  for (let run = 0; run < 600; run++) {
    const [query, text] = [word(1 + below(32)), word(below(40))];
    const share = fewestEdits(query, text) / query.length;
    // For five characters, two edits make a share of 0.4 and still match, while three make 0.6 and
    // give null.
    const expected = text === query ? 0 : share > 0.4 ? null : Math.max(share, 0.001);
    expect(nearMatcher(query)(text), `${query} in ${text}`).toBe(expected);
  }
});

test("a long query matches when one of its pieces does", () => {
  // These 66 characters make three pieces, the last one moved back to start at 34. It begins with
  // "t the drowned", so the first text lacks only two of its 32 characters.
  const match = nearMatcher("could somebody please tell me about the drowned goose of old fenny");
  expect([match("the drowned goose of old fenny"), match("the chalk office of old wrackham")]).toEqual([
    expect.any(Number),
    null,
  ]);
});
