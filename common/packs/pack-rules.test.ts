/*
 * Checks the rules that decide what a pack may say and how its content fits a world. Most cases
 * start from one sound manifest and change a few keys, so that each expected finding has one
 * cause. The manifest cases run the reader and the writer over the same faults, and the validator
 * cases compare rule and path in their exact order. The later cases cover entries whose statistics
 * are kept for several game systems, and the support choices, where malformed input gives null.
 */
import { afterEach, describe, expect, test, vi } from "vitest";

import type { Schema } from "../schemas.ts";
import { mapEntryToWorld, supportFor, systemMappingFor } from "./game-systems.ts";
import {
  extractWikiLinkIds,
  type PackValidationContext,
  validatePackManifest,
} from "./manifest-validator.ts";
import { manifestToWrite, salvagePackManifest } from "./manifest.ts";
import { parseSupportChoices } from "./support.ts";

/**
 * Must stay free of findings, since the cases below expect only the faults that they add. It also
 * sits on some edges: a title of one space counts as filled, the version has both optional parts,
 * and 5 is the highest format accepted, as the case with 6 shows.
 */
const sound = {
  pack_id: "river-folk",
  pack_archetype: "culture",
  world_id: "pack/river-folk",
  pack_version: "1.2.3-beta.1+build.5",
  pack_title: " ",
  pack_description: "Rivers",
  pack_license: "CC0",
  pack_author: { name: "Fern" },
  sources_summary: [],
  halvek_schema_version: 5,
  entry_type_allowlist: ["character"],
};

describe("the manifest", () => {
  // The tests replace `console.warn`; without this the spy and its call count would carry over
  // into later ones.
  afterEach(() => void vi.restoreAllMocks());

  test("keeps what is usable of the optional keys, in one order, and logs the rest", () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
    // Two optional keys stand before the required ones on purpose: the result must follow the
    // order of `assemble`, not that of the input.
    const read = salvagePackManifest({
      field_visibility: { a: { storytelling: "optional", b: "maybe" }, "No id": { a: "on" } },
      game_systems: ["Bad id", " a ", "a", ..."bcdefghij".split("")],
      ...sound,
      pack_author: { name: "Fern", url: "", email: "f@example.test", age: 3 },
      sources_summary: [
        { type: "summary", license: "CC0", title: "Saga", translator: "" },
        { title: "No licence" },
      ],
      enum_lists: ["fish", "fish", "No"],
      genres: [],
      entry_count: -1,
      audience: "everyone",
      updated: "today",
    });
    // Compared as lists of pairs because `toEqual` ignores the order of an object's keys, and the
    // order is part of what is tested. Of the ten distinct system ids, "a" to "j", the first eight
    // remain.
    expect(Object.entries(read ?? {})).toEqual(
      Object.entries({
        ...sound,
        pack_author: { name: "Fern", email: "f@example.test" },
        sources_summary: [{ title: "Saga", license: "CC0" }],
        enum_lists: ["fish"],
        game_system: "a",
        game_systems: "abcdefgh".split(""),
        field_visibility: { a: { storytelling: "optional" } },
      }),
    );
    expect(warn).toHaveBeenCalledWith(
      "[devadidov] pack-manifest: dropped 1 malformed sources_summary row(s) at index 1",
    );
    // One each for the source row, the game system "Bad id", the entry count and the audience. The
    // surplus systems, the bad list id and the bad visibility cells are dropped without a word.
    expect(warn).toHaveBeenCalledTimes(4);
    // What the reader returns is already in the form that the writer makes, so reading and saving
    // again changes nothing.
    expect(manifestToWrite(read)).toEqual(read);
  });

  test.each([
    ["pack_license", "cc0", "must be one of CC0 / CC-BY / CC-BY-SA / CC-BY-NC / proprietary / unknown"],
    ["pack_author", { name: "" }, "pack_author.name must be a non-empty string"],
    ["halvek_schema_version", "3", "must be a whole number, 1 or more"],
    ["entry_type_allowlist", [7], "must be a list of entry type names"],
  ])("is neither read nor written with a faulty %s", (key, value, detail) => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    expect(salvagePackManifest({ ...sound, [key]: value })).toBeNull();
    // Given a string, `toThrow` looks for it within the message, so this checks both the field and
    // the detail.
    expect(() => manifestToWrite({ ...sound, [key]: value })).toThrow(
      `The pack details have a problem (${key}): ${detail}`,
    );
  });
});

