/*
 * Checks what the previews report before a class change is made, and how an item's roll is worked
 * out. The tests share one character and one small world of classes, and pass an assignment id, or
 * a class id for an addition, to the preview under test. Expected ids, labels and numbers are
 * written out by hand, so a change to the shared world can break them even when the code is right.
 */
import { expect, test } from "vitest";
import type { FrontMatter } from "../../../../common/entries.ts";
import { evaluateClasses } from "./class-evaluation.ts";
import {
  previewClassAddition,
  previewClassLevelChange,
  previewClassRemoval,
  rateItemRolls,
} from "./class-previews.ts";
import { CLASS_WORLD } from "../testing/class-world.ts";

/**
 * The champion entry names the fighter's "path" choice as its source, so it goes when that answer
 * goes. The knight has no such link and outlives the fighter.
 */
const MIRA: FrontMatter = {
  id: "mira",
  classes: [
    { id: "f", class: "[[fighter]]", level: 3, choices: { path: { entries: ["[[champion]]"] } } },
    { id: "c", class: "[[champion]]", level: 1, via_feature: "path", via_assignment: "f" },
    { id: "k", class: "[[knight]]", level: 1 },
  ],
};

const idsOf = (features: { feature: { id: string } }[]) => features.map(({ feature }) => feature.id);

test("a level change tells the levels passed, the classes lost and the numbers that change", () => {
  const down = previewClassLevelChange(MIRA, CLASS_WORLD, "f", 1)!;
  expect(down).toMatchObject({ from: 3, to: 1, direction: "down", className: "Fighter" });
  // Going from 3 to 1 passes levels 2 and 3. Features of level 1 stay with the class and must not
  // be listed.
  expect(idsOf(down.features)).toEqual(["str-2", "path", "kit"]);
  expect(idsOf(down.choices)).toEqual(["path"]);
  expect(down.removedAssignments.map(({ className }) => className)).toEqual(["Champion"]);
  // Fame belongs to the champion and disappears with it, so it is missing here: a stat is compared
  // when it exists on both sides.
  expect(down.recalculated).toEqual([
    { key: "strength", label: "Strength", before: 12, after: 10 },
    { key: "health", label: "Health", before: 11, after: 3.33 },
    { key: "might", label: "Might", before: 1, after: 0 },
  ]);

  const up = previewClassLevelChange(MIRA, CLASS_WORLD, "f", 4)!;
  expect(up).toMatchObject({ direction: "up", removedAssignments: [] });
  expect(idsOf(up.grants)).toEqual(["str-4"]);
  expect(previewClassLevelChange(MIRA, CLASS_WORLD, "f", 3)).toMatchObject({
    direction: "same",
    features: [],
    after: MIRA,
  });
  // A class of one level stays there, so the preview must not promise another.
  expect(previewClassLevelChange(MIRA, CLASS_WORLD, "k", 5)).toMatchObject({
    from: 1,
    to: 1,
    direction: "same",
  });
  expect(previewClassLevelChange(MIRA, CLASS_WORLD, "gone", 1)).toBeNull();
});

test("a removal tells what goes with the class and what another class keeps", () => {
  const whole = previewClassRemoval(MIRA, CLASS_WORLD, "f")!;
  expect(whole.removedAssignments.map(({ className }) => className)).toEqual(["Champion"]);
  expect(idsOf(whole.choicesMade)).toEqual(["path"]);
  expect(whole.lostValues).toEqual([{ listId: "skills", values: ["Long swords"] }]);
  // The six include stats of the champion, which leaves together with the fighter.
  expect(whole.uniqueStats).toHaveLength(6);

  const part = previewClassRemoval(MIRA, CLASS_WORLD, "c")!;
  // Strength survives the champion because another class still defines it, while fame had no other
  // source.
  expect(part.uniqueStats.map(({ key }) => key)).toEqual(["fame"]);
  expect(part.sharedStats.map(({ key }) => key)).toEqual(["strength"]);
  expect(part).toMatchObject({ removedAssignments: [], lostValues: [] });
});

test("an addition tells what is new up to the level", () => {
  // Wrapping and flattening turns the untyped field into an array, and the slice then drops the
  // fighter, leaving the champion and the knight.
  const preview = previewClassAddition(
    { classes: [MIRA["classes"]].flat().slice(1) },
    CLASS_WORLD,
    "fighter",
    2,
  )!;
  expect(preview.sharedStats.map(({ key }) => key)).toEqual(["strength"]);
  expect(preview.newStats).toHaveLength(4);
  expect(preview).toMatchObject({
    level: 2,
    grantCount: 2,
    choiceCount: 1,
    features: [{ number: 1 }, { number: 2 }],
  });
  expect(previewClassAddition(MIRA, CLASS_WORLD, "gone", 1)).toBeNull();
});

test("an item rolls with its stat, and with the bonus when the character is proficient", () => {
  // The character's own strength of 5 ends up as 7 once the classes have added 2.
  const evaluation = evaluateClasses({ ...MIRA, class_stats: { strength: 5 } }, CLASS_WORLD);
  const rate = (roll_stat: string, proficiency_category: string) =>
    rateItemRolls(evaluation, [{ id: "x", name: "X", roll_stat, proficiency_category }])[0]!;
  // Strength 7 gives −2.
  expect(rate(" strength ", "LONG SWORDS")).toMatchObject({
    rated: true,
    proficient: true,
    total: 0,
    dice: "1d20 +0",
    why: "LONG SWORDS · uses Strength −2 · Proficiency +2",
  });
  expect(rate("strength", "Axes")).toMatchObject({
    bonus: 0,
    dice: "1d20 −2",
    why: "Axes · uses Strength −2",
  });
  expect(rate("prof", "Axes")).toMatchObject({ modifier: 2 });
  expect(rate("luck", "Axes")).toMatchObject({
    rated: false,
    total: null,
    why: "unrated: no stat called luck",
  });
  // Oath is found, so its label comes back, but it yields no number to roll with.
  expect(rate("oath", "Axes")).toMatchObject({ statLabel: "Oath", why: "unrated: no stat called oath" });
  expect(rate("strength", " ").why).toBe("unrated: the item does not say which stat or proficiency it uses");
});
