/*
 * Follows answers from the form to the save: a draft becomes an answer, the answers of a session
 * become a review of proposed changes, and the ticked changes become entry edits and
 * relationships. The rows given to `buildWorldBuilderSave` are the world at the time of saving,
 * which may differ from the one that the review was made from. Most tests share one answered
 * session about Ann.
 */
import { expect, test } from "vitest";

import { ANN, row, sessionWith, worldOf } from "../../../test/builder-worlds.ts";
import { WORLD_SUBJECT } from "../session/session.ts";
import { answerFromDraft, answerToFieldValue, draftOf } from "./answer-values.ts";
import { proposeChanges } from "./proposed-changes.ts";
import { buildWorldBuilderSave, changeRowText, setChangeTicked, type Review } from "./review.ts";

const ann = row("character", "Ann", {}, "Her own words.\n\n");
/**
 * Writes a review as lines, with “x” for a ticked change and “-” for one that is not.
 */
const titles = (review: Review, { snapshot } = worldOf([])) =>
  review.map((change) => `${change.approved ? "x" : "-"} ${changeRowText(change, review, snapshot).title}`);

test.each([
  ["12,000", 12_000],
  ["-5", -5],
  ["1e3", 1000],
  ["12abc", undefined],
  [" ", undefined],
])("“%s” answers with the number %s", (number, value) => {
  // “12abc” is refused as a whole and not read as 12. The answer itself is then undefined, hence
  // the question mark.
  expect(answerFromDraft({ answer: { type: "number" } }, { ...draftOf(), number })?.number).toBe(value);
});

test.each([
  [{ type: "choice", options: ["a"] }, { text: "b" }, undefined],
  [{ type: "choice", options: ["a"], multiple: true }, { choices: ["a"] }, ["a"]],
  [{ type: "tags" }, { text: "salt, ,rope" }, ["salt", "rope"]],
])("the field %j takes %j as %j", (field, answer, value) => {
  expect(
    answerToFieldValue(
      { id: "f", name: "F", ...field } as Parameters<typeof answerToFieldValue>[0],
      answer,
      [],
    ),
  ).toEqual(value);
});

/**
 * The two spellings of St Bride's lead to the same id, so one place is made, under the name given
 * first. The last answer leaves nothing in Ann's body.
 */
const answered = sessionWith(ANN, {
  "characters.born": { newEntries: ["St. Brïde's"], text: "Behind the mill." },
  "characters.where": { newEntries: ["St Bride’s"] },
  "characters.friend": { newEntries: ["Bo"] },
  "characters.last-seen": { text: "No longer applies." },
});

test("answers become entries, fields, notes and relationships, and a name given twice one entry", () => {
  // Ann's text ends in blank lines, yet a single one stands between it and the note.
  const built = buildWorldBuilderSave(proposeChanges(answered, worldOf([ann])), [ann]);
  expect(built).toMatchObject({
    save: {
      entryEdits: [
        { type: "place", entry: { id: "st-bride-s", name: "St. Brïde's" } },
        { type: "character", entry: { id: "bo" } },
        {
          byteHash: "read",
          entry: { birthplace: "[[st-bride-s]]", current_location: "[[st-bride-s]]" },
          body: "Her own words.\n\n**Where did Ann grow up?**\n\nBehind the mill.\n",
        },
      ],
      relationships: [{ from: "ann", to: "bo", type: "friendship" }],
    },
  });
});

test("what needs a new entry is unticked with it, and cannot be saved without it", () => {
  const review = proposeChanges(answered, worldOf([ann]));
  // The first change creates the place. Unticking it takes along the changes that link to it,
  // while the note, Bo and the friendship do not need it and stay ticked.
  const without = setChangeTicked(review, review[0]!.key, false);
  expect(titles(without).filter((title) => title.startsWith("x"))).toEqual([
    "x A note on Ann",
    "x New character: Bo",
    "x Ann and Bo",
  ]);
  // Ticking a change again does not tick the entry that it needs, so the save is refused and names
  // the change.
  expect(buildWorldBuilderSave(setChangeTicked(without, review[1]!.key, true), [ann])).toEqual({
    ok: false,
    problems: ["The change to Ann needs an entry that is not ticked to be created."],
  });
});

