/*
 * Checks `transliterateToRunes` by a table of text, options and runes: longer keys first, doubles
 * collapsed or kept, accents dropped, unknown characters passed through, unusable map rows
 * ignored.
 */
import { expect, test } from "vitest";

import { type RuneOptions, transliterateToRunes } from "./runes.ts";

test.each<[string, RuneOptions, string]>([
  ["Thorn king", {}, "ᚦᛟᚱᚾ ᚲᛁᛜ"],
  ["Anna back", {}, "ᚨᚾᚨ ᛒᚨᚲ"],
  ["Anna", { collapse: false }, "ᚨᚾᚾᚨ"],
  ["queen axe", {}, "ᚲᚹᚢᛖᚾ ᚨᚲᛋᛖ"],
  ["Æsir Óðinn", {}, "ᚨᛋᛁᚱ ᛟᛞᛁᚾ"],
  ["a  100 łß😀😀", {}, "ᚨ 10 łß😀"],
  ["Bask", { map: { a: "ᚨ", s: "x", sk: "ᛊ", B: "no" } }, "Bᚨᛊ"],
  ["ab", { map: { "": "ᚠ", a: 1, b: "ᛒ" } }, "aᛒ"],
])("%s with %j is %s", (text, options, runes) => {
  expect(transliterateToRunes(text, options)).toBe(runes);
});
