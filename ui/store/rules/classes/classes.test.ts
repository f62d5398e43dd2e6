/*
 * Follows a character through the changes that classes bring: assigning, answering choices,
 * changing level, removing, detaching and editing numbers and values by hand. Changes hand back a
 * character, or a result that carries either a character or a reason for refusal, and the tests
 * chain them by feeding one outcome into the next. Assignment ids are looked up after assigning,
 * since they are not known beforehand. The starting character is shared, so a change that wrote to
 * its input would disturb later tests.
 */
import { expect, test } from "vitest";
import type { FrontMatter } from "../../../../common/entries.ts";
import { classIdOf, readClassAssignments } from "./class-data.ts";
import type { ClassChoiceAnswer } from "./class-data.ts";
import { evaluateClasses } from "./class-evaluation.ts";
import {
  answerClassChoice,
  assignClass,
  charactersHoldingClass,
  choiceFeatureLabel,
  clearClassChoice,
  detachClass,
  editClassValue,
  entriesWithClassData,
  enumListUsages,
  removeClassAssignment,
  setClassLevel,
  setEffectiveStatValue,
  setOwnStatValue,
} from "./classes.ts";
import { CLASS_ROWS, CLASS_WORLD } from "../testing/class-world.ts";

/**
 * Has no class fields at all. Comparing a result with it therefore also shows that emptied fields
 * do not linger.
 */
const MIRA: FrontMatter = { id: "mira", name: "Mira" };

/**
 * A refusal throws its reason, so a broken setup fails here and not in a later expectation.
 */
function assign(character: FrontMatter, classId: string, level: unknown = 1): FrontMatter {
  const result = assignClass(character, CLASS_WORLD, classId, level);
  if (!result.ok) throw new Error(result.reason);
  return result.character;
}

/**
 * Takes the first assignment of the class and fails if there is none.
 */
function idOf(character: FrontMatter, classId: string): string {
  return readClassAssignments(character).find((assignment) => classIdOf(assignment) === classId)!.id;
}

/**
 * Takes a class id and finds the assignment itself, so the class must already be assigned.
 */
function answer(
  character: FrontMatter,
  classId: string,
  featureId: string,
  given: ClassChoiceAnswer,
): FrontMatter {
  const result = answerClassChoice(character, CLASS_WORLD, idOf(character, classId), featureId, given);
  if (!result.ok) throw new Error(result.reason);
  return result.character;
}

/**
 * Keeps the stored order, so the expectations check the position of new classes too.
 */
const classesOf = (character: FrontMatter) => readClassAssignments(character).map(classIdOf);

/** A fighter who chose to be a champion, who in turn has a squire. */
function champion(): FrontMatter {
  // The path choice belongs to level 3, hence the level given here.
  const chosen = answer(assign(MIRA, "fighter", 3), "fighter", "path", { entries: ["champion"] });
  // A link with its own display text must be understood as the plain id.
  return answer(chosen, "champion", "follower", { entries: ["[[squire|The squire]]"] });
}

test("a class is assigned once, at a whole level of at least 1", () => {
  // Each pair is the level asked for and the level stored. Infinity becomes 1 and not some highest
  // level, and 2.9 loses its fraction.
  for (const [level, stored] of [
    [0, 1],
    [-3, 1],
    ["x", 1],
    [Infinity, 1],
    [2.9, 2],
  ]) {
    expect(assign(MIRA, "fighter", level)["classes"]).toMatchObject([
      { class: "[[fighter]]", level: stored },
    ]);
  }
  const fighter = assign(MIRA, "fighter");
  const attempt = (classId: string, allowMulticlass: boolean, who = fighter) =>
    assignClass(who, CLASS_WORLD, classId, 1, { allowMulticlass });
  expect(attempt("ghost", true)).toEqual({ ok: false, reason: "class-missing" });
  // Allowing several classes does not allow the same one twice.
  expect(attempt("fighter", true)).toEqual({ ok: false, reason: "already-assigned" });
  expect(attempt("knight", false)).toEqual({ ok: false, reason: "multiclass-disallowed" });
  // The ban concerns a further class, so a character without one may still take the knight.
  expect(attempt("knight", false, MIRA).ok).toBe(true);
});

