/*
 * Holds the plain reader to the full reader's answers. A generator dumps random mappings with the
 * writer and damages them by up to three edits; for each text that the plain reader takes, both
 * values must be strictly equal, while a refusal is no failure. The second test demands that an
 * undamaged entry head is taken.
 */
import { expect, test } from "vitest";
import { yamlCompat } from "./yaml.ts";
import { readPlainYaml } from "./yaml-plain-reader.ts";

const KEYS = ["name", "tags", "field_1", "y", "n", "null"];
const VALUES = [
  "Hesper Sallow",
  "Zoë, 海 and it's: odd",
  "🗺️",
  "12",
  "2024-05-01",
  "0412.png",
  "60bc5e47-0d1e-4f55-9a3b-1c2d3e4f5a6b",
  "",
  "two\nlines",
  "long ".repeat(30).trim(),
  1204,
  -1.5,
  true,
  null,
];
const SIGNS = [
  " ",
  "  ",
  "\n",
  "\n  ",
  "\n\n",
  "- ",
  ":",
  ": ",
  " #",
  "'",
  '"',
  "\\",
  "\t",
  "\r",
  "|",
  "[",
  "&",
  "\uFEFF",
  "\uD83D",
];

/** Texts as the writer lays them out, most of them damaged in a place or two, as by a hand in an editor. */
function* texts(count: number): Generator<string> {
  // A fixed start gives the same texts on each run, so a failure can be repeated.
  let state = 1;
  const below = (limit: number): number => {
    // `Math.imul` keeps the low 32 bits and `>>> 0` makes them unsigned, so the quotient stays
    // below 1 and the result below `limit`.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
  const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)] as Item;
  const list = (depth: number): unknown[] => Array.from({ length: below(4) }, () => value(depth + 1));
  const mapping = (depth: number): object =>
    Object.fromEntries(Array.from({ length: 1 + below(4) }, () => [pick(KEYS), value(depth + 1)]));
  const value = (depth: number): unknown => {
    // Past depth 3 only plain values are drawn, or the nesting might not end.
    const kind = depth > 3 ? 0 : below(4);
    return kind < 2 ? pick(VALUES) : kind === 2 ? list(depth) : mapping(depth);
  };
  for (let index = 0; index < count; index++) {
    let text = yamlCompat.dump(mapping(0), { noRefs: true });
    for (let changes = below(4); changes > 0; changes--) {
      const at = below(text.length);
      text = text.slice(0, at) + pick(["", ...SIGNS]) + text.slice(at + below(3));
    }
    yield text;
  }
}

test("what it reads, the full reader reads the same", () => {
  let taken = 0;
  for (const text of texts(5000)) {
    const plain = readPlainYaml(text);
    if (!plain) continue;
    taken++;
    // Any option calls the full reader.
    expect({ text, value: plain }).toStrictEqual({ text, value: yamlCompat.load(text, { json: false }) });
  }
  // A reader that refused every text would pass the loop; this floor keeps the comparison from
  // being empty.
  expect(taken).toBeGreaterThan(500);
});

test("reads an entry's head as the writer lays it out", () => {
  const head = {
    id: "hesper",
    object_uid: "60bc5e47-0d1e-4f55-9a3b-1c2d3e4f5a6b",
    tags: ["tide", "bell keeper"],
    summary: "Keeper of the ninth bell, who was eleven on the morning that the sea went out for good.",
    ties: [{ to: "[[marl]]", since: 1204 }, { to: "[[iven]]" }],
    pin: { x: 3, y: 4 },
    notes: [],
    file: "0412.png",
  };
  expect(readPlainYaml(yamlCompat.dump(head))).toStrictEqual(head);
});
