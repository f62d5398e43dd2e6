/*
 * Saves, resets and lists entry types in a temporary world folder that is made anew for each test.
 * Some tests only call the functions that prepare the bytes of a file from a record and the
 * earlier text; others go through the disk and look at what lies there afterwards. The recurring
 * question is what becomes of content that the reader drops: a save has to carry it along with its
 * owner or refuse. The listing tests settle which files count as entry types and how an unreadable
 * one is reported.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { Schema } from "../../../common/schemas.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { BUNDLED_SCHEMAS, withArtifactWording } from "./built-in-schemas.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "./schema-format.ts";
import {
  listEarlierBuiltInSchemaIds,
  listSchemasFromDisk,
  prepareBundledSchemaBytes,
  prepareSchemaBytes,
} from "./schema-store.ts";
import { resetSchemaToBundled, saveSchemaToDisk } from "../../schemas/schema-saves.ts";
import { readWorldSchemas } from "../../schemas/world-type-changes.ts";

/**
 * Assigned before each test, so `file` may only be called while a test runs.
 */
let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "schema-store-"));
  await mkdir(path.join(world, "_schemas"));
});
afterEach(() => rm(world, { recursive: true, force: true }));

const file = (id: string): string => path.join(world, "_schemas", `${id}.yaml`);
/**
 * The assertion means that an id without a built-in type fails at once with a type error.
 */
const builtIn = (id: string): string => BUNDLED_SCHEMAS.find((schema) => schema.id === id)!.yaml;

const SHIP: Schema = {
  id: "ship",
  name: "Ship",
  folder: "ships",
  sort_order: 5,
  custom: true,
  fields: [
    { id: "crew", name: "Crew", type: "number" },
    { id: "motto", name: "Motto", type: "text" },
  ],
};

/** As a newer version might have left the file: with keys at the top and inside a field that we do not read. */
const NEWER = `id: ship
object_uid: not-a-uid
name: Ship
icon:
folder: ships
sort_order: 5
custom: true
palette: { hull: red }
fields:
  - { id: crew, name: Crew, type: number, unit: people }
  - { id: motto, name: Motto, type: text, voice: loud }
`;

test("a save keeps what a newer version wrote, with the field it belongs to", () => {
  const [crew, motto] = SHIP.fields as [Schema["fields"][0], Schema["fields"][0]];
  // Changes several things at once: the fields swap places, `crew` gets a new name, the empty icon
  // is filled in, and the record brings a different `object_uid` from the one on file.
  const edited: Schema = {
    ...SHIP,
    object_uid: "copied",
    icon: "⛵",
    fields: [motto, { ...crew, name: "Hands" }],
  };
  const saved = prepareSchemaBytes(edited, NEWER);
  // The identity on file wins over the one in the record, even though `not-a-uid` does not look
  // like one.
  expect(parseSchemaYaml(saved)).toEqual({ ...edited, object_uid: "not-a-uid" });
  expect(saved).toContain("palette:\n  hull: red");
  // `unit` has followed `crew` to its new position and survived the new name, so the match goes by
  // the field's id and not by its place or label.
  expect(saved).toMatch(/name: Hands\n {4}type: number\n {4}unit: people/);

  // With `motto` gone its `voice` has to go too, while the foreign key of the remaining field
  // stays.
  const withoutMotto = prepareSchemaBytes({ ...SHIP, fields: [crew] }, NEWER);
  expect(withoutMotto).not.toContain("loud");
  expect(withoutMotto).toContain("unit: people");
});

test("what a table's column holds beyond what is known stays with it, and goes with it", () => {
  // The table `sails` stands first only to shift positions: `loot` is second in the file but first
  // in the saved record, so it must be found by id. Column `a` has a `group`, which is a known key
  // for fields but is not read for columns.
  const loot = `fields:
  - { id: sails, name: Sails, type: data_table, columns: [{ id: c, name: C, type: text }] }
  - id: loot
    name: Loot
    type: data_table
    columns: [{ id: a, name: A, type: number, group: stat_block }, { id: b, name: B, type: text, voice: loud }]
`;
  // `[^]` matches line breaks too, so everything from `fields:` to the end is replaced and the
  // head with its `palette` stays.
  const prior = NEWER.replace(/fields:[^]*/, loot);
  const { fields, ...ship } = parseSchemaYaml(prior);
  const table = fields[1] as Extract<Schema["fields"][0], { type: "data_table" }>;
  const savedWith = (columns: typeof table.columns) =>
    prepareSchemaBytes({ ...ship, fields: [{ ...table, columns }] }, prior);
  // The columns are saved in reverse, and the pattern demands the sequence `b`, `voice`, `a`,
  // `group`; each foreign key must come after its own column.
  expect(savedWith(table.columns.toReversed())).toMatch(
    /id: b\n[^]*voice: loud[^]*id: a\n[^]*group: stat_block/,
  );
  expect(savedWith(table.columns.slice(1))).not.toContain("stat_block");
});

