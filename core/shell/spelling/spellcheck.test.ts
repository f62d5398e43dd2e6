/*
 * Tests spelling from the choice of a language to the row clicked in the right-click menu. The
 * browser's checker and the window are replaced by small fakes in memory, while the dictionary
 * server and the word judge with its word lists are the real ones. The menu tests send a word
 * through the attached listener, let the fake window pick a row by its label, and then look at the
 * labels shown and the actions recorded.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";

import type { Spelling, WindowEvents } from "../../../runtime/index.ts";
import { chooseSpellLanguages, MAX_WORDS_PER_LEARN, startSpellcheck, wordsToLearn } from "./spellcheck.ts";
import { attachSpellcheckContextMenu, spellMenuTemplate } from "./spellcheck-menu.ts";
import type { MenuWindow } from "./spellcheck-menu.ts";
import { createWordJudge } from "./spellcheck-suggestions.ts";

/**
 * Australian stands first here, so a result of "en-GB" shows that the order of the bundled
 * languages decides, not the order of this list.
 */
const english = ["en-AU", "en-GB", "en-US"];

// A tag with an underscore is never an exact match: "en_AU" is cut to "en" and gets "en-GB",
// though "en-AU" is there. "fr_CA" likewise gets the first French in the list. Where the language
// is absent, "en-GB", then "en-US", then the first of the list is taken.
test.each([
  ["", "en-NZ", english, "en-GB"],
  ["EN-us", "en-NZ", english, "en-US"],
  [" ", "en_AU", english, "en-GB"],
  ["fr_CA", "en-GB", ["fr-FR", "fr-CA", "en-GB"], "fr-FR"],
  ["de-AT", "en-GB", ["en-GB", "de"], "de"],
  ["ja", "en-GB", ["af", "en-US"], "en-US"],
  ["ja", "ja", ["af", "bg"], "af"],
  ["", "", ["af", "en-GB"], "en-GB"],
  ["en-GB", "en-GB", [], undefined],
])("the language for the setting %j on a computer in %j", (setting, locale, available, chosen) => {
  expect(chooseSpellLanguages(setting, available, locale)).toEqual(chosen === undefined ? [] : [chosen]);
});

test("only whole words that are new are learnt, and not too many at a time", () => {
  // The second "Aelin" is a duplicate after trimming, "Old" is known, "X" is too short and 65
  // letters are one too many. "a1" has a single letter, and two are needed.
  const names = [" Aelin ", "Aelin", "Old", "X", "Dun Mor", "1234", "a1", 7, "x".repeat(65), "Ωμέγα"];
  expect(wordsToLearn(names, new Set(["Old"]))).toEqual(["Aelin", "Ωμέγα"]);
  // A bare string is not a list, and teaches nothing.
  expect(wordsToLearn("Aelin", new Set())).toEqual([]);
  const many = Array.from({ length: 600 }, (_, index) => `name${index}`);
  expect(wordsToLearn(many, new Set())).toHaveLength(MAX_WORDS_PER_LEARN);
});

function fakeSpelling(): Spelling & { address?: string } {
  const words = ["Known"];
  let languages: readonly string[] = [];
  return {
    useDictionaries(address) {
      this.address = address;
    },
    availableLanguages: () => ["en-GB", "en-US", "fr"],
    languages: () => languages,
    setLanguages: async (next) => (languages = next).length > 0,
    words: async () => [...words],
    addWord: async (word) => words.push(word) > 0,
    // Takes the first name only, as a checker that refuses the rest. The new length less one is
    // the number added just while "Known" is the sole word before: 2 - 1 = 1, or 1 - 1 = 0 for an
    // empty list.
    addNames: async (names) => words.push(...names.slice(0, 1)) - 1,
    forgetNames: () => void words.splice(1),
  };
}

/**
 * The folder has to exist, or no dictionary server is started and the status has no source to
 * show.
 */
const surroundings = { locale: "en-US", dictionariesFolder: tmpdir(), fetchMissing: null, setting: "" };

test("the checker starts in the computer's language and follows the setting", async () => {
  const spelling = fakeSpelling();
  const spellcheck = await startSpellcheck({ ...surroundings, spelling, platform: "linux" });
  expect(spelling.languages()).toEqual(["en-US"]);
  await spellcheck.setLanguage("fr");
  const status = await spellcheck.status();
  expect(status).toMatchObject({ setting: "fr", languages: ["fr"], learnedCount: 1 });
  expect(status.dictionarySource).toEqual({ address: spelling.address, local: 0, remote: 0, missed: 0 });
  // "Known" is dropped before the checker is asked, and of the other two the fake takes "Aelin":
  // one added to one known makes two.
  await expect(spellcheck.learnWords(["Known", "Aelin", "Refused"])).resolves.toEqual({ added: 1, total: 2 });
});

test("macOS keeps its own checker", async () => {
  const spelling = fakeSpelling();
  const spellcheck = await startSpellcheck({ ...surroundings, spelling, platform: "darwin" });
  await spellcheck.setLanguage("fr");
  // Still empty after a language was set, because on this platform the choice is never passed to
  // the checker.
  expect(spelling.languages()).toEqual([]);
  expect(await spellcheck.status()).toMatchObject({ languages: [], dictionarySource: null });
});

