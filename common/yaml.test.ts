/*
 * Pins what `load`, `dump` and `loadFrontMatter` promise. The cases go from texts without a value
 * and broken ones, over the value types and the schema that decides them, to round trips through
 * the writer. The last three tests turn to anchors and depth: values that grow too deep, too large
 * or endless must throw, although the text itself is short and parses.
 */
import { YAMLException } from "js-yaml";
import { expect, test } from "vitest";
import { loadFrontMatter, yamlCompat } from "./yaml.ts";

test.each([
  ["", undefined],
  ["\n", null],
  ["# only a comment\n", null],
  ["---\n", null],
  ["~", null],
])("text without a value %j reads as %j", (text, value) => {
  expect(yamlCompat.load(text)).toBe(value);
});

test("a broken text fails instead of reading as empty", () => {
  expect(() => yamlCompat.load("name: [unclosed")).toThrow(YAMLException);
  // `load` takes one document; the fallback for texts without any finds two here, so the parser's
  // error is thrown on.
  expect(() => yamlCompat.load("a: 1\n---\nb: 2\n")).toThrow(YAMLException);
});

test("reads the value types that older files carry", () => {
  const text = `
born: 2024-05-01
base: &base { hp: 3, speed: 1 }
wolf: { <<: *base, speed: 9 }
picture: !!binary AAEC
order: !!omap [{ first: 1 }, { second: 2 }]
moves: !!pairs [{ hit: 1 }, { hit: 2 }]
tags: !!set { red, __proto__ }
`;
  const value = yamlCompat.load(text) as Record<string, unknown>;
  expect(value).toMatchObject({
    born: new Date("2024-05-01T00:00:00Z"),
    wolf: { hp: 3, speed: 9 },
    order: [{ first: 1 }, { second: 2 }],
    moves: [
      ["hit", 1],
      ["hit", 2],
    ],
  });
  expect([...(value.picture as Uint8Array)]).toEqual([0, 1, 2]);
  // `__proto__` is listed only because the set tag defines its keys as own properties; an
  // assignment would lose it.
  expect(Object.entries(value.tags as object)).toEqual([
    ["red", null],
    ["__proto__", null],
  ]);
  expect(() => yamlCompat.load("!!set { red: 1 }")).toThrow("cannot resolve a set item");
});

test("the strict schema keeps dates as text and merge keys as keys", () => {
  const text = "born: 2024-05-01\nwolf: { <<: { hp: 3 } }";
  expect(yamlCompat.load(text, { schema: yamlCompat.CORE_SCHEMA })).toEqual({
    born: "2024-05-01",
    wolf: { "<<": { hp: 3 } },
  });
});

test("what is written reads back the same, text that looks like another type included", () => {
  const value = {
    red: null,
    text: "2024-05-01",
    day: new Date(0),
    yes: "yes",
    merge: { "<<": "x" },
    large: 2 ** 63,
    long: "word ".repeat(40),
  };
  // `large` is no safe integer, but its written digits equal `String(number)`, so it comes back as
  // a number.
  const text = yamlCompat.dump(value, { lineWidth: 100, noRefs: true });
  expect(text).toMatch(/^red: null\n/);
  expect(yamlCompat.load(text)).toEqual(value);
});

test.each(["007", "12345678901234567890", "-01"])(
  "%s keeps its digits through the save of an entry",
  (written) => {
    expect(loadFrontMatter(`n: ${written}\n`)).toEqual({ n: written });
    expect(loadFrontMatter(yamlCompat.dump({ n: written }))).toEqual({ n: written });
  },
);

test("in every other file a leading zero is part of a number", () => {
  expect(yamlCompat.load("sort_order: 050\n")).toEqual({ sort_order: 50 });
});

test("content may lie 256 levels deep, but anchors cannot pile it deeper than a text could", () => {
  const nested = (levels: number, inner: string) => "[".repeat(levels) + inner + "]".repeat(levels);
  expect(JSON.stringify(yamlCompat.load(nested(256, "1")))).toBe(nested(256, "1"));
  // The alias hides 200 levels from the parser's depth limit; written out, `b` is 400 deep, above
  // the 300 that are allowed.
  expect(() => yamlCompat.load(`a: &a ${nested(200, "1")}\nb: ${nested(200, "*a")}\n`)).toThrow(
    "without end",
  );
});

test.each([
  ["text", "x".repeat(10_000)],
  ["key", `{ "${"x".repeat(1000)}": 1 }`],
])("a long %s that anchors repeat until it fills the memory is refused", (_what, value) => {
  // In the first case 3000 repeats of 10,000 characters make 30 million, far over the text's
  // length plus 200,000, while the count of values stays within its own limit.
  const text = `a: &a ${value}\nb: [${"*a, ".repeat(3000)}]\n`;
  expect(() => loadFrontMatter(text)).toThrow("without end");
  expect(() => yamlCompat.load(text, { schema: yamlCompat.CORE_SCHEMA })).toThrow("without end");
});

test("a value inside itself, and a few lines that stand for millions, are refused like any damage", () => {
  // Each line holds the one before twice: `k0` counts 2 values, `k1` 5, `k2` 11, and `k16` already
  // 196,607, past the limit of 20,000 plus the text's length.
  const doubled = Array.from({ length: 30 }, (_, n) => `k${n + 1}: &a${n + 1} [*a${n}, *a${n}]`);

  expect(() => yamlCompat.load("a: &x\n  me: *x\n")).toThrow("without end");
  expect(() => yamlCompat.load(["k0: &a0 [x]", ...doubled].join("\n"))).toThrow("without end");
  // A world may hold a thousand such files.
  expect(() => yamlCompat.load(["k0: &a0 [x]", ...doubled.slice(0, 16)].join("\n"))).toThrow("without end");
  expect(yamlCompat.load("a: &x [1]\nb: *x\n")).toEqual({ a: [1], b: [1] });
});
