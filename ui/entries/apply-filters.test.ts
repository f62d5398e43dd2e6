/*
 * Checks which entries the library's filters let through and which tags are offered for choosing.
 * One fixed list of rows serves all filter cases, so an expected list also tells, by what it
 * lacks, what must be held back. Each case names only the filters it changes; the rest come from
 * `NO_FILTERS`.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { applyBrowserFilters, expandTagPrefixes, NO_FILTERS, type Narrowing } from "./apply-filters.ts";

/**
 * The odd values are deliberate: a number among the tags, "Hidden" with a capital, an extension in
 * capitals, and a folder with a dot before a file that has no extension. The cast is needed
 * because these rows are no complete entries.
 */
const rows = [
  { type: "place", entry: { id: "harbour", tags: ["lore/old", 7], world: "north" } },
  { type: "place", entry: { id: "mill", tags: ["lore-old"], spoiler_level: "hidden" } },
  { type: "character", entry: { id: "hesper", tags: ["lore"] } },
  { type: "species", entry: { id: "eel", spoiler_level: "Hidden" } },
  { type: "asset", entry: { id: "map", file_path: "images/map.PNG", license: "CC0" } },
  { type: "asset", entry: { id: "scan", file_path: "images/scan.avif" } },
  { type: "asset", entry: { id: "guide", filename: "guide.pdf", license: "CC-BY" } },
  { type: "asset", entry: { id: "readme", file_path: "files.d/README" } },
] as unknown as LoadedEntry[];

const assets = new Set(["asset"]);

// "lore" finds "lore/old" but not "lore-old", and the empty world in the filter doesn't match
// entries that have none.
test.each<[string, Partial<Narrowing>, string[]]>([
  ["nothing chosen hides only the files", {}, ["harbour", "mill", "hesper", "eel"]],
  ["files show when they are asked for", { types: assets }, ["map", "scan", "guide", "readme"]],
  ["a tag stands for all below it", { tags: new Set(["lore"]) }, ["harbour", "hesper"]],
  ["an entry without a level is public", { spoilerLevels: new Set(["public"]) }, ["harbour", "hesper"]],
  ["one with a misspelt level is hidden", { spoilerLevels: new Set(["hidden"]) }, ["mill", "eel"]],
  ["an entry without a world is in none", { worlds: new Set(["north", ""]) }, ["harbour"]],
  ["licences", { types: assets, licenses: new Set(["CC0"]) }, ["map"]],
  ["pictures by their file's name", { types: assets, fileTypes: new Set(["image"]) }, ["map"]],
  ["PDF files by their old name", { types: assets, fileTypes: new Set(["pdf"]) }, ["guide"]],
  [
    "filters for files leave other entries alone",
    { types: new Set(["character", "asset"]), licenses: new Set(["CC-BY"]) },
    ["hesper", "guide"],
  ],
])("%s", (_, filters, expected) => {
  const kept = applyBrowserFilters(rows, { ...NO_FILTERS, ...filters });
  expect(kept.map((row) => row.entry.id)).toEqual(expected);
});

test("offers the tags in use and what they lie below", () => {
  // Empty parts are skipped, so "a//b" yields "a" and "a/b"; null is passed over.
  expect(expandTagPrefixes(["b/c", "a", "a//b", "", null])).toEqual(["a", "a/b", "b", "b/c"]);
});
