/*
 * Checks the helpers of the class editor as plain functions on small hand-made stats, levels and
 * features, without rendering anything. Patches are applied with `patchedRecord` before they are
 * compared, so the tests judge the record that results and not the patch. Several inputs are
 * broken on purpose, with stray values, unknown keys or formulas that name each other, to pin down
 * that such data is carried along or reported instead of throwing. The option filters of the class
 * sheet are tested here too.
 */
import { expect, test } from "vitest";

import type { ClassFeature, ClassStatDef } from "../../store/rules/classes/class-data.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import {
  changeStatType,
  classStatPreviewValues,
  deleteLevelQuestion,
  featureSummary,
  statKeyFor,
  withStatKeyRenamed,
} from "./class-edits.ts";
import { optionFacets } from "./class-sheet.ts";

/**
 * A number stat whose label equals its key unless `more` says otherwise.
 */
const stat = (key: string, more: Partial<ClassStatDef> = {}): ClassStatDef => ({
  key,
  label: key,
  type: "number",
  ...more,
});
const worked = (key: string, formula: string) => stat(key, { mode: "calculated", formula });
/**
 * The only list handed to `changeStatType`, so `skills` in an expected result means the fallback
 * to the first list was taken, while `other` means the stat kept its own.
 */
const SKILLS = { id: "skills", name: "Skills", values: [], created_at: "", updated_at: "" };

test.each<[Partial<ClassStatDef>, ClassStatDef["type"], object]>([
  [
    { type: "score", mode: "calculated", formula: "1", signed: true, proficiency_bonus: true, default: 3 },
    "text",
    {},
  ],
  [{ type: "text", default: "x" }, "score", { default: 10 }],
  [{ default: 3, signed: true }, "score", { default: 3, signed: true }],
  [{ default: 3 }, "boolean", { default: false }],
  [{ type: "entry", entry_type: "spell" }, "enum", { list: "skills" }],
  [{ type: "enum", list: "other" }, "enum_list", { list: "other" }],
  [{ type: "enum", list: "other" }, "entry", {}],
])("a stat %j that becomes %s keeps only what that kind has", (before, type, kept) => {
  // `toStrictEqual` tells a missing key from one that is undefined, so this also proves that the
  // dropped fields are really gone from the record.
  const def = stat("a", before);
  expect(patchedRecord(def, changeStatType(def, type, [SKILLS]))).toStrictEqual({
    key: "a",
    label: "a",
    type,
    ...kept,
  });
});

test("the sample character shows what defaults and formulas come to, and no value for a broken one", () => {
  // `plain` is a score of 10 and is raised to 16, so `later` is 16 - 16 = 0 and `third` is 10 / 3
  // + 0, rounded to 3.33. `third` names a stat defined after it, so order must not matter. `hen`
  // and `egg` need each other and get no value.
  const previews = classStatPreviewValues([
    worked("third", "10 / 3 + stat.later"),
    worked("later", "stat.plain - 16"),
    stat("plain", { type: "score", default: 10 }),
    stat("own", { type: "score", default: 12 }),
    stat("written", { default: "7" }),
    stat("nonsense", { default: "many" }),
    stat("oath", { type: "text" }),
    worked("of_text", "stat.oath"),
    worked("hen", "stat.egg"),
    worked("egg", "stat.hen"),
  ]);
  // `oath` is missing here because text stats are not previewed, while `of_text`, a numeric stat
  // that reads it, is listed with null.
  expect(Object.fromEntries([...previews].map(([key, { value }]) => [key, value]))).toEqual({
    third: 3.33,
    later: 0,
    plain: 16,
    own: 12,
    written: 7,
    nonsense: 0,
    of_text: null,
    hen: null,
    egg: null,
  });
});

test.each([
  ["Hit points", "hit_points_2"],
  ["Éclat!", "eclat"],
  ["2nd wind", "stat_2nd_wind"],
  ["?", "stat"],
])("a stat called %s gets a key that a formula can name", (label, key) => {
  // `hit_points` is taken in each case, but only the first label runs into it and gets a number.
  expect(statKeyFor(label, ["hit_points"])).toBe(key);
});

test("formulas and features follow a stat to its new key, and those of a longer key do not", () => {
  // The id is built from the old key and must stay the same after the rename; only `stat` may
  // change.
  const raise = (key: string) => ({ id: key, type: "affect_stat", stat: key });
  const levels = [{ features: [raise("str"), raise("strike")] }, "stray"];
  // `strike` begins with `str` and must not be touched. The 7 and "stray" are no records and have
  // to come back in place, since positions count.
  expect(
    withStatKeyRenamed([stat("str"), worked("a", "stat.str+stat.strike"), 7], levels, 0, "might"),
  ).toEqual({
    stats: [{ ...stat("str"), key: "might" }, worked("a", "stat.might+stat.strike"), 7],
    levels: [{ features: [{ ...raise("str"), stat: "might" }, raise("strike")] }, "stray"],
  });
});

test.each<[ClassFeature, string]>([
  [{ id: "f", type: "affect_stat", stat: "hp", op: "subtract", value: 2 }, "Health −2"],
  [{ id: "f", type: "affect_stat", stat: "gone", op: "set", value: 2 }, "gone set 2"],
  [{ id: "f", type: "grant_entries", entries: ["[[a]]", "[[b]]"] }, "Gain 2 entries"],
  [{ id: "f", type: "add_enum_values", list: "skills", values: [] }, "Skills: add 0"],
])("a feature is summed up in a line", (feature, line) => {
  // `gone` has no definition, so its key stands in for the label.
  expect(featureSummary(feature, new Map([["skills", SKILLS]]), [stat("hp", { label: "Health" })])).toBe(
    line,
  );
});

test("the question before a level is deleted says what shifts, and for whom", () => {
  // Level 2 of 4 has levels after it and characters that hold the class, so all three sentences
  // appear. Level 4 is the last and nobody holds it, so only the first is left.
  expect(deleteLevelQuestion({ features: [1, 2] }, 2, 4, 3)).toBe(
    "Delete level 2?\n\n2 features on it go. Levels 3 to 4 shift down to become 2 to 3. 3 characters read this class and will resolve against the new numbering on next open.",
  );
  expect(deleteLevelQuestion({ title: "Master", features: [1] }, 4, 4, 0)).toBe(
    "Delete level 4 (Master)?\n\n1 feature on it go.",
  );
});

test("a long list of options is filtered only by what tells them apart", () => {
  const options = [
    { kind: "fire", tags: ["spell", "loud", "quick"] },
    { kind: "fire", tags: ["spell", "quick"] },
    { tags: ["spell", "dear"] },
  ];
  // All three options have the tag `spell` and only one kind occurs, so neither helps to filter.
  // `quick` occurs twice and comes first; `dear` and `loud` occur once each and follow by name.
  expect(optionFacets(options)).toEqual({ kinds: [], tags: ["quick", "dear", "loud"] });
  expect(optionFacets([...options, { kind: "air" }]).kinds).toEqual(["air", "fire"]);
});
