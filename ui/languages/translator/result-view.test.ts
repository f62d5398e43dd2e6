/*
 * Checks, with invented words, how the result functions change the translation and its rows, and
 * how the pronunciation guide is split and copied. The result cases start from resultOf, whose
 * result holds the very row it returns, so that the edit and discard functions find the row's
 * random key again.
 */
import { expect, test } from "vitest";

import { byHeadword } from "../../../common/languages/word-folding.ts";
import { guideAsText, guideTokens } from "./pronunciation-guide.ts";
import {
  proposalRow,
  type TranslatorResultView,
  withDiscardedWord,
  withEditedWord,
  withRedoneSpan,
} from "./result-view.ts";

const word = (headword: string) => ({ id: headword, headword, english: "x" });

function resultOf(translation: string, headword: string) {
  const row = proposalRow(word(headword));
  // Only the two fields that the functions under test read are filled in, hence the cast.
  return { row, result: { translation, proposals: [row] } as unknown as TranslatorResultView };
}

// With three letters, "vel" must stand as a whole word, so "velar" is passed over; "karn" has four
// and may be found inside "akarn". The "$&" and the brackets show that neither word is taken as a
// pattern.
test.each([
  [
    "Vel velar vel, vel.",
    "vel",
    "ya",
    "Ya velar vel, vel.",
    expect.stringContaining("The other 2 were left alone"),
  ],
  ["velar", "vel", "ya", "velar", expect.stringContaining("wasn't found")],
  ["akarn", "karn", "t$&sh", "at$&sh", null],
  ["a (k.) b", "(k.)", "ya", "a ya b", null],
  ["Vel vel", "vel", "vel", "Vel vel", null],
])("in %j, changing %s to %s gives %j", (text, old, typed, changed, note) => {
  const { result, row } = resultOf(text, old);
  expect(withEditedWord(result, row, word(typed))).toMatchObject({
    translation: changed,
    proposals: [{ edited: true, rejections: [...new Set([old, typed])], note }],
  });
});

test.each([
  ["accepted", "vel", 'Moved "vel" to the Bin. It still appears'],
  ["accepted", "ya", /^Moved "vel" to the Bin\.$/],
  ["proposed", "vel", "never added to your language. It still appears"],
  ["proposed", "ya", /Nothing was added to your language\.$/],
] as const)("discarding a word that was %s, from %j, says what became of it", (status, text, note) => {
  const { result, row } = resultOf(text, "vel");
  expect(withDiscardedWord(result, { ...row, status }).proposals[0]?.note).toMatch(note);
});

test("a part is redone only where it still stands, keeps its spaces, and proposes no word twice", () => {
  const answer = { replacement: "ya", proposed_words: [word("vel"), word("ya")] };
  // Positions 4 to 9 hold "karn" and the space after it. Only 4 to 8 are replaced, so "ya" stays
  // apart from "tesh".
  const span = { start: 4, end: 9, text: "karn " };
  expect(withRedoneSpan(resultOf("vel karn tesh", "vel").result, span, answer)).toMatchObject({
    translation: "vel ya tesh",
    proposals: [{ word: { id: "vel" } }, { word: { id: "ya" } }],
  });
  // Two more characters in front put "l kar" at positions 4 to 9, so nothing may be replaced.
  expect(withRedoneSpan(resultOf("o vel karn tesh", "vel").result, span, answer)).toBeNull();
});

test("the guide is copied in columns, five words a line, and an accent makes another word", () => {
  const findWord = byHeadword([{ id: "velara", headword: "vel'ra" }]);
  const tokens = guideTokens("“Vel'ra, a b — c d vel'ra vél'ra!”", findWord);
  expect(tokens.flatMap(({ wordId = [] }) => wordId)).toEqual(["velara", "velara"]);
  const said = new Map([
    ["vel'ra", { source: "vocab-cached", pronunciation: "VEL-rə-ə" }],
    ["a", { source: "error", message: "No." }],
  ] as const);
  // Seven words break after the fifth. Columns are as wide as their longest cell plus two spaces,
  // and a word with an error or no answer gets a question mark.
  expect(guideAsText(tokens, said)).toBe(
    "Vel'ra    a  b  c  d\nVEL-rə-ə  ?  ?  ?  ?\n\nvel'ra    vél'ra\nVEL-rə-ə  ?",
  );
});
