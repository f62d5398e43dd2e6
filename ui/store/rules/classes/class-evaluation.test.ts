/*
 * Runs the class evaluation on small characters and checks the whole result: stats with their
 * source lines, held values, open choices and problems. The tests build a character's front
 * matter, pass it with a class context to `evaluateClasses`, and compare what comes back. Some use
 * the shared `CLASS_WORLD`, others a context made on the spot from one odd class. The last test
 * calls `describeStatSource` directly with effects built by hand.
 */
import { expect, test } from "vitest";
import type { FrontMatter } from "../../../../common/entries.ts";
import { classContextOf } from "./class-data.ts";
import { describeStatSource, evaluateClasses } from "./class-evaluation.ts";
import type { StatEffect } from "./class-evaluation.ts";
import { CLASS_WORLD } from "../testing/class-world.ts";

/**
 * Builds a new `classes` array on each call, so a test may push a second class onto it without
 * touching another test. `more` adds or replaces fields of the character, `assignment` those of
 * its one class row.
 */
const fighter = (level: unknown, more: FrontMatter = {}, assignment: FrontMatter = {}): FrontMatter => ({
  id: "mira",
  classes: [{ id: "f", class: "[[fighter]]", level, ...assignment }],
  ...more,
});

function statsOf(character: FrontMatter) {
  const { stats } = evaluateClasses(character, CLASS_WORLD);
  return Object.fromEntries(stats.map((stat) => [stat.key, stat]));
}

test("a stat starts from its default or the last set value, and effects of reached levels come on top", () => {
  expect(statsOf(fighter(1))["strength"]).toMatchObject({
    effective: 10,
    modifier: 0,
    sourceLine: "Fighter",
  });
  // The +2 gained at level 2 lands on the start of 10, and the modifier is floor((12 − 10) / 2) =
  // 1.
  expect(statsOf(fighter(2))["strength"]).toMatchObject({
    effective: 12,
    modifier: 1,
    sourceLine: "Fighter · +2 over 1 level",
  });
  // The `set` to 18 at level 4 replaces the start and cancels the earlier +2, so the result is 18
  // and not 20.
  expect(statsOf(fighter(4))["strength"]).toMatchObject({
    effective: 18,
    sourceLine: "Fighter 18 at level 4 · Fighter 2 superseded",
  });
  // The entered 7 replaces the start of 10 and the +2 still applies: 7 + 2 = 9. The modifier is
  // floor(−0.5) = −1, and the line shows 7 − 10 = −3 by hand.
  expect(statsOf(fighter(2, { class_stats: { strength: 7, oath: "Truth" } }))).toMatchObject({
    strength: { effective: 9, modifier: -1, sourceLine: "Fighter · +2 over 1 level · −3 by hand" },
    oath: { effective: "Truth", modifier: null },
  });
});

test("calculated stats are worked out from the others, in whatever order they stand", () => {
  // The entered 99 has no effect, because own values are read for manual stats only. At level 4
  // the formula gives 4 * 10 / 3 + 4 = 17.333…, rounded to 17.33.
  const { health, might } = statsOf(fighter(4, { class_stats: { health: 99 } }));
  expect(might).toMatchObject({ effective: 4, problem: null });
  expect(health).toMatchObject({ effective: 17.33, sourceLine: "class_level * 10 / 3 + stat.might" });
});

test("a broken formula is told where it is broken and where it is used", () => {
  const entry = {
    id: "odd",
    class_stats: [
      { key: "a", type: "number", mode: "calculated", formula: "stat.b + 1" },
      { key: "b", type: "number", mode: "calculated", formula: "stat.gone" },
      { key: "c", type: "number", mode: "calculated", formula: "stat.empty" },
      { key: "empty", type: "number" },
    ],
  };
  const ctx = classContextOf([{ type: "class", entry }], []);
  const { stats } = evaluateClasses({ classes: [{ class: "[[odd]]", level: 1 }] }, ctx);
  // A failed stat stays null, so `a` complains about `b` while `b` names the real cause. `empty`
  // is manual, and having no value is not a problem in itself.
  expect(stats.map(({ key, effective, problem }) => [key, effective, problem])).toEqual([
    ["a", null, "b has no value yet"],
    ["b", null, "no stat is called gone"],
    ["c", null, "empty has no value yet"],
    ["empty", null, null],
  ]);
});

