/*
 * Sends values through encodeMessage and straight on into decodeMessage, and expects a strictly
 * equal value back. Fixed tables hold the cases that plain JSON would lose or that resemble a
 * mark, and a seeded generator nests such values at random. The other tests cover refusal, of
 * values that cannot be copied and of messages whose end is missing.
 */
import { expect, test } from "vitest";

import { decodeMessage, encodeMessage } from "./message-codec.ts";

const carry = (value: unknown) => decodeMessage(encodeMessage(value));

test.each<[string, unknown]>([
  ["text with half a character", "a\ud800b\u0000"],
  ["typographic signs, in a key and behind a backslash too", { "Nora’s": "\\’ “two” … three—four" }],
  ["numbers that JSON has no word for", [Number.NaN, -0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]],
  ["absent values, inside lists and records", [undefined, { a: undefined, b: null }]],
  ["dates, an impossible one too", { born: new Date(-1), never: new Date(Number.NaN) }],
  ["byte and number arrays", [new Uint8Array([1, 2, 3]), new Float64Array([Math.PI]), new Uint8Array(0)]],
  ["part of a larger buffer alone", [new Uint8Array([9, 1, 2, 9]).subarray(1, 3)]],
  ["a plain buffer", new Uint8Array([7]).buffer],
  ["a record that looks like one of our marks", { "\u0000d": 5, other: [{ "\u0000p": new Date(3) }] }],
  ["a record that looks like a marked message", { "\u0000m": { "\u0000d": 5 } }],
  ["a key that other languages fear", JSON.parse('{"__proto__":{"a":null},"b":[{"__proto__":1}]}')],
])("carries %s", (_name, value) => {
  // Strict, so that `{ a: undefined }` and `{}` count as different.
  expect(carry(value)).toStrictEqual(value);
});

test("a dangerous key stays a key and changes no prototype, also beside a marked value", () => {
  // JSON.parse makes `__proto__` a key of its own; in an object literal it would set the
  // prototype.
  const value = JSON.parse('{"__proto__":{"isOwner":true}}') as Record<string, unknown>;
  // The date makes the encoder wrap the text in a mark, so decoding has to walk the record.
  value["when"] = new Date(1);
  const carried = carry(value) as Record<string, unknown>;
  expect(Object.keys(carried)).toEqual(["__proto__", "when"]);
  expect(Object.getPrototypeOf(carried)).toBe(Object.prototype);
  expect(carried["isOwner"]).toBeUndefined();
});

test.each<[string, unknown]>([
  ["functions", { save: () => 1 }],
  ["maps, whose content would be lost", [new Map([[1, 2]])]],
])("refuses %s", (_name, value) => {
  expect(() => encodeMessage(value)).toThrow(/cannot be sent/);
});

test("refuses a message that is cut short", () => {
  const message = encodeMessage(["text", new Uint8Array(8)]) as Uint8Array;
  // Eight bytes are the header and four bytes of text, fewer than the header announces. The next
  // line leaves the text whole and cuts the array.
  expect(() => decodeMessage(message.subarray(0, 8))).toThrow(/cut short/);
  expect(() => decodeMessage(message.subarray(0, message.length - 1))).toThrow(/cut short/);
});

test("carries whatever values are nested in each other", () => {
  for (let seed = 1; seed <= 400; seed++) {
    const value = randomValue(randomNumbers(seed), 4);
    expect(carry(value), `seed ${seed}`).toStrictEqual(value);
  }
});

function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    // The lowest bits of such a generator repeat soonest, so they are dropped. Seed 1 gives
    // 1103527590, and `pick(1000)` then 654.
    return (state >>> 8) % below;
  };
}

function randomValue(pick: (below: number) => number, depth: number): unknown {
  const leaves = [
    null,
    undefined,
    true,
    -0,
    Number.NaN,
    pick(1000) / 7,
    "é\u0000\u2028",
    new Date(pick(1e9)),
    new Uint16Array([pick(60_000), 1]),
    new Uint8Array(pick(5)),
  ];
  // Numbers 0 to 9 choose a leaf, 10 to 17 a list or record. At depth 0 only leaves remain, which
  // ends the recursion.
  const kind = pick(depth > 0 ? leaves.length + 8 : leaves.length);
  if (kind < leaves.length) return leaves[kind];
  const children = Array.from({ length: pick(5) }, () => randomValue(pick, depth - 1));
  if (kind % 2 === 0) return children;
  const keys = ["a", "\u0000d", "\u0000", "__proto__", "1"];
  // Keys can repeat, and then the last child wins.
  return Object.fromEntries(children.map((child, index) => [keys[(index + pick(5)) % 5], child]));
}
