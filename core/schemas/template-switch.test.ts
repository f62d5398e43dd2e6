/*
 * Runs template previews and switches against real files in a temporary folder. Before each test a
 * world with the bundled types and a small template called sea are written there, and the
 * templates root is pointed at that template's parent. A typical test takes a preview, hands its
 * token to the switch, then compares the outcome with what the disk or git holds. The token ties
 * the two calls together: a file edited in between makes the switch refuse, so tests take a new
 * preview after such an edit.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { Schema } from "../../common/schemas.ts";
import type { TemplateSwitchPreview } from "../../common/template-switch.ts";
import { BUNDLED_SCHEMAS } from "../formats/entry-types/built-in-schemas.ts";
import { readGameSystemState } from "../formats/entry-types/game-system-config.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "../formats/entry-types/schema-format.ts";
import { configureSystemTemplatesRoot } from "../formats/entry-types/system-templates.ts";
import { planTemplateSwitch, switchTemplate } from "./template-switch.ts";
import { ensureSchemasMigrated } from "./schema-migration.ts";

let folder: string;
let world: string;
// No game-system record is written here, and the planner takes such a world to be on the template
// with the id default.
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "template-switch-"));
  world = path.join(folder, "world");
  await write(
    "world",
    Object.fromEntries(BUNDLED_SCHEMAS.map((type) => [`_schemas/${type.filename}`, type.yaml])),
  );
  await write("templates/sea", {
    "template.yaml":
      "id: sea\nname: Sea\nversion: 2\nlicence: CC-BY-4.0\nattribution_line: By the Sea\nreplaces_bundled: [place]\nadds: [ship]\n",
    "_schemas/place.yaml": serialiseSchemaYaml(SEA_PLACE),
    "_schemas/ship.yaml": serialiseSchemaYaml(SHIP),
    "ATTRIBUTION.md": "By the Sea.\n",
  });
  // The root is set for the whole process and not per world, so the teardown has to set it back to
  // null.
  configureSystemTemplatesRoot(path.join(folder, "templates"));
});
afterEach(async () => {
  configureSystemTemplatesRoot(null);
  await rm(folder, { recursive: true, force: true });
});

/**
 * Parsed once and shared by the tests, which spread it into new objects and leave it unchanged.
 */
const PLACE = parseSchemaYaml(BUNDLED_SCHEMAS.find(({ id }) => id === "place")!.yaml);
/**
 * It has no fields, so tests can use it for adding and removing a type without any stranded or
 * reinterpreted values.
 */
const SHIP: Schema = {
  id: "ship",
  name: "Ship",
  folder: "ships",
  sort_order: 200,
  custom: false,
  fields: [],
};
/** Its `population` is another kind of value, and `depth` takes the place of everything else. */
const SEA_PLACE: Schema = {
  ...PLACE,
  fields: [
    { id: "population", name: "Souls", type: "tags" },
    { id: "depth", name: "Depth", type: "number" },
  ],
};

/**
 * Creates the parent folders and overwrites what is there, so the same helper sets up a world and
 * later plays the person who edits a type file.
 */
async function write(below: string, files: Record<string, string>): Promise<void> {
  for (const [file, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, below, file)), { recursive: true });
    await writeFile(path.join(folder, below, file), text);
  }
}
const read = (file: string): Promise<string> => readFile(path.join(world, file), "utf8");

/**
 * Narrows the plan to a ready one. A refusal throws with its own sentence, so a test fails with
 * the reason and not at a later comparison.
 */
async function previewOf(template: string): Promise<TemplateSwitchPreview> {
  const plan = await planTemplateSwitch(world, template);
  if (plan.status !== "ready") throw new Error(plan.detail);
  return plan;
}

