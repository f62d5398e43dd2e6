/*
 * Checks the library's orders from both ends: sortRows puts a few rows in order by the text of a
 * sort key, while fieldSortOptions and usableSortKey decide which keys are offered and which fall
 * back to the default. The rows are built so that each order has a tie, a missing value or a
 * misleading spelling to deal with.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { shownEntry } from "../store/rules/visible-entries.ts";
import { fakeSchema } from "../store/testing/fake-bridge.ts";
import { DEFAULT_SORT_KEY, fieldSortOptions, sortRows, usableSortKey } from "./sort-keys.ts";

const place = fakeSchema("place", {
  fields: [
    { id: "depth", name: "Depth", type: "number" },
    { id: "size", name: "Size", type: "choice", options: ["small", "large"] },
    { id: "notes", name: "Notes", type: "long_text" },
  ],
});
/**
 * The order of this list is the order by type: character comes before place, and the two places
 * then fall into order by name, which gives “cba”.
 */
const schemas = [fakeSchema("character"), place];
/**
 * Capitals, an accent and the numbers 9 and 10 show that names are not compared letter by letter:
 * Élan, gate 9, Gate 10. The last row has no date, depth or size.
 */
const rows = [
  {
    type: "place",
    entry: { id: "a", name: "Gate 10", updated: "2026-01-02T00:00:00Z", depth: 9, size: "large" },
  },
  {
    type: "place",
    entry: { id: "b", name: "gate 9", updated: "2026-01-03T00:00:00Z", depth: 10, size: "small" },
  },
  { type: "character", entry: { id: "c", name: "Élan" } },
].map((row) => ({ ...row, body: "", parseErrors: [] })) as unknown as LoadedEntry[];

test.each([
  [DEFAULT_SORT_KEY, "bac"],
  ["name", "cba"],
  ["name-backwards", "abc"],
  ["type", "cba"],
  ["field:place:depth", "abc"],
  ["field:place:size", "bac"],
])("sorts by %s, with what has no value last", (key, expected) => {
  const sorted = sortRows(rows, key, { schemas, calendar: undefined });
  expect(sorted.map((row) => row.entry.id).join("")).toBe(expected);
});

test("a hidden value gives an entry no place in the order", () => {
  // Only the depth is hidden; the entry itself stays on show.
  const hidden = { ...rows[0]!, entry: { ...rows[0]!.entry, field_spoilers: { depth: "hidden" } } };
  const order = (threshold: "public" | "all") => {
    const seen = (row: LoadedEntry) => shownEntry(row, { entries: rows, threshold });
    const sorted = sortRows([rows[1]!, hidden], "field:place:depth", { schemas, calendar: undefined, seen });
    return sorted.map(({ entry }) => entry.id);
  };
  expect(order("all")).toEqual(["a", "b"]);
  // Depth 9 would come before 10, but at this threshold it counts as missing, and rows without a
  // value go last.
  expect(order("public")).toEqual(["b", "a"]);
});

test("an order by a field holds only while its type alone is on show", () => {
  const [option] = fieldSortOptions(place);
  expect(option).toEqual({ value: "field:place:depth", label: "Depth" });
  expect(usableSortKey(option?.value, place)).toBe(option?.value);
  // Without a single type on show, the field has no schema to be found in.
  expect(usableSortKey(option?.value, undefined)).toBe(DEFAULT_SORT_KEY);
  // The field exists, but long texts cannot be sorted by.
  expect(usableSortKey("field:place:notes", place)).toBe(DEFAULT_SORT_KEY);
  expect(usableSortKey("no such order", place)).toBe(DEFAULT_SORT_KEY);
});
