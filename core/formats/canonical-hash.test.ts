/*
 * Pins the canonical text and its hash to literal expectations, so that a change of a single byte
 * in the rule fails here. Small helpers build the canonical form under one domain each, and the
 * tables feed them values that must be written in one exact way or refused with a given message.
 * The remaining tests cover what a domain leaves out or normalises, and the limits on depth and on
 * shared objects.
 */
import { expect, test } from "vitest";

import {
  byteSha256Hex,
  canonicalContentHash,
  canonicalForm,
  CanonicalHashError,
  COLLABORATION_CANONICAL_DOMAIN,
  ENUM_LIST_CANONICAL_DOMAIN,
  SETTINGS_CANONICAL_DOMAIN,
} from "./canonical-hash.ts";

type Mapping = Record<string, unknown>;

const entryForm = (frontmatter: Mapping, body = ""): string =>
  canonicalForm(frontmatter, body, COLLABORATION_CANONICAL_DOMAIN);
/**
 * Wraps the value under the key `v`, in the domain that excludes nothing, and cuts the wrapper off
 * again: -0 gives `{"v":0}` plus the boundary, and the slice leaves `0`. The first match is the
 * true end, because JSON text escapes line feeds and so cannot contain the boundary.
 */
const formOf = (value: unknown): string => {
  const form = canonicalForm({ v: value }, "", SETTINGS_CANONICAL_DOMAIN);
  return form.slice('{"v":'.length, form.indexOf("}\n\0\n"));
};
/**
 * Built in a loop, so that 50,000 levels do not exhaust the stack before the code under test runs.
 */
const nested = (levels: number): unknown => {
  let value: unknown = "leaf";
  for (let level = 0; level < levels; level++) value = [value];
  return value;
};

// Other machines compute the same value: this hash must never change.
test("an entry has the hash that every other machine gives it", () => {
  // The keys stand out of order on purpose, and `updated` and `object_uid` must vanish from the
  // text.
  const frontmatter = {
    updated: new Date("2024-05-01"),
    object_uid: "any",
    tags: ["north", "river"],
    ratio: 0.5,
    population: 1200,
    notes: "first\r\nsecond",
    name: "Ash",
    founded: new Date("2024-03-01"),
  };
  const before = structuredClone(frontmatter);
  // The line break inside `notes` shows as an escaped `\n`, while those of the body stay raw; both
  // have lost their carriage return.
  expect(entryForm(frontmatter, "Line one\r\nLine two\n")).toBe(
    '{"founded":"2024-03-01T00:00:00.000Z","name":"Ash","notes":"first\\nsecond","population":1200,"ratio":0.5,"tags":["north","river"]}\n\0\nLine one\nLine two\n',
  );
  expect(canonicalContentHash(frontmatter, "Line one\r\nLine two\n", COLLABORATION_CANONICAL_DOMAIN)).toBe(
    "6bd7bf0ba460bc2dfe7b75ec9b6afa94b0024bac6184a6551f4b5c2340abe9ee",
  );
  expect(frontmatter).toEqual(before);
});

// Sorting goes by UTF-16 code units: "10" comes before "9", although JavaScript lists integer keys
// by number, and the emoji precedes U+E000 because its first surrogate is D83D. `JSON.parse` is
// needed to get `__proto__` as an own key, since a literal would set the prototype.
test.each<[value: unknown, text: string]>([
  [-0, "0"],
  [1e21, "1e+21"],
  [0.1 + 0.2, "0.30000000000000004"],
  ["\u0000\u001f\b\ud800/\u2028", '"\\u0000\\u001f\\b\\ud800/\u2028"'],
  ["a\r\r\nb\rc", '"a\\n\\nb\\nc"'],
  [{ "9": 1, "10": 2, a: 3, _x: 4, B: 5 }, '{"10":2,"9":1,"B":5,"_x":4,"a":3}'],
  [{ "\ue000": 1, "\u{1f600}": 2 }, '{"\u{1f600}":2,"\ue000":1}'],
  [{ kept: null, dropped: undefined }, '{"kept":null}'],
  [JSON.parse('{"__proto__": 1}'), '{"__proto__":1}'],
  [new Date(Date.UTC(12345, 0)), '"+012345-01-01T00:00:00.000Z"'],
])("%o is written in one way only", (value, text) => {
  expect(formOf(value)).toBe(text);
});