test("a type that nobody edited follows the template, and one that was edited waits for its owner", async () => {
  const unedited = await previewOf("sea");
  expect(unedited).toMatchObject({
    from: { id: "default" },
    added: [{ id: "ship" }],
    changed: [{ id: "place", fieldsAdded: expect.arrayContaining(["Depth"]) as string[] }],
    edited: [],
  });

  // One field more than the bundled type is enough to move place from changed to edited.
  const mine: Schema = {
    ...PLACE,
    fields: [...PLACE.fields, { id: "smell", name: "Smell", type: "text" }],
  };
  await write("world", { "_schemas/place.yaml": serialiseSchemaYaml(mine) });
  // The token was made before the edit above. Staleness is checked before the choices, so the
  // answer is stale although the choice for place is missing too.
  expect(await switchTemplate(world, "sea", {}, unedited.token)).toMatchObject({ reason: "stale" });
  const edited = await previewOf("sea");
  expect(edited.edited).toMatchObject([{ id: "place", yourChanges: "You added “Smell”." }]);
  // With a fresh token the switch gets past the staleness check and stops at the next one, the
  // open choice for place.
  expect(await switchTemplate(world, "sea", {}, edited.token)).toMatchObject({
    reason: "choices-missing",
    detail: `Choose Keep mine or Use the template’s for ${PLACE.name}. Nothing was changed.`,
  });

  const switched = await switchTemplate(world, "sea", { place: "keep" }, edited.token);
  expect(switched).toMatchObject({ status: "switched", schemasWritten: ["ship"] });
  // Keeping a type leaves it out of the writes, so its text must be the same to the last
  // character, although the world is now recorded as using sea.
  expect(await read("_schemas/place.yaml")).toBe(serialiseSchemaYaml(mine));
  expect(await read("ATTRIBUTION.md")).toBe("By the Sea.\n");
  expect(await readGameSystemState(world)).toMatchObject({ source: "configured", template: { id: "sea" } });
});

test("values that would lose their field or their meaning are named first, and stay in their entries", async () => {
  // Under sea, population turns from a number into tags, so 40 is reinterpreted. Sea's place has
  // no smell, so Tar is stranded.
  const entry = "---\nid: cove\nname: Cove\npopulation: 40\nsmell: Tar\n---\nText.\n";
  const elsewhere: Schema = {
    ...PLACE,
    folder: "harbours",
    fields: [
      { id: "population", name: "People", type: "number", min: 0 },
      { id: "smell", name: "Smell", type: "text" },
    ],
  };
  await write("world", {
    "_schemas/place.yaml": serialiseSchemaYaml(elsewhere),
    "harbours/cove.md": entry,
  });
  const preview = await previewOf("sea");
  // The label is the world's own name for the field, People, not the template's Souls. The flag
  // onlyIfTheirs is set because keeping the type would leave its fields as they are.
  expect(preview.reinterpreted).toEqual([
    {
      id: "place",
      name: PLACE.name,
      fields: [{ label: "People", was: "number of 0 or more", now: "tags" }],
      entries: 1,
      onlyIfTheirs: true,
    },
  ]);
  expect(preview.stranded).toMatchObject([{ fields: ["Smell"], entries: 1, onlyIfTheirs: true }]);
  expect(await switchTemplate(world, "sea", { place: "theirs" }, preview.token)).toMatchObject({
    status: "switched",
  });
  expect(await read("harbours/cove.md")).toBe(entry);
  // The type still reads the folder in which its entries lie.
  expect(parseSchemaYaml(await read("_schemas/place.yaml"))).toMatchObject({
    ...SEA_PLACE,
    folder: "harbours",
  });
});

// Here place lies in harbours while dock holds the folder that place has in the bundled set.
// Taking the template's folder would give two types the same one.
test("a type does not move into the folder of another", async () => {
  await write("world", {
    "_schemas/place.yaml": serialiseSchemaYaml({ ...PLACE, folder: "harbours" }),
    "_schemas/dock.yaml": serialiseSchemaYaml({ ...SHIP, id: "dock", folder: PLACE.folder }),
  });
  // Another folder is no work of the person's that they would have to decide about.
  await switchTemplate(world, "sea", {}, (await previewOf("sea")).token);
  // toEqual treats an undefined property like an absent one, so this also asserts that the written
  // file carries no object_uid.
  expect(parseSchemaYaml(await read("_schemas/place.yaml"))).toEqual({
    ...SEA_PLACE,
    folder: "harbours",
    object_uid: undefined,
  });
});

