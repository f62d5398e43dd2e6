/*
 * Runs the pass that gives a world its entry types, along with its dry run, its rollback and the
 * start from a template. Each test gets a temporary folder with the world inside it, so personal
 * defaults, templates and backups lie beside the world and its own listing stays exact. The
 * defaults and the templates folder are settings shared by the whole module, set for a test and
 * cleared after it. The tests mostly damage a finished world on purpose, by removing a marker or a
 * type, and look at what the next pass writes, keeps or refuses.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { Schema } from "../../common/schemas.ts";
import { BUNDLED_SCHEMAS, MIGRATION_MARKER_FILENAME } from "../formats/entry-types/built-in-schemas.ts";
import { diskIo, selfHealedRoots } from "./migration-io.ts";
import { configurePersonalDefaults, writePersonalDefault } from "./personal-defaults.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import {
  applyTemplateToFreshWorld,
  ensureSchemasMigrated,
  planSchemaMigration,
  rollbackSchemaMigrationWrites,
} from "./schema-migration.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { configureSystemTemplatesRoot } from "../formats/entry-types/system-templates.ts";

let folder: string;
let world: string;
let warnings: string[];
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "schema-pass-"));
  world = path.join(folder, "world");
  await mkdir(world);
  warnings = [];
  // Only the first argument is kept, so the expected warnings are complete single strings.
  vi.spyOn(console, "warn").mockImplementation((line: string) => warnings.push(line));
  configurePersonalDefaults({ dataFolder: path.join(folder, "data"), trashDeviceFiles: async () => null });
});
afterEach(async () => {
  vi.restoreAllMocks();
  // Both settings outlive a test unless they are cleared, and the next one would then find a
  // library or templates in a deleted folder.
  configurePersonalDefaults(null);
  configureSystemTemplatesRoot(null);
  await rm(folder, { recursive: true, force: true });
});

const inWorld = (name: string): string => path.join(world, name);
const readWorld = (name: string): Promise<string> => readFile(inWorld(name), "utf8");
async function put(root: string, files: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(root, name)), { recursive: true });
    await writeFile(path.join(root, name), text);
  }
}
/**
 * The object_uid differs from one world to the next, so it has to go before a type is compared
 * with its built-in text.
 */
const withoutUid = (text: string): string => text.replace(/^object_uid: .*\n/m, "");
/**
 * Each id gets a folder of its own, for example ship-folder for ship, so types clash over a folder
 * only where a test asks for it.
 */
const typeOf = (id: string, more: Partial<Schema> = {}): Schema => ({
  id,
  name: id,
  folder: `${id}-folder`,
  sort_order: 1,
  custom: true,
  fields: [],
  ...more,
});

test("an empty folder gets every built-in type, once, however many ask", async () => {
  const [first, second] = await Promise.all([ensureSchemasMigrated(world), ensureSchemasMigrated(world)]);
  // The very same result object, so the second caller joined the running pass and did not start
  // another.
  expect(second).toBe(first);
  expect(first.schemasWritten).toEqual(BUNDLED_SCHEMAS.map(({ id }) => id).toSorted());

  const uids = new Set<string>();
  const written = new Map<string, string>();
  for (const { filename, yaml } of BUNDLED_SCHEMAS) {
    const text = await readWorld(`_schemas/${filename}`);
    written.set(filename, text);
    // A file without an object_uid counts as "none". Two files that share one, or both lack it,
    // make the set smaller than the number of types.
    uids.add(/^object_uid: ([0-9a-f-]{36})$/m.exec(text)?.[1] ?? "none");
    expect(withoutUid(text)).toBe(serialiseSchemaYaml(parseSchemaYaml(yaml)));
  }
  expect(uids.size).toBe(BUNDLED_SCHEMAS.length);

  // The next pass only looks; the one after that does not even look.
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false, schemasWritten: [] });
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  for (const [filename, text] of written) expect(await readWorld(`_schemas/${filename}`)).toBe(text);
  // The three extra files are the markers that the pass leaves beside the types.
  expect(await readdir(inWorld("_schemas"))).toHaveLength(BUNDLED_SCHEMAS.length + 3);
  expect(warnings).toEqual([]);
});

test("a world whose folder has gone is not made again", async () => {
  await rm(world, { recursive: true });
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  // Nothing at all may appear in the parent, neither the world nor a data folder.
  expect(await readdir(folder)).toEqual([]);
  expect(warnings).toHaveLength(1);
});

test("a world whose history is on, or whose game system is unknown, keeps what it has", async () => {
  // An empty journal is enough to count as history. The world has no types, and still none are
  // written.
  await put(world, { ".halvek/uid/change-journal.log": "" });
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  await rm(inWorld(".halvek"), { recursive: true });
  // The world names a template that cannot be found. Giving it the plain built-in types would
  // settle the matter wrongly, so the pass writes nothing.
  await put(world, {
    "_config/game-system.yaml": "template: gone\ntemplate_version: 1\napplied: 2024-01-01\n",
  });
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  expect(await readdir(world)).toEqual(["_config"]);
  // The first warning, at index 0, came from the world with a history.
  expect(warnings[1]).toBe(
    '[ensureSchemasMigrated] no schemas were materialised: template "gone": no system-templates folder is configured',
  );
});

