/** Finding, among all names of a world, those that are nearly the same as a given one. */

import { groupBy } from "../../../../common/groups.ts";
import { editDistance, similarityOf } from "./naming.ts";

/** Names that begin alike, those of one length together. */
interface Shelf<Row> {
  rows: Row[];
  characters: string[][];
  /** One bit for each character that occurs in a name; all characters share the 32 bits. */
  letters: Int32Array;
  /** Where the names of each length begin. */
  startOfLength: number[];
}

/**
 * Compares each name asked for with thousands of others, so what tells most of them apart costs next to nothing: their
 * lengths and the letters they are made of.
 */
export class SimilarNames<Row> {
  readonly #shelves: ReadonlyMap<string, Shelf<Row>>;

  /** Names are only ever alike when their normalised forms begin with the same character. */
  constructor(rows: readonly Row[], nameOf: (row: Row) => { text: string; normalised: string }) {
    const byStart = groupBy(
      rows.map((row) => ({ row, ...nameOf(row) })),
      ({ normalised }) => firstCharacter(normalised),
    );
    this.#shelves = new Map([...byStart].map(([start, names]) => [start, shelve(names)]));
  }

  /** The rows whose name is at least as similar as the threshold, from 0 to 1, says. */
  find(text: string, normalised: string, threshold: number): Row[] {
    const shelf = this.#shelves.get(firstCharacter(normalised));
    if (!shelf) return [];
    const { rows, characters, letters, startOfLength } = shelf;
    const wanted = Array.from(text);
    const wantedLetters = lettersOf(wanted);
    const found: Row[] = [];
    for (let length = 0; length < startOfLength.length - 1; length += 1) {
      // How many edits the threshold lets pass. The small extra is for rounding.
      const limit = Math.floor((1 - threshold) * Math.max(length, wanted.length) + 1e-9);
      if (Math.abs(length - wanted.length) > limit) continue;
      for (let place = startOfLength[length]!; place < startOfLength[length + 1]!; place += 1) {
        // One edit changes two letters at most.
        if (countBits(letters[place]! ^ wantedLetters) > 2 * limit) continue;
        const distance = editDistance(wanted, characters[place]!, limit);
        if (distance === Infinity || similarityOf(distance, wanted, characters[place]!) < threshold) continue;
        found.push(rows[place]!);
      }
    }
    return found;
  }
}

function shelve<Row>(names: readonly { row: Row; text: string }[]): Shelf<Row> {
  const sorted = names
    .map(({ row, text }) => ({ row, characters: Array.from(text) }))
    .toSorted((a, b) => a.characters.length - b.characters.length);
  const startOfLength: number[] = [];
  sorted.forEach(({ characters }, place) => {
    while (startOfLength.length <= characters.length) startOfLength.push(place);
  });
  startOfLength.push(sorted.length);
  return {
    rows: sorted.map(({ row }) => row),
    characters: sorted.map(({ characters }) => characters),
    letters: Int32Array.from(sorted, ({ characters }) => lettersOf(characters)),
    startOfLength,
  };
}

function lettersOf(characters: readonly string[]): number {
  return characters.reduce((bits, character) => bits | (1 << (character.codePointAt(0)! & 31)), 0);
}

/** Adds neighbouring bits up in pairs, then the pairs, then the fours. */
function countBits(bits: number): number {
  const pairs = bits - ((bits >>> 1) & 0x55555555);
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333);
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24;
}

function firstCharacter(text: string): string {
  return String.fromCodePoint(text.codePointAt(0) ?? 0);
}
