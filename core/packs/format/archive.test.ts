/*
 * Builds small archives in memory and checks what the reader makes of them: which names become
 * entries, pictures or relationships, and which sentence refuses a bad pack. `load` zips a map of
 * names to texts and reads it for a world whose one entry type is `character`. The refusal tests
 * start from `whole`, a pack in good order, and spoil one thing at a time. Tests that need an
 * author's or importer's world make a temporary one, and the last two leave the reader aside to
 * pin the entry fingerprint and the saving of a manifest.
 */
import { expect, test } from "vitest";

import { yamlCompat } from "../../../common/yaml.ts";
import { packEdge, packEntry, type PackFiles, packFiles, zipOf } from "../../../test/packs/build-pack.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { parseSchemaYaml } from "../../formats/entry-types/schema-format.ts";
import { entryTypeFile, packTestWorld, SUPPORT_FILES } from "../pack-testing.ts";
import { loadArchiveBytes } from "./archive.ts";
import { readPackManifest, writePackManifest } from "./manifest-file.ts";
import { collectPackSupport } from "./support-collecting.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { canonicalPackContentHash } from "../../formats/pack-content-hash.ts";

const characters = [parseSchemaYaml(entryTypeFile("character", "characters"))];
/**
 * Most packs here need nothing from a world's folder, so the default root names none. The game
 * system test passes a real one.
 */
const load = async (files: PackFiles, root = "/no/such/world") =>
  loadArchiveBytes(await zipOf(files), characters, root);

test("sorts the names of an archive, and passes over what it does not know", async () => {
  // Two names become entries: `ada.md`, and `punt.md` because the pack brings the `boat` type
  // itself. The others fail on an upper-case ending, a second folder, a leading dot or no folder
  // at all. `constructor` would be found on any plain object, so folders are looked up among own
  // keys only. `images/readme.md` has the shape of an entry, but the pictures prefix is tested
  // first.
  const archive = await load(
    packFiles({
      "characters/ada.md": "No details at the top",
      "characters/loud.MD": "",
      "characters/deep/er.md": "",
      "characters/.hidden.md": "",
      "constructor/odd.md": "",
      "notes.md": "",
      "boats/punt.md": packEntry("punt"),
      "_schemas/boat.yaml": SUPPORT_FILES["_schemas/boat.yaml"],
      "images/readme.md": "",
      "relationships/any-name.yaml": packEdge("e1", "ada", "punt"),
      "relationships/types.yaml": "not read",
    }),
  );
  // `toMatchObject` still compares the length of arrays, so an extra entry, picture or
  // relationship fails the test.
  expect(archive).toMatchObject({
    entries: [
      { entry_id: "ada", entry_type: "character", frontmatter: {}, body: "No details at the top" },
      { entry_id: "punt", entry_type: "boat" },
    ],
    image_paths: ["images/readme.md"],
    relationships: [{ id: "e1" }],
  });
});

// Three stages refuse here: the file is missing, its YAML does not parse, or it parses to
// something unusable. A list such as `- 1` counts as a manifest with no keys, so it fails on the
// version, just as the text '3' and the fraction 2.5 do.
test.each([
  [undefined, "no-manifest", /no list of contents/],
  ["", "bad-manifest", /not laid out/],
  ["a: [", "bad-manifest", /cannot read/],
  ["- 1", "bad-manifest", /does not say which version/],
  ["halvek_schema_version: '3'", "bad-manifest", /does not say which version/],
  ["halvek_schema_version: 2.5", "bad-manifest", /does not say which version/],
])("refuses the manifest %j", async (manifest, reason, message) => {
  const files = manifest === undefined ? { "a.txt": "" } : { "manifest.yaml": manifest };
  expect(await load(files)).toEqual({ ok: false, reason, message: expect.stringMatching(message) });
});

const whole = packFiles(SUPPORT_FILES);
/**
 * Read back from the finished pack, so that a test can change one key and keep the fingerprints of
 * the rest.
 */
const manifest = yamlCompat.load(whole["manifest.yaml"] as string) as { supporting: object };
/**
 * Replaces top-level keys of the manifest and leaves the files alone; `listing` does the same
 * inside `supporting`.
 */
const stating = (keys: object) => ({ ...whole, "manifest.yaml": yamlCompat.dump({ ...manifest, ...keys }) });
const listing = (keys: object) => stating({ supporting: { ...manifest.supporting, ...keys } });
/**
 * The file goes but the manifest still lists it.
 */
const without = (name: string) =>
  Object.fromEntries(Object.entries(whole).filter(([other]) => other !== name));
/**
 * The manifest keeps the old fingerprint. `from` must occur in the text, or nothing is altered and
 * the pack is in order.
 */
const altered = (name: string, from: string) => ({
  ...whole,
  [name]: (whole[name] as string).replace(from, "Other"),
});
/**
 * Builds the pack anew around the text, so that the complaint is about the questions and not about
 * a stale fingerprint.
 */