test("personal defaults take the place of built-in types and add new ones", async () => {
  const save = (schema: Schema): Promise<void> =>
    writePersonalDefault({ schema, default_for_new_packs: false });
  // Both are saved as not meant for new packs, and this pass uses them all the same.
  await save(typeOf("place", { name: "My place" }));
  await save(typeOf("ship"));
  // Renamed by hand, it would put a second `ship` where the characters belong.
  const library = path.join(folder, "data/halvek-personal-defaults/schemas");
  await put(library, { "character.yaml": await readFile(path.join(library, "ship.yaml"), "utf8") });

  const { schemasWritten } = await ensureSchemasMigrated(world);
  // One more than the built-in types: ship is new, while place takes an existing slot and the
  // misnamed file adds nothing.
  expect(schemasWritten).toHaveLength(BUNDLED_SCHEMAS.length + 1);
  const names = new Map((await listSchemasFromDisk(world)).map((schema) => [schema.id, schema.name]));
  expect([names.get("place"), names.get("ship"), names.get("character")]).toEqual([
    "My place",
    "ship",
    "Character",
  ]);
  expect(warnings).toEqual([
    '[ensureSchemasMigrated] personal-default for "character" failed to load; falling back to bundled: it holds the entry type "ship"',
  ]);
});

test("a pass cut short is repeated whole, and leaves the person's own types alone", async () => {
  await ensureSchemasMigrated(world);
  // A missing marker is the sign of an unfinished pass, so the whole set is gone through again and
  // not just the missing type.
  await rm(inWorld(`_schemas/${MIGRATION_MARKER_FILENAME}`));
  await rm(inWorld("_schemas/rule.yaml"));
  // One change to the folder and one to a field: the pass must respect the first, since entries
  // lie there, and set the second aside.
  const edited = (await readWorld("_schemas/place.yaml"))
    .replace("folder: places", "folder: orte")
    .replace("name: Founded", "name: Built");
  await put(world, { "_schemas/place.yaml": edited });
  // While the rule type is missing, ship takes the folder named rules. The types that are put back
  // have to make do with other folders.
  const own = serialiseSchemaYaml(typeOf("ship", { folder: "rules" }));
  await put(world, { "_schemas/ship.yaml": own });
  expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: true });
  expect(await readWorld("_schemas/ship.yaml")).toBe(own);
  // In one folder, two types would read each other's entries.
  const folders = (await listSchemasFromDisk(world)).map((schema) => schema.folder);
  expect(new Set(folders).size).toBe(BUNDLED_SCHEMAS.length + 1);
  // A world that was copied without its hidden files looks the same. Its entries are still found, and no text is lost.
  expect(await readWorld("_schemas/place.yaml")).toContain("folder: orte");
  // The replaced text is kept in a .txt file, which is not read as a type. There is exactly one,
  // because only place differed from what the pass wrote.
  const kept = (await readdir(inWorld("_schemas"))).filter((name) => name.endsWith(".txt"));
  expect(await Promise.all(kept.map((name) => readWorld(`_schemas/${name}`)))).toEqual([edited]);
  expect(warnings).toEqual([expect.stringContaining("had to write entry types anew: Place.")]);
});

test.each(["rule.yaml", MIGRATION_MARKER_FILENAME])(
  "a world that may only be read and lacks %s is shown with the types it has",
  async (missing) => {
    // EROFS is the code of a read-only file system. Only writes that go through diskIo are
    // refused, so the test's own helpers still work.
    const refusing = () =>
      vi.spyOn(diskIo, "writeFile").mockRejectedValue(Object.assign(new Error("no"), { code: "EROFS" }));
    const withoutTypes = refusing();
    // With no types on disk there is nothing to show, so the error reaches the caller.
    await expect(ensureSchemasMigrated(world)).rejects.toThrow("no");
    withoutTypes.mockRestore();

    // Writes work again here, so that the world is complete before one file is taken away.
    await ensureSchemasMigrated(world);
    await rm(inWorld(`_schemas/${missing}`));
    refusing();
    // The same refusal is now swallowed, because the remaining types are enough to show the world.
    expect(await ensureSchemasMigrated(world)).toMatchObject({ applied: false });
  },
);

test("the dry run tells what a pass would write and touches nothing", async () => {
  const plan = await planSchemaMigration(world);
  expect(plan.schemas).toHaveLength(BUNDLED_SCHEMAS.length);
  expect(plan.createsSchemasDir).toBe(true);
  // The order matters: the pass marker comes last, so a pass that stops halfway leaves none and is
  // repeated.
  expect(plan.writes.map((file) => path.basename(file))).toEqual([
    ...BUNDLED_SCHEMAS.map(({ filename }) => filename),
    ".do-not-delete-asset-kind-field-added",
    ".do-not-delete-item-labels-applied",
    MIGRATION_MARKER_FILENAME,
  ]);
  expect(await readdir(world)).toEqual([]);

  await ensureSchemasMigrated(world);
  await rm(inWorld("_schemas/rule.yaml"));
  const healing = await planSchemaMigration(world);
  // With the marker in place only the missing type is planned, not the whole set.
  expect(healing.writes).toEqual([inWorld("_schemas/rule.yaml")]);
  // The plan must not note the world as already looked after, or the next real pass would not look
  // and rule.yaml would stay missing.
  expect(selfHealedRoots.has(world)).toBe(false);
});