describe("the validator", () => {
  // Errors come before warnings here, whatever the order of the checks. The default context has no
  // marker and no `existsInWorld`, so the marker and cover rules stay silent unless a case
  // supplies them.
  const findings = (manifest: object, context: Partial<PackValidationContext> = {}) => {
    const all = { marker: null, entries: [], schemas: [{ id: "character" }], sourceLibrary: [], ...context };
    const { errors, warnings } = validatePackManifest({ ...manifest }, all);
    return [...errors, ...warnings].map(({ rule, path }) => `${rule} ${path}`);
  };

  test("names all that an empty manifest lacks", () => {
    const keys =
      "pack_id world_id pack_version pack_title pack_description pack_author.name entry_type_allowlist halvek_schema_version";
    expect(findings({})).toEqual(keys.split(" ").map((key) => `manifest-required-field-missing ${key}`));
  });

  // A row changes as many keys as it takes to isolate its rule. "a--b" needs a matching
  // `world_id`, or the pattern rule would add a second finding; the empty allowlist passes once
  // `enum_lists` names something.
  test.each<[object, string[]]>([
    [{}, []],
    [{ entry_type_allowlist: [], enum_lists: ["fish"] }, []],
    [{ pack_id: "a--b", world_id: "pack/a--b" }, ["manifest-pack-id-invalid-slug pack_id"]],
    [{ pack_version: "v1.2.3" }, ["manifest-pack-version-not-semver pack_version"]],
    [{ pack_archetype: "" }, ["manifest-pack-archetype-unknown pack_archetype"]],
    [{ pack_license: "cc0" }, ["manifest-pack-license-invalid pack_license"]],
    [{ halvek_schema_version: 6 }, ["manifest-halvek-schema-version-incompatible halvek_schema_version"]],
    [{ entry_type_allowlist: [] }, ["manifest-entry-type-allowlist-empty entry_type_allowlist"]],
    [
      { entry_type_allowlist: ["boat"] },
      ["manifest-entry-type-allowlist-unknown-type entry_type_allowlist:boat"],
    ],
  ])("judges %j", (keys, expected) => {
    expect(findings({ ...sound, ...keys })).toEqual(expected);
  });

  test("in its author's world, judges the marker, the cover and every entry too", () => {
    // "gone" is linked here and in the body yet expected once, and "map" is no fault because the
    // asset is in the pack. Of the sources, 7 is skipped, "saga" is known and "lost" is reported.
    const entry = {
      id: "ada",
      levels: [{ grants: "[[gone]] [[map]]" }],
      sources: [7, "saga", { id: "lost" }],
    };
    expect(
      findings(
        { ...sound, cover_image: "cover.png", entry_count: 9 },
        {
          marker: { pack_id: "river-folk", pack_archetype: "place", world_id: "pack/river-folk" },
          existsInWorld: () => false,
          sourceLibrary: [{ id: "saga" }],
          entries: [
            { type: "place", entry, body: "[[gone|Gone]]" },
            { type: "asset", entry: { id: "map" }, body: "" },
          ],
        },
      ),
    ).toEqual([
      "manifest-pack-archetype-mismatch-marker pack_archetype",
      "manifest-cover-image-missing-on-disk cover_image",
      "content-entry-type-not-in-allowlist entry:ada",
      "content-wiki-link-broken-in-pack entry:ada:link:gone",
      "content-source-not-in-library entry:ada:source:lost",
      "manifest-entry-count-stale entry_count",
    ]);
    // Only two of the five survive: `[[a|]]` lacks text after its bar, `[[]]` lacks a target, and
    // `[[ ]]` is blank once trimmed.
    expect(extractWikiLinkIds("[[a|]] [[]] [[ ]] [[ b ]] | [[c\\|C]] |")).toEqual(["b", "c"]);
  });
});

describe("statistics for several game systems", () => {
  // The top level holds the statistics of one system and `system_stats` those of others, by
  // system. In these cases the top-level `hp` belongs to "a", the first of the pack's systems,
  // unless `stats_system` says otherwise.
  const entry = { name: "Punt", hp: 7, system_stats: { a: { hp: 1 }, b: { hull: 2 } } };
  // Expected where the world's system gets no statistics from the pack: the 7 moves under "a",
  // replacing the 1 there, and nothing of "b" is raised to the top.
  const hidden = { name: "Punt", system_stats: { a: { hp: 7 }, b: { hull: 2 } } };

  // In a world on "b", `hull` rises and `hp` is put away under "a". Marking that cell "optional"
  // keeps both put away. With `stats_system` "default" the 7 does not belong to "a", so it stays
  // on top beside `hull` and the 1 under "a" is untouched.
  test.each<[string, object, object]>([
    ["a", {}, entry],
    ["b", {}, { name: "Punt", hull: 2, system_stats: { a: { hp: 7 } } }],
    ["default", {}, hidden],
    ["b", { field_visibility: { b: { b: "optional" } } }, hidden],
    ["b", { stats_system: "default" }, { name: "Punt", hp: 7, hull: 2, system_stats: { a: { hp: 1 } } }],
  ])("in a world on %s, with %j", (worldSystem, keys, expected) => {
    const mapping = systemMappingFor({ game_systems: ["a", "b"], ...keys }, worldSystem);
    expect(mapEntryToWorld(entry, mapping, [{ id: "hp" }])).toEqual(expected);
  });

  test("support is measured over the entries whose type has statistics", () => {
    const fields = ["hp", "armed"].map((id) => ({ id, group: "stat_block" })) as Schema["fields"];
    // 0 and false count as filled in, so "a" is full. The empty list does not, so "b" has one
    // entry begun and none complete. The place has no statistics and adds to no total.
    const entries = [
      { type: "boat", frontmatter: { hp: 0, armed: false, system_stats: { b: { hp: 1, armed: [] } } } },
      { type: "place", frontmatter: {} },
    ];
    expect(
      supportFor(["a", "b", "c"], "a", entries, [{ id: "boat", fields } as Schema], { b: { boat: fields } }),
    ).toEqual({
      a: { level: "full", complete: 1, of: 1 },
      b: { level: "partial", complete: 0, of: 1 },
      c: { level: "none", complete: 0, of: 0 },
    });
  });
});

// Unlike the manifest reader, the parser does not salvage: one bad part makes the whole answer
// null.
test.each([
  [[]],
  [{ more: 1 }],
  [{ schemas: null }],
  [{ schemas: { Boat: "use-pack" } }],
  [{ calendar: "theirs" }],
])("the choices %j are malformed", (raw) => expect(parseSupportChoices(raw)).toBeNull());
