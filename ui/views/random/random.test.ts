/*
 * Checks the logic behind random rolls as plain functions, with nothing rendered. Chance is pinned
 * by handing in a source of fixed numbers, so that each expected result can be worked out by hand.
 * Small builders make entries, pick lists and name steps with just the fields that a case needs.
 * The culture sources are built once and shared by both tests of names.
 */
import { expect, test } from "vitest";

import type { EnumList } from "../../../common/one-file.ts";
import type { RandomFilterSet } from "../../../common/random-filter-sets.ts";
import type { NamePatternStep } from "../../../common/world-settings.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { buildRandomName, cultureNameSources } from "./random-name.ts";
import { chooseRollList, entryRollPool, type EntryScope } from "./random-tables.ts";
import { weightedDraw } from "./weighted-draw.ts";

// The shares run 0.005, 0.015 up to 0.995. With a total weight of 4, fog is hit while share × 4
// stays below 3, so 0.745 still gives fog and 0.755 gives rain: 75 of 100.
test("an item comes up as often as its weight says", () => {
  const items = [
    { item: "fog", weight: 3 },
    { item: "rain", weight: 1 },
  ];
  // One draw from the middle of each hundredth.
  const draws = Array.from({ length: 100 }, (_, part) =>
    weightedDraw(items, 1, { repeats: true }, () => (part + 0.5) / 100),
  );
  expect(draws.flat().filter((item) => item === "fog")).toHaveLength(75);
});

// Five are asked for and three exist, so the draw has to end when the pool is empty. The share
// 0.999 picks the last of what is left, which gives c, b, a; hence the sorting before the
// comparison.
test("without repeats every item comes up once at most", () => {
  const items = ["a", "b", "c"].map((item) => ({ item, weight: 0.1 }));
  expect(weightedDraw(items, 5, { repeats: false }, () => 0.999).toSorted()).toEqual(["a", "b", "c"]);
});

/**
 * The extra fields are spread last, so a case can add to the entry or replace its id, name or
 * type.
 */
const row = (type: string, id: string, fields: object = {}): LoadedEntry => ({
  type,
  relativePath: "",
  entry: { id, name: id, entry_type: type, ...fields },
  body: "",
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "",
});

test("a roll on entries draws from what was asked for", () => {
  const entries = [
    row("asset", "map.png"),
    row("place", "holm"),
    row("place", "stub", { needs_followup: true }),
  ];
  // The empty lists stand for no restriction: holm has no tags or worlds and still passes.
  const filters = { types: ["place"], spoilerLevels: [], worlds: [], tags: [], licenses: [], fileTypes: [] };
  // This set leaves out stubs by its own flag, whatever the roll itself asks for.
  const places = { id: "p", exclude_stubs: true, filters: { ...filters, search: "", sortKey: null } };
  const pool = (scope: EntryScope, leaveOutFollowUps = false) =>
    entryRollPool(entries, scope, [places as unknown as RandomFilterSet], { leaveOutFollowUps }).map(
      ({ entry }) => entry.id,
    );
  // A roll on everything does not give assets; map.png comes up only when its type is asked for.
  expect(pool("all")).toEqual(["holm", "stub"]);
  expect(pool("all", true)).toEqual(["holm"]);
  expect(pool("type:asset")).toEqual(["map.png"]);
  // The stub is missing although leaveOutFollowUps is false here, because the set excludes it.
  expect(pool("set:p")).toEqual(["holm"]);
  // The id of a set that does not exist gives an empty pool, not every entry.
  expect(pool("set:deleted")).toEqual([]);
});

// An id counts only if it is still among the lists, so "gone" is passed over at either place.
// Without lists the answer is null.
test("the roller opens on the address's list, else on the last one, else on the first", () => {
  const ids = ["a", "b", "c"];
  expect(chooseRollList(ids, "c", "b")).toBe("c");
  expect(chooseRollList(ids, "gone", "b")).toBe("b");
  expect(chooseRollList(ids, null, "gone")).toBe("a");
  expect(chooseRollList([], "a", "b")).toBeNull();
});

const list = (id: string, ...values: string[]): EnumList => ({
  id,
  name: `List ${id}`,
  values: values.map((value) => ({ id: `v_${value}`, value })),
  created_at: "",
  updated_at: "",
});
/**
 * The four labels cover the cases apart: two values, a single one, a list without values, and a
 * list id that is not among the lists given.
 */
const sources = cultureNameSources(
  ["elves"],
  [
    {
      id: "elves",
      name: "Elves",
      frontmatter: {
        name_lists: [
          { label: "Given", list: "two" },
          { label: "House", list: "one" },
          { label: "Title", list: "none" },
          { label: "Old", list: "gone" },
        ],
      },
    },
  ],
  [list("two", "Ann", "Bo"), list("one", "Oak"), list("none")],
);
const draw = (label: string): NamePatternStep => ({ kind: "list", culture: "elves", label });
const text = (words: string): NamePatternStep => ({ kind: "text", text: words });

test("a name takes different values of a list as long as it has them", () => {
  // A source that answers 0 takes the first value still free. Given yields Ann, then Bo because
  // Ann is used; House has only Oak, so Oak comes twice.
  const steps = [draw("Given"), text(" of "), draw("Given"), draw("House"), draw("House")];
  expect(buildRandomName(steps, sources, () => 0)).toEqual({ ok: true, name: "Ann of Bo Oak Oak" });
});

test("no name is made while a step is not usable, and each reason is told once", () => {
  // The blank and the empty text share one reason, which appears once, at the place of the first.
  // Nick is a label that the culture does not have.
  const steps = [text(" "), draw("Title"), draw("Old"), draw("Nick"), text("")];
  expect(buildRandomName(steps, sources)).toEqual({
    ok: false,
    problems: [
      "A text step needs some text.",
      "List none has no names yet. Add some on the Elves culture.",
      "Elves Old has no names yet. Add some on the Elves culture.",
      "Nick is not a name type of this character’s cultures any more. Remove the step.",
    ],
  });
  expect(buildRandomName([], sources)).toEqual({
    ok: false,
    problems: ["Add a step with + to build the name."],
  });
});