test("a rollback gives back what was there and removes the rest", async () => {
  const backup = path.join(folder, "backup");
  await put(world, { "_schemas/place.yaml": "mine" });
  await put(backup, { "_schemas/place.yaml": "mine" });
  // Planned before the pass runs, since afterwards there would be nothing left to write and so
  // nothing to undo.
  const { writes } = await planSchemaMigration(world);
  await ensureSchemasMigrated(world);
  const relative = writes.map((file) => path.relative(world, file));
  // Of the planned files, the one in the set existed before and comes back from the backup; the
  // others are deleted. The _schemas folder is passed as well, yet it stays with place.yaml in it.
  await rollbackSchemaMigrationWrites(world, relative, backup, new Set(["_schemas/place.yaml"]), [
    "_schemas",
  ]);
  expect(await readdir(inWorld("_schemas"))).toEqual(["place.yaml"]);
  expect(await readWorld("_schemas/place.yaml")).toBe("mine");
});

/**
 * It has no object_uid, so one found in the new world's copy was added while the template was
 * applied.
 */
const LIST =
  "id: conditions\nname: Conditions\nvalues: []\ncreated_at: '2024-01-01T00:00:00.000Z'\nupdated_at: '2024-01-01T00:00:00.000Z'\n";

/**
 * The template uses both ways to bring a type: place stands in for a built-in one and monster is
 * added.
 */
async function giveTemplate(): Promise<void> {
  await put(path.join(folder, "templates/dungeon"), {
    "template.yaml":
      "id: dungeon\nname: Dungeon\nversion: 3\nlicence: Open\nreplaces_bundled: [place]\nadds: [monster]\n",
    "_schemas/place.yaml": serialiseSchemaYaml(typeOf("place", { name: "Room" })),
    "_schemas/monster.yaml": serialiseSchemaYaml(typeOf("monster")),
    "_enums/conditions.yaml": LIST,
    "ATTRIBUTION.md": "Thanks.\n",
  });
  configureSystemTemplatesRoot(path.join(folder, "templates"));
}

test("a template makes a whole world, in a folder that need not exist yet", async () => {
  await giveTemplate();
  // The personal default and the template both offer a place, and the template has to win.
  await writePersonalDefault({ schema: typeOf("place", { name: "Mine" }), default_for_new_packs: true });
  const root = path.join(folder, "new/world");
  // Neither the world nor its parent folder exists yet. The date is passed in so that the config
  // file can be compared word for word.
  const result = await applyTemplateToFreshWorld(root, "dungeon", { applied: "2024-05-06" });
  expect(result).toMatchObject({ status: "applied", template_version: 3, enumsWritten: ["conditions"] });
  const types = await listSchemasFromDisk(root);
  expect(types.find((schema) => schema.id === "place")?.name).toBe("Room");
  // One more than the built-in types, for monster; place only replaces.
  expect(types).toHaveLength(BUNDLED_SCHEMAS.length + 1);
  expect(await readFile(path.join(root, "_config/game-system.yaml"), "utf8")).toBe(
    "template: dungeon\ntemplate_version: 3\napplied: 2024-05-06\n",
  );
  expect(await readFile(path.join(root, "ATTRIBUTION.md"), "utf8")).toBe("Thanks.\n");
  expect(await readFile(path.join(root, "_enums/conditions.yaml"), "utf8")).toMatch(/^object_uid: /m);

  // A refusal is returned as a value, not thrown, and the plain default is refused just like a
  // named template.
  expect(await applyTemplateToFreshWorld(root, "default")).toEqual({
    status: "refused",
    reason: "not-fresh",
    detail: "this world already has its entry types",
  });
});

test("a template is refused where it would replace anything, a person's own type included", async () => {
  await giveTemplate();
  // The template does not mention ship, but this default would be written along with it, so a
  // ship.yaml in the world is in the way too.
  await writePersonalDefault({ schema: typeOf("ship"), default_for_new_packs: true });
  await put(world, {
    "_schemas/monster.yaml": "mine",
    "_schemas/ship.yaml": "mine too",
    "ATTRIBUTION.md": "",
  });
  // The empty ATTRIBUTION.md counts as present. All three obstacles are named at once, the
  // template's own files before the personal default.
  expect(await applyTemplateToFreshWorld(world, "dungeon")).toEqual({
    status: "refused",
    reason: "not-fresh",
    detail: "already present: _schemas/monster.yaml, ATTRIBUTION.md, _schemas/ship.yaml",
  });
  // The check covers every file before the first write, so no built-in type has been added either.
  expect(await readdir(inWorld("_schemas"))).toEqual(["monster.yaml", "ship.yaml"]);
});
