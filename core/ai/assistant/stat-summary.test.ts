/*
 * Checks the line of stats that an entry gets from its own fields and, for a character, from its
 * species.
 */
import { expect, test } from "vitest";
import type { Schema } from "../../../common/schemas.ts";
import { entry } from "../lore/entry-testing.ts";
import { attachStatSummaries } from "./stat-summary.ts";

/**
 * Size has a different type in the two schemas, so the dwarf's "short" must never reach a
 * character. Age lies outside the stat block and must not be shown.
 */
const schema = (id: string, sizeType: string) =>
  ({
    id,
    fields: [
      { id: "str", name: "Strength", type: "number", group: "stat_block" },
      { id: "spd", name: "Speed", type: "number", group: "stat_block" },
      { id: "size", name: "Size", type: sizeType, group: "stat_block" },
      { id: "age", name: "Age", type: "number" },
    ],
  }) as Schema;
const dwarf = entry("species", "Dwarf", { str: 12, spd: 25, size: "short" });

// A field of blanks counts as empty and is filled from the species, but 0 is a value of its own.
// The text "12" equals the dwarf's number 12 once both are rendered, so no comparison is added.
test.each([
  [{ species: "[[dwarf|Dwarves]]", str: 14, spd: " " }, "Strength 14 (Dwarf: 12), Speed 25 (from Dwarf)"],
  [{ species: [3, "[[]]", "dwarf"], str: "12", spd: 0 }, "Strength 12, Speed 0 (Dwarf: 25)"],
  [{ species: "[[gone]]", str: 9 }, "Strength 9"],
  [{ age: 40, left_over: 3 }, undefined],
])("tells the stats of %j", (fields, stats) => {
  const schemas = [schema("character", "number"), schema("species", "text")];
  expect(attachStatSummaries([entry("character", "Mira", fields), dwarf], schemas)[0]?.stats).toBe(stats);
});