test("a note names whoever is not made after all, and stands above the beats of a planner", () => {
  const beat = "<!-- beat: dawn -->\nShe wakes.\n";
  const person = (id: string, isNew: boolean) => ({ type: "character", id, name: id, isNew });
  const review: Review = [
    { kind: "create-entry", key: "bo", approved: false, source: undefined, entry: person("bo", true) },
    {
      kind: "add-note",
      key: "note",
      approved: true,
      source: undefined,
      entry: person("ann", false),
      text: "With [[bo]].",
    },
  ];
  // Bo is not ticked, so the link in the note would lead nowhere and his plain name takes its
  // place. The note goes in before the first beat, not at the end of the body.
  expect(buildWorldBuilderSave(review, [row("character", "Ann", {}, `Her days.\n\n${beat}`)])).toMatchObject({
    save: { entryEdits: [{ body: `Her days.\n\nWith bo.\n\n${beat}` }] },
  });
});

test.each([
  [[], "Ann is no longer in the world"],
  [[ann, row("character", "Bo")], "character bo already exists"],
  [[row("character", "Ann", { birthplace: "[[ford]]" })], "Birthplace for Ann has changed since"],
])("a world that changed under the review refuses the whole save (%#)", (rows, problem) => {
  // The review is the same in all three cases and just the rows at saving differ: Ann is gone, a
  // Bo has appeared, or her birthplace has been filled in.
  expect(buildWorldBuilderSave(proposeChanges(answered, worldOf([ann])), rows)).toEqual({
    ok: false,
    problems: [expect.stringContaining(problem)],
  });
});

test("what is there is neither made again nor replaced unasked, and a hidden value is not told", () => {
  const rows = [
    row("character", "Ann", { birthplace: "[[lair]]", field_spoilers: { birthplace: "hidden" } }),
    row("character", "Bo"),
    row("faction", "Ford"),
  ];
  const around = worldOf(rows, ["ann", "bo"]);
  const review = proposeChanges(
    sessionWith(ANN, {
      "characters.born": { newEntries: ["Ford"] },
      "characters.friend": { newEntries: ["Bo"] },
    }),
    around,
  );
  // Bo and his tie to Ann are there already, so nothing is proposed for them. The birthplace has a
  // value, and replacing it is left unticked for the person to decide.
  expect(titles(review, around)).toEqual(["x New place: Ford", "- Birthplace for Ann"]);
  // The faction Ford does not serve as a place, but it does hold the id “ford”, so the new place
  // gets the next one.
  expect(review[0]).toMatchObject({ entry: { id: "ford-2" } });
  expect(changeRowText(review[1]!, review, around.snapshot).replaces).toBe(
    "This replaces what is there now: ■ hidden by spoiler filter",
  );
});

test("answers about the world gather by topic, and are not written twice", () => {
  const session = sessionWith(WORLD_SUBJECT, {
    "nature.pest": { text: "Sand" },
    "species.who": { newEntries: ["龍", "鬼"] },
    "species.others": { yes: true },
  });
  const built = buildWorldBuilderSave(proposeChanges(session, worldOf([])), []);
  const rows = built.ok ? built.save.entryEdits : [];
  // Names in these characters give no id of their own, so the type is used and then numbered. The
  // notes of each topic share one entry.
  expect(rows.map(({ entry }) => entry.id)).toEqual([
    "world-notes-nature",
    "species",
    "species-2",
    "world-notes-species",
  ]);
  expect(rows[3]!.body).toContain("[[species]], [[species-2]]\n\n**Is there more");
  // The saved rows serve as the world here: the same session finds its entries and notes in place
  // and proposes nothing more.
  expect(proposeChanges(session, worldOf(rows))).toEqual([]);
});