test("leaving a template takes its empty types to the Bin, keeps those with entries, and git knows both states", async () => {
  const git = (...args: string[]): string =>
    execFileSync("git", args, { cwd: world, encoding: "utf8" }).trim();
  git("init", "-q");
  // Git refuses to commit without an identity, and the machine running the test may have none
  // configured.
  git("config", "user.name", "Ida");
  git("config", "user.email", "ida@example.org");
  await switchTemplate(world, "sea", {}, (await previewOf("sea")).token);
  // A single entry in the folder ships is enough to move the type from removed to keptOld in the
  // preview.
  await write("world", { "ships/gull.md": "---\nid: gull\nname: Gull\n---\n" });
  expect(await previewOf("default")).toMatchObject({
    keptOld: [{ id: "ship", name: "Ship", entries: 1 }],
    removed: [],
  });
  // With its only entry gone the type is empty, so the next preview lists it as removed.
  await rm(path.join(world, "ships/gull.md"));

  const preview = await previewOf("default");
  expect(preview.removed).toEqual([{ id: "ship", name: "Ship" }]);
  const back = await switchTemplate(world, "default", {}, preview.token);
  expect(back).toMatchObject({ status: "switched", schemasWritten: ["place"], schemasRemoved: ["ship"] });
  await expect(read("_schemas/ship.yaml")).rejects.toThrow("ENOENT");
  // The newest commit must be the one made after the change; the backup commit before it has
  // another message.
  expect(git("log", "-1", "--format=%s")).toBe("Switch template to Default");
  // Without --no-renames git could pair the deleted file with a similar added one and show a
  // rename where a D is expected.
  expect(git("show", "--format=", "--name-status", "--no-renames", "HEAD")).toContain(
    "D\t_schemas/ship.yaml",
  );
});

test("a switch that could not record its template is finished by the next one", async () => {
  // Rejects at the point where the types have landed but neither the notice nor the record is
  // written.
  const failing = { beforeRecord: () => Promise.reject(new Error("disk full")) };
  const { token } = await previewOf("sea");
  expect(await switchTemplate(world, "sea", {}, token, failing)).toMatchObject({
    status: "incomplete",
    detail: expect.stringContaining("(disk full). The world still uses Default.") as string,
  });
  // The first attempt already put the types in place, so nothing is left to add, change or decide.
  // Only the notice and the record remain, as the paths below show.
  const rest = await previewOf("sea");
  expect([rest.added, rest.changed, rest.edited]).toEqual([[], [], []]);
  expect(await switchTemplate(world, "sea", {}, rest.token)).toMatchObject({
    status: "switched",
    paths: ["ATTRIBUTION.md", "_config/game-system.yaml"],
  });
  expect(await planTemplateSwitch(world, "sea")).toMatchObject({ reason: "same-template" });
});

test("a listing in the middle of a switch does not bring back a type that the switch removed", async () => {
  await ensureSchemasMigrated(world);
  await switchTemplate(world, "sea", {}, (await previewOf("sea")).token);
  // Runs the migration pass while ship.yaml is already gone but the record still names sea, which
  // is when a self-heal could restore the type.
  const beforeRecord = () => ensureSchemasMigrated(world).then(() => undefined);
  const back = await switchTemplate(world, "default", {}, (await previewOf("default")).token, {
    beforeRecord,
  });
  expect(back).toMatchObject({ status: "switched", schemasRemoved: ["ship"] });
  await expect(read("_schemas/ship.yaml")).rejects.toThrow("ENOENT");
});
