/*
 * Checks the rules for drafts and for searching as plain functions, with nothing drawn. The saving
 * tests send frontmatter through `draftOfWord` and then `planWordSave`, the way a stored word goes
 * from file to file.
 */
import { expect, test } from "vitest";

import type { VocabularyEntry } from "../../../common/languages/vocabulary.ts";
import { row } from "../../../test/language-samples.ts";
import { draftOfWord, headwordChange, planWordSave, rootLinks, rootNames } from "./word-draft.ts";
import { filterWords, NO_FILTERS, searchWords } from "./word-search.ts";

/**
 * The empty `fileId` leaves the draft without an id, so `planWordSave` has to make one from the
 * headword.
 */
const draftOf = (frontmatter: object, fileId = "") =>
  draftOfWord(fileId, { frontmatter, body: "" } as VocabularyEntry);
const STONE = [{ english: "stone" }];

// Each case passes the checks that come before its own: headword, file name, meanings. A context
// alone does not make a meaning.
test.each([
  [{ headword: " ", meanings: STONE }, "Missing headword"],
  [{ headword: "Мира", meanings: STONE }, "No file name"],
  [{ headword: "karn", meanings: [{ english: " ", context: "x" }] }, "Missing meanings"],
])("%j is not saved: %s", (fields, title) => {
  expect(planWordSave(draftOf(fields), "wall", {}, [])).toMatchObject({ ok: false, title });
});

test("a new word gets a file of its own, which every computer can hold", () => {
  const words = [row("käl", "moon", { id: "kal" }), row("tor")];
  const idOf = (headword: string) =>
    planWordSave(draftOf({ headword, meanings: STONE }), "wall", {}, words) as { wordId: string };
  const ids = ["kal", "Tor", "karn", "Cön"].map((headword) => idOf(headword).wordId);
  // "Cön" becomes "con-2" though no word has that id, because Windows reserves the name "con".
  expect(ids).toEqual(["kal-2", "tor-2", "karn", "con-2"]);
  // "käl" is a headword and gives its id; "kal" matches none, so it gets the next free name.
  expect(rootLinks(["kal", "käl"], [], words)).toEqual(["[[kal-2]]", "[[kal]]"]);
});

test("a word written by hand keeps all that it says, under its file's name, and gains its runes", () => {
  const stored = {
    id: "copied-from",
    headword: " Thorn ",
    meanings: ["spike", { english: 100, colour: "red" }, { context: "none" }],
    first_used: new Date("2020-01-02"),
    part_of_speech: "",
    compounds_of: [],
    future: { kept: null },
  };
  // Empty text and empty lists go, but only at the top level: the null inside `future` stays. The
  // meaning without English is dropped.
  expect(planWordSave(draftOf(stored, "thorn-2"), "wall", {}, [])).toEqual({
    ok: true,
    wordId: "thorn-2",
    frontmatter: {
      id: "thorn-2",
      headword: "Thorn",
      meanings: [{ english: "spike" }, { english: "100", colour: "red" }],
      first_used: "2020-01-02",
      future: { kept: null },
      runic: "ᚦᛟᚱᚾ",
      language: "[[wall]]",
    },
  });
});

test("runes that were made follow the headword, and typed ones stay", () => {
  expect(headwordChange(draftOf({ headword: "ring", runic: "ᚱᛁᛜ" }), "king", {})).toEqual({
    headword: "king",
    runic: "ᚲᛁᛜ",
  });
  // "ᛟ" is not what "ring" gives, so it counts as typed and no `runic` is returned.
  expect(headwordChange(draftOf({ headword: "ring", runic: "ᛟ" }), "king", {})).toEqual({ headword: "king" });
});

test("the roots of a compound are named by their headwords and stored by their ids", () => {
  const words = [row("Kárn", "", { id: "karn-2" }), row("Vel'ra")];
  expect(rootNames(["[[karn-2]]", "gone"], words)).toEqual(["Kárn", "gone"]);
  // "gone" keeps its stored form without brackets, "kárn" finds "Kárn" despite the small letter,
  // and "New Root" gets a link to a file still to be made.
  expect(rootLinks(["gone", "kárn", "New Root"], ["gone"], words)).toEqual([
    "gone",
    "[[karn-2]]",
    "[[new-root]]",
  ]);
});

test("a search finds headwords, meanings and contexts however they are accented, the closest first", () => {
  const word = (headword: string, english: string, more = {}) =>
    row(headword, english, { meanings: [{ english, ...more }] });
  const words = [
    word("Aþ'el", "wall", { context: "of stone" }),
    word("bryn", "stonework", { register: "high" }),
    word("karn", "Stone"),
    row("mute"),
  ];
  const found = (list: readonly { headword: string }[]) => list.map(({ headword }) => headword).join(" ");
  // The reverse of the list's order: "Stone" matches whole, "stonework" begins with it, and "of
  // stone" is only a context.
  expect(found(searchWords(words, " stone"))).toBe("karn bryn Aþ'el");
  // The terms may be found in different texts, here the headword and the meaning.
  expect(found(searchWords(words, "athel wall"))).toBe("Aþ'el");
  expect(found(filterWords(words, { ...NO_FILTERS, register: "high" }))).toBe("bryn");
  // The word without a meaning comes last, not first as an empty text would.
  expect(found(filterWords(words, { ...NO_FILTERS, order: "meaning" }))).toBe("karn bryn Aþ'el mute");
});
