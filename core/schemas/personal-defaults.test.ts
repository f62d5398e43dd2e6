/*
 * Tests saving, reading, listing and deleting personal defaults in a temporary data folder. The
 * tested module remembers its home between calls, so the hooks set it before each test and clear
 * it afterwards. Deletion goes to a stub that only records its arguments in `trashed`.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { PersonalDefaultRecord } from "../../common/schemas.ts";
import {
  configurePersonalDefaults,
  deletePersonalDefault,
  getPersonalDefault,
  listPersonalDefaults,
  writePersonalDefault,
} from "./personal-defaults.ts";

let dataFolder: string;
const trashed: unknown[] = [];
beforeEach(async () => {
  dataFolder = await mkdtemp(path.join(tmpdir(), "personal-"));
  trashed.length = 0;
  configurePersonalDefaults({ dataFolder, trashDeviceFiles: async (...item) => trashed.push(item) });
});
afterEach(async () => {
  configurePersonalDefaults(null);
  vi.restoreAllMocks();
  await rm(dataFolder, { recursive: true, force: true });
});

/**
 * The folder names are spelled out, so a change to the module's constants fails here and does not
 * silently lose saved files.
 */
const library = (...names: string[]): string =>
  path.join(dataFolder, "halvek-personal-defaults", "schemas", ...names);
/**
 * False is the telling value: a file without this flag is read as true.
 */
const record: PersonalDefaultRecord = {
  default_for_new_packs: false,
  schema: { id: "ship", name: "Ship", folder: "ships", sort_order: 1, custom: true, fields: [] },
};

test("a personal default comes back as it was saved, without the identity it had in a world", async () => {
  await writePersonalDefault({ ...record, schema: { ...record.schema, object_uid: "of a world" } });
  expect(await getPersonalDefault("ship")).toEqual(record);
  expect(await readFile(library("ship.yaml"), "utf8")).toBe(
    "default_for_new_packs: false\nschema:\n  id: ship\n  name: Ship\n  folder: ships\n  sort_order: 1\n  custom: true\n  fields: []\n",
  );
  expect(await getPersonalDefault("boat")).toBeNull();

  await deletePersonalDefault("ship");
  const file = "halvek-personal-defaults/schemas/ship.yaml";
  expect(trashed).toEqual([["personal-default", "Personal default: ship", [file]]]);
});

test("one that could not be read is kept beside the one that takes its place", async () => {
  await writePersonalDefault(record);
  // The bracket is never closed, so the YAML does not parse. The next write sets this text aside;
  // the one after it finds a readable file and adds no second copy.
  await writeFile(library("ship.yaml"), "schema: { name: [my ship }");
  await writePersonalDefault(record);
  await writePersonalDefault(record);
  const kept = (await readdir(library())).filter((name) => name !== "ship.yaml");
  expect(kept).toHaveLength(1);
  expect(await readFile(library(kept[0]!), "utf8")).toContain("my ship");
  expect(await getPersonalDefault("ship")).toEqual(record);
});

test("what would not read back is refused before anything is written", async () => {
  // The cast lets through shapes that the type forbids. The missing field name is found only when
  // the serialised text is parsed back, which is why its path is so exact.
  const broken = [
    [{ ...record, schema: { ...record.schema, id: "ship-" } }, "schema.id"],
    [{ schema: record.schema }, "default_for_new_packs"],
    [{ ...record, schema: { ...record.schema, fields: [{ id: "a" }] } }, "schema.fields[0].name"],
    [null, "schema.id"],
  ] as [PersonalDefaultRecord, string][];
  for (const [sent, field] of broken) {
    await expect(writePersonalDefault(sent)).rejects.toMatchObject({
      name: "PersonalDefaultShapeError",
      field,
    });
  }
  await expect(getPersonalDefault("../settings")).rejects.toThrow("invalid schema id slug");
  // Not even the library's folders exist, because they are made after the checks.
  expect(await readdir(dataFolder)).toEqual([]);
});

test("the list holds only what will load, and says what it left out", async () => {
  expect(await listPersonalDefaults()).toEqual([]);
  await writePersonalDefault(record);
  // The name is a valid id, but empty text loads as no object. My_Ship fails on its capitals and
  // underscore, and notes.txt is passed over without a warning.
  await writeFile(library("empty.yaml"), "");
  await writeFile(library("My_Ship.yaml"), "");
  await writeFile(library("notes.txt"), "");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  expect(await listPersonalDefaults()).toEqual(["ship"]);
  // Sets are compared so that the order in which the folder lists its files does not matter.
  expect(new Set(warn.mock.calls.flat())).toEqual(
    new Set([
      "[personalDefaults] skipping My_Ship.yaml: filename does not match expected slug pattern",
      "[personalDefaults] skipping empty.yaml: Personal default empty.<root>: top-level value is not an object",
    ]),
  );
});