test("a character holds what it was granted, chose and added, less what it took away", () => {
  const character = fighter(
    1,
    { class_values: { skills: { removed: ["long swords"], added: ["Cooking"] } } },
    { choices: { skill: { values: ["Athletics"] } } },
  );
  // “long swords” takes away the granted “Long swords”, so removal does not depend on the case of
  // the text.
  expect([...evaluateClasses(character, CLASS_WORLD).heldValues]).toEqual([
    [
      "skills",
      [
        { value: "Athletics", granted: true },
        { value: "Cooking", granted: false },
      ],
    ],
  ]);
  expect(evaluateClasses(fighter(1), CLASS_WORLD).heldValues.get("skills")).toEqual([
    { value: "Long swords", granted: true },
  ]);
});

test("choices wait for an answer, and the total level leaves out what does not count", () => {
  const character = fighter(3);
  (character["classes"] as unknown[]).push({
    id: "k",
    class: "[[knight]]",
    level: 1,
    counts_toward_total: false,
  });
  const { assignments, totalLevel } = evaluateClasses(character, CLASS_WORLD);
  expect(totalLevel).toBe(3);
  // Looks through all levels, not just those reached, since `outstanding` does not depend on the
  // level.
  const open = assignments[0]!.levels
    .flatMap((level) => level.features)
    .filter(({ outstanding }) => outstanding);
  expect(open.map(({ feature }) => feature.id)).toEqual(["skill", "path"]);
});

test("what does not fit is reported once, with the class and the thing named", () => {
  const entry = {
    id: "odd",
    name: "Odd",
    class_stats: [{ key: "sum", label: "Sum", type: "number", mode: "calculated", formula: "1" }],
    class_levels: [
      {
        features: [
          { id: "1", type: "affect_stat", stat: "luck", op: "add", value: 1 },
          { id: "2", type: "affect_stat", stat: "sum", op: "add", value: 1 },
          { id: "3", type: "choose_from_list", list: "tools", count: 1 },
          { id: "4", type: "choose_entries", options: ["[[ghost]]"], count: 1 },
        ],
      },
    ],
  };
  const ctx = classContextOf([{ type: "class", entry }], []);
  // `old` and `older` both match no feature, yet they lead to one problem because their messages
  // are identical.
  const choices = { "4": { entries: ["[[ghost]]"] }, old: { values: ["x"] }, older: { values: ["y"] } };
  const classes = [
    { id: "a", class: "[[odd]]", level: 2, choices },
    { id: "b", class: "[[lost]]", level: 1 },
  ];
  expect(evaluateClasses({ classes }, ctx).problems.map(({ kind }) => kind)).toEqual([
    "level-out-of-range",
    "orphan-choice",
    "affect-stat-unknown",
    "affect-stat-calculated",
    "enum-list-missing",
    "choice-option-missing",
    "choice-entry-missing",
    "class-missing",
  ]);
  // A level that is no number is evaluated as 1 and still reported.
  expect(evaluateClasses(fighter("third"), CLASS_WORLD).problems).toMatchObject([
    { kind: "level-out-of-range" },
  ]);
  // Choices that wait for an answer are not problems: this character has two of them.
  expect(evaluateClasses(fighter(3), CLASS_WORLD).problems).toEqual([]);
});

test("the source line adds up the levels that count", () => {
  const effect = (
    op: StatEffect["op"],
    value: number,
    levelNumber: number,
    superseded = false,
  ): StatEffect => ({
    op,
    value,
    className: "Monk",
    levelNumber,
    superseded,
  });
  const definedBy = [
    { assignmentId: "m", className: "Monk" },
    { assignmentId: "f", className: "Fighter" },
  ];
  const line = (...ops: StatEffect[]) =>
    describeStatSource({ ops, definedBy, handEdited: false, base: 1 }, 1);
  expect(line(effect("add", 2, 1), effect("subtract", 2, 3))).toBe("Monk · Fighter · +0 over 2 levels");
  // The first `set` in force is the one named, and with it the list of defining classes is
  // dropped, so Fighter does not appear.
  expect(
    line(effect("set", 5, 1, true), effect("set", 6, 2), effect("set", 7, 3), effect("subtract", 1, 3)),
  ).toBe("Monk 6 at level 2 · −1 over 1 level · Monk 5 superseded");
});