test("nothing is written that the next reader would refuse or that cannot be carried", () => {
  // The key `colour` sits inside a grid. The last case below saves a record with the same grid and
  // expects a refusal that names the key, not a silent loss.
  const inGrid = `${serialiseSchemaYaml(SHIP)}stat_grids:\n  - {id: g, title: G, field_ids: [crew], colour: red}\n`;
  const broken = { ...SHIP, sort_order: "first" } as unknown as Schema;
  const noFields = { id: "ship", name: "Ship", folder: "ships", sort_order: 1 } as Schema;
  // Each save is wrapped in a function because `toThrow` has to make the call itself. It compares
  // by containment, so some expectations are only part of the message.
  const cases: [save: () => string, refusal: string][] = [
    [() => prepareSchemaBytes(broken, null), "schema [ship] at sort_order: must be a finite number"],
    [() => prepareSchemaBytes(broken, NEWER), "schema [ship] at sort_order: must be a finite number"],
    [() => prepareSchemaBytes(noFields, null), "schema [ship] at fields: must be a list"],
    [
      () => prepareSchemaBytes({ ...SHIP, id: " ship" }, null),
      'schema [ ship] at id: would be read back as "ship"',
    ],
    [() => prepareSchemaBytes(SHIP, "object_uid: mine\n"), "could not be read as an entry type"],
    [
      () =>
        prepareSchemaBytes({ ...SHIP, stat_grids: [{ id: "g", title: "G", field_ids: ["crew"] }] }, inGrid),
      "stat_grids[0].colour",
    ],
  ];
  for (const [save, refusal] of cases) expect(save).toThrow(refusal);
});

test("a save lands through the boundary, and a stale or second one does not", async () => {
  // The third argument states what the caller believes to be on the disk. `absent` is true for the
  // first save and false for the second, which must not overwrite the file.
  await saveSchemaToDisk(world, SHIP, "absent");
  const created = await readFile(file("ship"), "utf8");
  // `SHIP` has no identity, so the save has given it one of 36 characters.
  expect(created).toMatch(/^object_uid: [0-9a-f-]{36}$/m);
  await expect(saveSchemaToDisk(world, SHIP, "absent")).rejects.toMatchObject({ status: "target-exists" });

  await saveSchemaToDisk(world, { ...SHIP, name: "Boat" }, entryByteHash(created));
  // The hash still belongs to the bytes before the rename to `Boat`. The save before it succeeded
  // with that same hash and thereby made it outdated.
  const stale = saveSchemaToDisk(world, SHIP, entryByteHash(created));
  await expect(stale).rejects.toMatchObject({ status: "editor-stale" });
  const unreadable = saveSchemaToDisk(world, { ...SHIP, folder: 1 as unknown as string });
  await expect(unreadable).rejects.toMatchObject({ name: "SchemaShapeError", path: "folder" });
  // Neither the stale save nor the malformed one may leave a trace: the file still holds `Boat`.
  expect(await listSchemasFromDisk(world)).toMatchObject([{ id: "ship", name: "Boat" }]);
});

test("a reset gives back the built-in type and keeps identity and foreign content", async () => {
  // Gives the file an identity, a changed name and a key that the reader does not know. After the
  // reset only the name may have changed back.
  const mine = builtIn("place").replace("name: Place", "object_uid: u\nname: Mine\nfuture: 1");
  await writeFile(file("place"), mine);
  expect(await resetSchemaToBundled(world, "place", entryByteHash(mine))).toBe(true);
  const reset = await readFile(file("place"), "utf8");
  expect(parseSchemaYaml(reset)).toEqual({ ...parseSchemaYaml(builtIn("place")), object_uid: "u" });
  expect(reset).toContain("future: 1");
  expect(await resetSchemaToBundled(world, "ship")).toBe(false);

  // Its entries lie in the folder that the world names.
  const elsewhere = builtIn("map").replace("folder: maps", "folder: charts");
  // The folder is the one setting of the world that this reset keeps; taking the shipped one would
  // point the type away from its entries.
  expect(parseSchemaYaml(prepareBundledSchemaBytes("map", elsewhere)).folder).toBe("charts");

  // A file without identity gets the shipped text as it is; one beyond reading is repaired.
  expect(prepareBundledSchemaBytes("map", builtIn("map").replace("Map", "Chart"))).toBe(builtIn("map"));
  // The second line breaks the YAML, so the text cannot be parsed, and still the identity from the
  // first line must survive. An ordinary save refuses an earlier text that it cannot read, as
  // tested above.
  const repaired = prepareBundledSchemaBytes("map", "object_uid: kept\n]broken");
  expect(parseSchemaYaml(repaired)).toEqual({ ...parseSchemaYaml(builtIn("map")), object_uid: "kept" });
});

