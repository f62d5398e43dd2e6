/*
 * Checks, on three rows of type place, how names are searched, how free ids are chosen and how
 * names become file names.
 */
import { expect, test } from "vitest";

import { slugify } from "../../common/new-ids.ts";
import { freeEntryId, freeStubId, isFreeEntryId } from "./entry-index.ts";
import { searchEntries } from "./entry-search.ts";
import { toLoadedEntry } from "./loaded-entry.ts";

/**
 * The alias 7 is skipped because only strings are searched, and `tags` may be one string instead
 * of a list.
 */
const rows = [
  { id: "x-1", name: "Old Þórr", aliases: ["Thunderer", 7] },
  { id: "thor", name: "Thor’s Hall" },
  { id: "rome", name: "Rome", tags: "eternal" },
].map((frontmatter) =>
  toLoadedEntry({
    type: "place",
    id: frontmatter.id,
    relativePath: `places/${frontmatter.id}.md`,
    frontmatter,
    body: "",
    parseErrors: [],
    byteHash: "",
  }),
);

// "thor" is found inside the folded "Old Þórr" too, but "Thor’s Hall" begins with it and so comes
// before the earlier row.
test.each([
  ["thor", ["thor", "x-1"]],
  ["THUNDER old", ["x-1"]],
  ["éternal", ["rome"]],
  ["  ", ["x-1", "thor", "rome"]],
  ["nothing", []],
])("searching for %j finds %j", (query, ids) => {
  expect(searchEntries(rows, query).map((row) => row.entry.id)).toEqual(ids);
});

test("a new entry takes no links from one of another type, and no file of its own on any computer", () => {
  expect(freeEntryId(rows, "Rome")).toBe("Rome-2");
  expect(freeEntryId(rows, "weir", ["Weir", "weir-2"])).toBe("weir-3");
  // Windows can hold no file of that name.
  expect(freeEntryId(rows, "con")).toBe("con-2");
  expect(freeStubId("aux", (id) => id === "aux-2")).toBe("aux-3");
  expect(isFreeEntryId(rows, "place", "Rome")).toBe(false);
  // The id is taken by a place, so the rows of the type asked for decide, and there are no
  // characters.
  expect(isFreeEntryId(rows, "character", "rome")).toBe(true);
});

// A name may give an empty id, for which `freeStubId` falls back to "entry".
test.each([
  ["Þórin’s Hall ", "thorin-s-hall"],
  ["Ærvald", "aervald"],
  ["Łódź & Straße", "lodz-strasse"],
  ["東京", ""],
  ["a".repeat(219) + " b", "a".repeat(219)],
])("the name %j gives the file name %j", (name, id) => {
  expect(slugify(name)).toBe(id);
});