const asking = (text: string) => packFiles({ "_worldbuilder/questions.yaml": text });

// Lowering only the stated format shows what each one may carry: at 2 the event and relationship
// types are refused, at 3 the pick lists, at 4 the World Builder questions. The other rows make
// list and files disagree, in either direction: a file nobody listed, or a listed one that is
// absent or changed.
test.each<[PackFiles, string]>([
  [
    stating({ halvek_schema_version: 1 }),
    "This pack carries entry types or calendars its manifest does not list.",
  ],
  [
    { ...whole, "calendars/_config.json": "{}" },
    "This pack carries entry types or calendars its manifest does not list.",
  ],
  [stating({ supporting: { schemas: [] } }), "This pack's list of entry types and calendars cannot be read."],
  [without("_schemas/boat.yaml"), "Entry type 'boat' in this pack is missing or cannot be read."],
  [altered("calendars/tides.yaml", "Tides"), "Calendar 'tides' in this pack does not match its fingerprint."],
  [
    listing({ event_types: { fingerprint: "A".repeat(64) } }),
    "This pack's list of event and relationship types cannot be read.",
  ],
  [
    { ...whole, "_support/notes.txt": "" },
    "This pack carries event or relationship types its manifest does not list.",
  ],
  [
    stating({ halvek_schema_version: 2 }),
    "Event and relationship types ride only in pack format 3 or later.",
  ],
  [
    { ...whole, "_support/event-types.yaml": "types: []" },
    "The event types in this pack are missing or cannot be read.",
  ],
  [
    altered("_support/relationship-types.yaml", "Pack"),
    "The relationship types in this pack do not match their fingerprint.",
  ],
  [stating({ halvek_schema_version: 3 }), "Pick lists ride only in pack format 4 or later."],
  [listing({ enums: [] }), "This pack carries pick lists its manifest does not list."],
  [altered("_enums/fish.yaml", "Eel"), "Pick list 'fish' in this pack does not match its fingerprint."],
  [stating({ halvek_schema_version: 4 }), "World Builder questions ride only in pack format 5 or later."],
  [listing({ world_builder: null }), "This pack carries World Builder questions its manifest does not list."],
  [without("_worldbuilder/questions.yaml"), "This pack's World Builder questions are missing."],
  [
    altered("_worldbuilder/questions.yaml", "1"),
    "This pack's World Builder questions do not match their fingerprint.",
  ],
  [asking("library: core\nquestions: []"), "This pack's World Builder questions cannot be read."],
  [asking("#".repeat(262_145)), "This pack's World Builder questions are too large."],
])("refuses support files that disagree with their list (%#)", async (files, problem) => {
  // Compared in full, because `refusalOfUntrusted` adds the closing words to the problem that the
  // support reader throws.
  expect(await load(files)).toEqual({
    ok: false,
    reason: "bad-archive",
    message: `${problem} Nothing was imported.`,
  });
});

test("what is collected from an author's world is proved by a reader, without the author's identities", async () => {
  // `parent` and `child` are each other's inverse, and `unused` has none. All three say `custom:
  // false` here, yet the two that travel must arrive with `custom: true`.
  const relationshipTypes = yamlCompat.dump({
    types: [["parent", "child"], ["child", "parent"], ["unused"]].map(([id, inverse_id]) => ({
      id,
      label: id,
      default_score: 0,
      ...(inverse_id && { inverse_id }),
      colour: "#123456",
      line_style: "solid",
      category: "political",
      custom: false,
    })),
  });
  // Sets up things to carry and things to leave. `rigs` is named only by a column inside a table
  // field, and `never-made` has no file at all. `e1` joins two entries that are packed, while `e2`
  // leads to one that stays at home.
  await using world = await packTestWorld({
    "_schemas/boat.yaml": entryTypeFile("boat", "boats", [
      { id: "built", name: "Built", type: "date" },
      {
        id: "sails",
        name: "Sails",
        type: "data_table",
        row_mode: "dynamic",
        columns: [{ id: "rig", name: "Rig", type: "enum", source: "rigs" }],
      },
      { id: "flag", name: "Flag", type: "enum_list", source: "never-made" },
    ]),
    "_enums/fish.yaml": SUPPORT_FILES["_enums/fish.yaml"],
    "_enums/rigs.yaml": SUPPORT_FILES["_enums/fish.yaml"].replace("id: fish", "id: rigs"),
    "event-types.json": JSON.stringify([{ id: "flood", name: "Flood", fill: "#111", stroke: "#222" }]),
    "relationships/types.yaml": relationshipTypes,
    "relationships/e1.yaml": packEdge("e1", "punt", "storm", "parent"),
    "relationships/e2.yaml": packEdge("e2", "punt", "left-at-home", "unused"),
    "_world/world-builder/pack-questions.yaml": SUPPORT_FILES["_worldbuilder/questions.yaml"],
  });
  const schemas = await listSchemasFromDisk(world.root);
  const entries = [
    { type: "event", id: "storm", frontmatter: { type: "flood" } },
    { type: "boat", id: "punt", frontmatter: { built: "1204-03-15" } },
  ];
  // Only `fish` is asked for by name; `rigs` has to be found through the boat's table column.
  const collected = await collectPackSupport(world.root, entries, schemas, ["fish"]);
  if ("problem" in collected) throw new Error(collected.problem);
  // Comparing the offending files with an empty list makes a failure print them.
  expect(collected.files.filter(({ text }) => text.includes("object_uid"))).toEqual([]);

  // The manifest holds just the format and list that collecting returned, so the reader checks the
  // collected files against the collected fingerprints.
  const archive = await load({
    "manifest.yaml": yamlCompat.dump({
      halvek_schema_version: collected.format,
      supporting: collected.manifest,
    }),
    ...Object.fromEntries(collected.files.map(({ path, text }) => [path, text])),
  });
  // `parent` comes along through `e1` and brings its inverse `child`. `unused` stays behind, as
  // only `e2` has it, and so does the source that was never made.
  expect(archive).toMatchObject({
    manifest: { halvek_schema_version: 5 },
    support: {
      schemas: [{ value: { id: "boat" } }, { value: { id: "event" } }],
      calendar: { value: { id: "gregorian" } },
      eventTypes: [{ id: "flood" }],
      relationshipTypes: [
        { id: "parent", custom: true },
        { id: "child", custom: true },
      ],
      enums: [{ value: { id: "fish" } }, { value: { id: "rigs" } }],
    },
  });
  // A pick list asked for by name must exist, whereas a field's missing source is passed over.
  expect(await collectPackSupport(world.root, entries, schemas, ["birds"])).toEqual({
    problem: "Pick list 'birds' is not in this world, so the pack cannot carry it.",
  });
});