test("only an unedited earlier version counts as an earlier built-in type", async () => {
  // Four files, two of them earlier ones: `quest` has the older wording unchanged, `event` has it
  // with one word edited, `faction` is current, and `class` differs from the current text in a
  // single older hint.
  await writeFile(file("quest"), withArtifactWording(builtIn("quest")));
  await writeFile(file("event"), withArtifactWording(builtIn("event")).replace("Outcome", "Ending"));
  await writeFile(file("faction"), builtIn("faction"));
  const earlierHint =
    "Prose description of the class. The Rerovi Diza content engine populates this during pack generation.";
  await writeFile(file("class"), builtIn("class").replace(/hint: 'What it means .*/, `hint: ${earlierHint}`));
  // The ids are expected in alphabetical order, although `quest` was written first.
  expect(await listEarlierBuiltInSchemaIds(world)).toEqual(["class", "quest"]);
});

test("the companion files that macOS leaves on foreign disks are no entry types", async () => {
  await writeFile(file("ship"), serialiseSchemaYaml(SHIP));
  // These bytes are no entry type, and one unreadable file fails a listing, so the file has to be
  // left out instead of being parsed.
  await writeFile(file("._ship"), Buffer.from([0, 5, 22, 7]));

  expect((await listSchemasFromDisk(world)).map(({ id }) => id)).toEqual(["ship"]);
});

test("the copy that a shared drive leaves beside a type is never edited in its place", async () => {
  // All three files claim the id `ship`. Only the one whose name matches its id is listed,
  // whichever was written first.
  await writeFile(file("ship (conflicted copy)"), serialiseSchemaYaml({ ...SHIP, name: "Barge" }));
  await writeFile(file("ship"), serialiseSchemaYaml(SHIP));
  await writeFile(file("ship_2"), serialiseSchemaYaml({ ...SHIP, name: "Boat" }));
  expect(await listSchemasFromDisk(world)).toEqual([SHIP]);
  expect((await readWorldSchemas(world)).get("ship")).toMatchObject({ rel: "_schemas/ship.yaml" });
});

test("one unreadable file fails the listing, a missing folder is an empty one", async () => {
  // The id can be read and the name is missing, so the error already names the type.
  await writeFile(file("ship"), "id: ship\n");
  await expect(listSchemasFromDisk(world)).rejects.toThrow("schema [ship] at name: must be a string");
  await rm(path.join(world, "_schemas"), { recursive: true });
  expect(await listSchemasFromDisk(world)).toEqual([]);
});

// The cases hand over functions instead of finished files, because the world folder does not exist
// yet when the table is built.
test.each([
  ["no entry type", () => writeFile(file("notes"), "a: 1\n")],
  ["broken YAML", () => writeFile(file("notes"), "a: [\n")],
  ["a folder", () => mkdir(file("notes"))],
])("a file that fails the listing is named: %s", async (_what, spoil) => {
  // A valid type lies beside the spoiled file, to show that the error names the right one of the
  // two.
  await writeFile(file("place"), builtIn("place"));
  await spoil();
  await expect(listSchemasFromDisk(world)).rejects.toThrow(/^_schemas\/notes\.yaml: /);
});

test("a listing shows the files as they are now, whatever became of the one before", async () => {
  await writeFile(file("ship"), serialiseSchemaYaml(SHIP));
  // Empties the fields of the record just returned. The next listing must show them again, so a
  // caller's changes may not reach later results.
  (await listSchemasFromDisk(world))[0]!.fields.length = 0;
  expect(await listSchemasFromDisk(world)).toMatchObject([SHIP]);
  await writeFile(file("ship"), serialiseSchemaYaml({ ...SHIP, name: "Boat" }));
  expect(await listSchemasFromDisk(world)).toMatchObject([{ name: "Boat" }]);
});