test("stamps are left out at the top level alone, whatever they hold", () => {
  // NaN would be refused as content, so this passes only if the excluded key is skipped before its
  // value is looked at.
  expect(entryForm({ id: "a", updated: Number.NaN, entry_type: "x" })).toBe(entryForm({ id: "a" }));
  expect(entryForm({ id: "a", stats: { updated: 1 } })).not.toBe(entryForm({ id: "a", stats: {} }));
  expect(entryForm({ id: "b" })).not.toBe(entryForm({ id: "a" }));
});

test("a pick list hashes as its reader loads it", () => {
  const form = (record: Mapping): string => canonicalForm(record, "", ENUM_LIST_CANONICAL_DOMAIN);
  const numbers = { description: null, values: [{ value: 1e3 }, { value: Number.NaN, label: "x" }] };
  expect(form(numbers)).toBe(form({ values: [{ value: "1000" }, { value: "NaN", label: "x" }] }));
  expect(numbers.values[0]).toEqual({ value: 1000 });
  // Only null and the empty string count as no description; a single space is content.
  expect(form({ description: " " })).not.toBe(form({}));
  // A bare number in the list is no mapping with a `value`, so normalising leaves it alone and the
  // number rule refuses it.
  expect(() => form({ values: [Number.NaN] })).toThrow("non-finite number at frontmatter.values[0]");
});

const cycle: unknown[] = [];
cycle.push({ again: cycle });
/**
 * Index 1 is never assigned, which makes a real hole and not an element holding undefined.
 */
const holey = [1];
holey[2] = 3;

test.each<[name: string, value: unknown, message: string]>([
  ["an infinity", [[Number.POSITIVE_INFINITY]], "non-finite number at frontmatter.v[0][0]"],
  [
    "raw bytes",
    Buffer.from("x"),
    "unsupported non-plain value ([object Uint8Array]), never silently reduced",
  ],
  [
    "a missing list element",
    [undefined],
    "undefined outside a droppable object property at frontmatter.v[0]",
  ],
  ["a hole", holey, "sparse array hole: a missing element is not content at frontmatter.v[1]"],
  ["a named list member", Object.assign([1], { extra: 1 }), "array own property 'extra'"],
  [
    "a hidden member",
    Object.defineProperty({}, "secret", { value: 1 }),
    "non-enumerable own property 'secret'",
  ],
  ["a member under a symbol", { [Symbol("s")]: 1 }, "symbol-keyed own property"],
  ["an invalid date", new Date("no"), "invalid Date"],
  ["content inside itself", cycle, "reference cycle at frontmatter.v[0].again"],
  ["too deep a nesting", nested(257), "nesting exceeds the V1 canonical depth bound (256 levels)"],
  ["endless nesting", nested(50_000), "nesting exceeds"],
])("%s is refused, not hashed as if it were not there", (_, value, message) => {
  // The class is checked too, since a stack overflow on the deepest input would throw a RangeError
  // instead.
  expect(() => formOf(value)).toThrow(CanonicalHashError);
  expect(() => formOf(value)).toThrow(message);
});

test("what is deep but within the bound, or shared but not nested in itself, has a hash", () => {
  // The outermost list counts as level 1, so the 256th is still allowed; the leaf inside it is a
  // string, which is written before the depth is checked.
  expect(formOf(nested(256))).toContain('"leaf"');
  // An object counts as a cycle only while it is being written, so a second sibling use is fine.
  const shared = { a: 1 };
  expect(formOf([shared, shared])).toBe('[{"a":1},{"a":1}]');
});

test("text is hashed as UTF-8", () => {
  expect(byteSha256Hex("é")).toBe(byteSha256Hex(Buffer.from("é")));
});