/**
 * Shortens each item to its command, its text or else its kind, so that a whole menu can be
 * compared as a list of strings.
 */
const kinds = (request: Partial<Parameters<typeof spellMenuTemplate>[0]>) =>
  spellMenuTemplate({ misspelledWord: "", suggestions: [], editable: false, selection: "", ...request }).map(
    (item) => ("command" in item ? item.command : "text" in item ? item.text : item.kind),
  );

test("the menu offers what fits the place, and is none where nothing does", () => {
  const editing = ["cut", "copy", "paste", "separator", "selectAll"];
  expect(kinds({ misspelledWord: "teh", editable: true })).toEqual([
    "no-suggestions",
    "add",
    "separator",
    ...editing,
  ]);
  // The blank one is dropped before the cut to five, so "e" still gets in and "f" does not. The
  // separator after "add" goes too, as nothing follows it.
  const suggestions = ["a", " ", "b", "c", "d", "e", "f"];
  expect(kinds({ misspelledWord: "x", suggestions })).toEqual(["a", "b", "c", "d", "e", "add"]);
  expect(kinds({ selection: "text" })).toEqual(["copy"]);
  expect(kinds({ selection: "  " })).toEqual([]);
});

/** A window where the person right-clicks and then takes the row with the given label. */
function clickingWindow() {
  let listener: (request: WindowEvents["context-menu"]) => void = () => undefined;
  const done: string[] = [];
  let shown: (labels: string[]) => void = () => undefined;
  let wanted = "";
  const window: MenuWindow = {
    on: (_name, heard) => {
      listener = heard as typeof listener;
      return () => undefined;
    },
    showMenu: async (rows) => {
      const labels = rows.map((row) => (row === "separator" ? "-" : row.label));
      // After the choice has had its effect.
      setImmediate(() => shown(labels));
      // A label that is not in the menu gives -1, which chooses no row; the tests pass an empty
      // label to close the menu without a choice.
      return labels.indexOf(wanted);
    },
    edit: (command) => void done.push(command),
    replaceWord: (text) => void done.push(`replace ${text}`),
  };
  const click = (word: string, label: string) => {
    wanted = label;
    // Must be set before the listener is called, since the menu reports its labels through it.
    // There is one such slot, so each click has to be awaited before the next.
    const labels = new Promise<string[]>((resolve) => (shown = resolve));
    // An editable field always has its editing rows. With an empty menu nothing would be shown,
    // and the promise would never settle.
    listener({ word, editable: true, selection: "" });
    return labels;
  };
  return { window, click, done };
}

test("a wrong word can be mended or learnt, and is right from then on", async () => {
  const spelling = fakeSpelling();
  const { window, click, done } = clickingWindow();
  attachSpellcheckContextMenu(window, { spelling, language: () => "en-GB", judge: createWordJudge() });

  // "the" has the same letters as "teh", and such swaps are put before all other suggestions.
  expect((await click("teh", "the"))[0]).toBe("the");
  await click("house", "Select all");
  expect(done).toEqual(["replace the", "selectAll"]);

  expect(await click("Zorbladine", 'Add "Zorbladine" to dictionary')).toContain("No suggestions");
  // The word was learnt by the click before, so the judge is no longer asked and only the editing
  // rows remain.
  expect(await click("Zorbladine", "")).toEqual(["Cut", "Copy", "Paste", "-", "Select all"]);
});

test("a word of a language without a word list can be learnt, and is not called wrong", async () => {
  const { window, click } = clickingWindow();
  attachSpellcheckContextMenu(window, {
    spelling: fakeSpelling(),
    // Without a word list the judge leaves the suggestions undefined, so the menu has neither
    // suggestions nor the "No suggestions" row, but still offers to add the word.
    language: () => "de",
    judge: createWordJudge(),
  });
  const editing = ["Cut", "Copy", "Paste", "-", "Select all"];
  const add = 'Add "Zorbladine" to dictionary';
  expect(await click("Zorbladine", add)).toEqual([add, "-", ...editing]);
  expect(await click("Zorbladine", "")).toEqual(editing);
});

// The other forms are tried in the order British, American, Australian, Canadian, and the first
// that has the word is offered. "Unfavourably" tries a stem inside a word: a line beginning with
// "favour" is kept in the shortened list because "fav" occurs in the word.
test.each([
  ["harbour", "en-US", "Check as British English", ["en-GB"]],
  ["Unfavourably", "en-US", "Check as British English", ["en-GB"]],
  ["color", "en-GB", "Check as American English", ["en-US"]],
  ["esky", "en-GB", "Check as Australian English", ["en-AU"]],
  ["Zorbladine", "en-CA", "-", []],
])("below %j, which is wrong in %s, stands %j", async (word, checked, label, chosen) => {
  const { window, click, done } = clickingWindow();
  const services = { spelling: fakeSpelling(), language: () => checked, judge: createWordJudge() };
  attachSpellcheckContextMenu(window, {
    ...services,
    // The "Check as" row appears only where this function is given.
    chooseLanguage: (language) => void done.push(language),
  });

  const labels = await click(word, label === "-" ? "" : label);
  // The row right below "Add" is the other language, or the separator, written "-", when no form
  // has the word.
  expect(labels[labels.indexOf(`Add "${word}" to dictionary`) + 1]).toBe(label);
  expect(done).toEqual(chosen);
});
