/*
 * Checks the parts that the naming check rests on: folding, the comparison of two names, the
 * bounded edit distance and the search for capitalised phrases.
 */
import { expect, test } from "vitest";

import { foldForSearch } from "../folded-text.ts";
import { scanProperNounPhrases } from "./name-phrases.ts";
import { compareNames, editDistance } from "./naming.ts";

test.each([
  ["Þórr", "thorr"],
  ["ÆSIR Łódź Straße", "aesir lodz strasse"],
  ["Zoe\u0308", "zoe"],
  ["Kel’Thuzz", "kel'thuzz"],
])("%s is found by %s", (text, folded) => {
  expect(foldForSearch(text)).toBe(folded);
});

// The similarity counts capitals and accents, so ALDRIC scores only 1/6 and is still matched by
// its plain form. "Al" is too short to count as a substring, and an emoji is one character, not
// two.
test.each([
  ["", "", "identical", 1],
  ["Aldric", "Aldríc", "diacritic-stripped", 5 / 6],
  ["Aldric", "ALDRIC", "diacritic-stripped", 1 / 6],
  ["Aldric", "Aldrik", "edit-distance", 5 / 6],
  ["Brenna", "Bren", "substring", 4 / 6],
  ["Al", "Aldric", null, 2 / 6],
  ["😀a", "😀b", null, 1 / 2],
])("%j and %j: %s", (first, second, via, similarity) => {
  const comparison = compareNames(first, second);
  expect(comparison.via).toBe(via);
  expect(comparison.levenshtein.similarity).toBeCloseTo(similarity);
});

test("a limit only cuts off distances above it", () => {
  const names = ["kitten", "sitting", "mitten", "kit", "", "knitting"].map((name) => Array.from(name));
  for (const a of names) {
    for (const b of names) {
      const distance = editDistance(a, b);
      for (const limit of [0, 1, 2, 3, 4]) {
        // Texts of different lengths follow one another because `editDistance` reuses one row of
        // numbers, whose leftovers must not show in the next result.
        expect(editDistance(a, b, limit)).toBe(distance > limit ? Infinity : distance);
      }
    }
  }
});

test("finds the names of a text, without the word that only begins a sentence", () => {
  const text = "# The First Age\nThe Iron Gate fell. She saw [[keep|Old Keep]] and Élise d'Arc.";
  const phrases = scanProperNounPhrases(text);
  expect(phrases.map(({ phrase }) => phrase)).toEqual(["Iron Gate", "Élise", "Arc"]);
  for (const { phrase, start, end } of phrases) expect(text.slice(start, end)).toBe(phrase);
});

test.each(["[[a", "[a](", "<!-- A", "[[a]] Bob, "])(
  "a text full of %j is gone through in no time",
  (sign) => {
    expect(scanProperNounPhrases(`Ash. ${sign.repeat(100_000)}`)[0]?.phrase).toBe("Ash");
  },
);