test("a choice takes only what it offers, and no more than it asks for", () => {
  const fighter = assign(MIRA, "fighter", 3);
  const id = idOf(fighter, "fighter");
  // Turns an accepted answer into null, so refusals and successes can be compared in the same way.
  const refusal = (assignmentId: string, featureId: string, given: ClassChoiceAnswer) => {
    const result = answerClassChoice(fighter, CLASS_WORLD, assignmentId, featureId, given);
    return result.ok ? null : result.reason;
  };
  expect(refusal("gone", "skill", {})).toBe("assignment-missing");
  expect(refusal(id, "gone", {})).toBe("feature-missing");
  expect(refusal(id, "kit", {})).toBe("not-a-choice");
  // The skill choice asks for a single value, and two are given.
  expect(refusal(id, "skill", { values: ["x", "y"] })).toBe("too-many");
  expect(refusal(id, "skill", { values: ["Stealth"] })).toBe("not-offered");
  expect(refusal(id, "path", { entries: ["squire"] })).toBe("not-offered");
  // Case and outer spaces do not matter, and a blank value is not counted; otherwise this would be
  // two values and too many.
  expect(refusal(id, "skill", { values: [" athletics ", " "] })).toBeNull();
});

test("chosen classes come with the answer and leave with it", () => {
  // The champion is part of the old and the new answer, so it must stay in place with its squire,
  // while the knight is added at the end.
  const both = answer(champion(), "fighter", "path", { entries: ["[[champion]]", "knight"] });
  expect(classesOf(both)).toEqual(["fighter", "champion", "squire", "knight"]);
  expect(readClassAssignments(both)[2]).toMatchObject({
    counts_toward_total: false,
    via_feature: "follower",
  });
  // Leaving the champion out of the answer removes two links of the chain: the champion, and the
  // squire that the champion's own choice brought.
  const knight = answer(both, "fighter", "path", { entries: ["knight"] });
  expect(classesOf(knight)).toEqual(["fighter", "knight"]);
  const cleared = clearClassChoice(knight, CLASS_WORLD, idOf(knight, "fighter"), "path");
  // The whole entry is compared to show that no empty `choices` is left behind.
  expect(cleared["classes"]).toEqual([{ id: expect.any(String), class: "[[fighter]]", level: 3 }]);
});

test("going down loses the answers of the lost levels and all they brought, going up keeps them", () => {
  // The skill answer belongs to a level the character keeps below, so it has to survive the way
  // down.
  const mira = answer(champion(), "fighter", "skill", { values: ["Athletics"] });
  const id = idOf(mira, "fighter");
  const up = setClassLevel(mira, CLASS_WORLD, id, 4);
  expect(classesOf(up)).toEqual(["fighter", "champion", "squire"]);
  // Level 2 lies below the path choice, so its answer goes, and with it the champion and the
  // squire.
  const down = setClassLevel(up, CLASS_WORLD, id, 2);
  expect(down["classes"]).toEqual([
    { id, class: "[[fighter]]", level: 2, choices: { skill: { values: ["Athletics"] } } },
  ]);
  // An unknown id returns the very same object, not an equal copy.
  expect(setClassLevel(mira, CLASS_WORLD, "gone", 2)).toBe(mira);
});

test("removing a class removes what it brought and the numbers of stats nobody has any more", () => {
  // The brawler also defines strength, fame comes from the champion, and "own" belongs to no
  // class. That covers a number still in use, one that is orphaned and one that must never be
  // touched.
  const mira = { ...assign(champion(), "brawler"), class_stats: { strength: 15, fame: 9, own: 1 } };
  const left = removeClassAssignment(mira, CLASS_WORLD, idOf(mira, "fighter"));
  expect(classesOf(left)).toEqual(["brawler"]);
  expect(left["class_stats"]).toEqual({ strength: 15, own: 1 });
  // The copy has a feature of the same id, but it was not the one that brought the champion.
  expect(classesOf(removeClassAssignment(mira, CLASS_WORLD, idOf(mira, "brawler")))).toEqual([
    "fighter",
    "champion",
    "squire",
  ]);
  // Oath is the only number here, so the whole `class_stats` field has to go with it.
  const alone = assign({ ...MIRA, class_stats: { oath: "x" } }, "fighter");
  expect(removeClassAssignment(alone, CLASS_WORLD, idOf(alone, "fighter"))).toEqual(MIRA);
});

test("a change keeps what it does not understand in the file", () => {
  // Mixes a bare string, an entry without an id but with an extra field, and an entry that names
  // no class.
  const strange = { ...MIRA, classes: ["odd", { class: "fighter", level: 2, mood: "grim" }, { level: 3 }] };
  const changed = setClassLevel(strange, CLASS_WORLD, idOf(strange, "fighter"), 3);
  // The second entry gets an id that follows from its position, and its extra field stays. The
  // entries that cannot be read keep their places.
  expect(changed["classes"]).toEqual([
    "odd",
    { id: "class_2", class: "fighter", level: 3, mood: "grim" },
    { level: 3 },
  ]);
});