test("entries arrive with the statistics of the world's game system as their fields", async () => {
  await using world = await packTestWorld(
    { "_config/game-system.yaml": "template: b\ntemplate_version: 1\napplied: 2026-01-01\n" },
    { fresh: true },
  );
  // The pack keeps its statistics in the fields for system `a` and holds those of `b` under
  // `system_stats`; the world plays `b`. `hp` counts as a statistic because its field is in the
  // group `stat_block`.
  const files = packFiles(
    {
      "_schemas/boat.yaml": entryTypeFile("boat", "boats", [
        { id: "hp", name: "HP", type: "number", group: "stat_block" },
      ]),
      "boats/punt.md": "---\nhp: 7\nsystem_stats: { b: { hull: 2 } }\n---\n",
    },
    { game_systems: ["a", "b"], stats_system: "a" },
  );
  const archive = await load(files, world.root);
  // The two sets change places: `hp: 7` moves under `system_stats.a`, and `hull: 2` comes out of
  // `system_stats.b` to become a field. A refused archive gives `false` here and fails the
  // comparison.
  expect(archive.ok && archive.entries[0]?.frontmatter).toEqual({ hull: 2, system_stats: { a: { hp: 7 } } });
});

test("the fingerprint of an entry is pinned: worlds store it, and a change would make every pack entry look edited", () => {
  // None of these keys appears in the expected text, so they can differ between worlds without the
  // entry looking edited.
  const stamps = { id: "x", object_uid: "u", world: "pack/p", pack_origin: { pack_id: "p" } };
  const content = {
    name: "Ádá",
    10: 1,
    9: Infinity,
    born: new Date(),
    images: [{ path: "a", asset_uid: "u" }],
  };
  // Pins the quirks along with the rule. Keys are in order, with 9 before 10, because JavaScript
  // puts whole-number keys first and ascending; sorted as text, "10" would lead. Infinity becomes
  // `null`, a date becomes `{}`, the picture loses its `asset_uid`, and the body keeps its `\r\n`.
  // Tidying any of these would change fingerprints that worlds already hold.
  expect(canonicalPackContentHash({ ...stamps, ...content }, "Body\r\n")).toBe(
    entryByteHash('{"9":null,"10":1,"born":{},"images":[{"path":"a"}],"name":"Ádá"} Body\r\n'),
  );
});

test("an author's manifest reads back as it was written, and a refused save leaves it alone", async () => {
  await using world = await packTestWorld({}, { fresh: true });
  expect(await readPackManifest(world.root)).toBeNull();
  // The manifest passed in still has its `supporting` list from the pack; saving drops that key.
  const written = await writePackManifest(world.root, manifest);
  expect(written).not.toHaveProperty("supporting");
  await expect(writePackManifest(world.root, { ...manifest, pack_title: "" })).rejects.toThrow(
    "(pack_title)",
  );
  // Reading after the refused save must give the first manifest, which shows that checking comes
  // before the file is touched.
  expect(await readPackManifest(world.root)).toEqual(written);
});