test("values are kept and taken away by hand on top of what classes grant", () => {
  // Applies the edits from left to right, each to the result of the one before.
  const values = (...edits: [string, "add" | "remove", boolean][]) =>
    edits.reduce<FrontMatter>((who, edit) => editClassValue(who, "skills", ...edit), MIRA)["class_values"];
  // The value is stored trimmed, and the same value in another case is not added again.
  expect(values([" Stealth ", "add", false], ["stealth", "add", false])).toEqual({
    skills: { added: ["Stealth"] },
  });
  // With true as the last argument a removal is recorded. With false, as in the last case below,
  // it merely takes back an earlier addition.
  expect(values(["Stealth", "remove", true])).toEqual({ skills: { removed: ["Stealth"] } });
  // Adding the value back cancels the removal instead of recording an addition, and the emptied
  // field disappears.
  expect(values(["Stealth", "remove", true], ["stealth", "add", true])).toBeUndefined();
  expect(values(["Stealth", "add", false], ["Stealth", "remove", false])).toBeUndefined();
});

test("a detached class leaves what it gave, but not what the user took away", () => {
  let mira = answer(assign(MIRA, "fighter", 3), "fighter", "path", { entries: ["banner", "knight"] });
  mira = answer(mira, "fighter", "skill", { values: ["Athletics"] });
  mira = editClassValue(mira, "skills", "Long swords", "remove", true);
  const detached = detachClass(mira, CLASS_WORLD, "fighter");
  // The chosen skill and the entries become the character's own, while the knight leaves because
  // the fighter's choice brought it. Long swords stays under `removed` and must not turn up under
  // `added`, or the value the user took away would return.
  expect(detached).toEqual({
    ...MIRA,
    class_values: { skills: { removed: ["Long swords"], added: ["Athletics"] } },
    class_entries: ["[[banner]]", "[[shield]]"],
  });
  expect(detachClass(mira, CLASS_WORLD, "squire")).toBe(mira);
});

test("a stat comes out at the value the user gave it, whatever the classes add", () => {
  // The class adds a different amount to strength at these two levels, so the stored number has to
  // make up for it each time to arrive at 17.
  for (const level of [2, 4]) {
    const mira = assign(MIRA, "fighter", level);
    const changed = setEffectiveStatValue(mira, evaluateClasses(mira, CLASS_WORLD), "strength", 17);
    const strength = evaluateClasses(changed, CLASS_WORLD).stats.find(({ key }) => key === "strength");
    expect(strength).toMatchObject({ effective: 17, modifier: 3 });
    // Giving null takes the own number away, which must restore the character as it was before the
    // edit.
    expect(setOwnStatValue(changed, "strength", null)).toEqual(mira);
  }
});

test("finds where a pick list is used and who has class data", () => {
  // `as const` keeps the type as the literal "enum_list" instead of widening it to any string.
  const field = { id: "talents", name: "Talents", type: "enum_list", source: "skills" } as const;
  const schema = {
    id: "character",
    name: "Character",
    folder: "characters",
    sort_order: 1,
    custom: false,
    fields: [field],
  };
  // One class row keeps the expected list short. Class features come before schema fields, and a
  // count of one is written in the singular.
  expect(
    enumListUsages(CLASS_ROWS.slice(0, 1), [schema], "skills").map(({ kind, detail }) => [kind, detail]),
  ).toEqual([
    ["class-feature", "level 1: adds 1 value"],
    ["class-feature", "level 1: choose 1 of 1 value"],
    ["schema-field", "field: talents"],
  ]);

  // In order: no class data, a class, an empty field and a switch set to false.
  const rows = [
    MIRA,
    assign(MIRA, "fighter"),
    { ...MIRA, class_values: {} },
    { ...MIRA, class_show_total: false },
  ].map((entry) => ({ type: "character", entry }));
  // An empty object does not count as class data, but false does, because it is a setting the
  // character really has.
  expect(entriesWithClassData(rows)).toEqual([rows[1], rows[3]]);
  expect(charactersHoldingClass(rows, "fighter")).toEqual([{ character: rows[1] }]);
});

test("a choice is shown with its own label, or with what it asks for", () => {
  // Borrows the parameter type from the function, so the samples follow its signature.
  const label = (feature: Parameters<typeof choiceFeatureLabel>[0]) =>
    choiceFeatureLabel(feature, CLASS_WORLD.enumLists);
  // A label of blanks counts as none.
  expect(label({ id: "a", type: "choose_entries", count: 2, options: [], label: " " })).toBe("Choose 2");
  expect(label({ id: "a", type: "choose_type", count: 1, entry_type: "artifact" })).toBe(
    "Choose 1 from all item entries",
  );
  expect(label({ id: "a", type: "choose_type", count: 1, entry_type: "spell", label: "A spell" })).toBe(
    "A spell",
  );
  expect(label({ id: "a", type: "choose_from_list", count: 3, list: "skills" })).toBe("Choose 3 from Skills");
  // A list that is not known is shown by its id.
  expect(label({ id: "a", type: "choose_from_list", count: 3, list: "gone" })).toBe("Choose 3 from gone");
});
