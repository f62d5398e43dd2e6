/*
 * Checks that a world with type files that do not read can be opened again by setting those files
 * aside. Each test starts from a migrated world in a temporary folder, damages files in it and
 * calls the set-aside. It then looks at the kept texts, the folder listing or the types that read
 * again.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { ensureSchemasMigrated } from "./schema-migration.ts";
import { listUnreadableTypes, setUnreadableTypesAside } from "./unreadable-types.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "unreadable-types-"));
  await ensureSchemasMigrated(world);
});
afterEach(() => rm(world, { recursive: true, force: true }));

/**
 * An empty name gives the types folder itself, which the listings below use.
 */
const file = (name: string): string => path.join(world, "_schemas", name);

test("a world opens again without the types it cannot read, and their texts are kept", async () => {
  // The bracket is never closed, so this is not valid YAML at all.
  const damaged = "id: place\nname: Place\nfields:\n  - [";
  // This one is sound YAML, but its field type audio is not one that reads as a type.
  const newer =
    "id: song\nname: Song\nfolder: songs\nsort_order: 1\nfields: [{ id: a, name: A, type: audio }]\n";
  await writeFile(file("place.yaml"), damaged);
  await writeFile(file("song.yaml"), newer);
  await expect(ensureSchemasMigrated(world)).rejects.toThrow("_schemas/place.yaml");
  expect(await listUnreadableTypes(world)).toEqual(["_schemas/place.yaml", "_schemas/song.yaml"]);

  const answer = await setUnreadableTypesAside(world);
  if (!answer.ok) throw new Error(answer.reason);
  const kept = await Promise.all(answer.keptFiles.map((name) => readFile(path.join(world, name), "utf8")));
  expect(kept).toEqual([damaged, newer]);
  // Only place is a built-in type, so only it is written anew; song stays out of the list.
  expect(await ensureSchemasMigrated(world)).toMatchObject({ schemasWritten: ["place"] });
  expect((await listSchemasFromDisk(world)).map(({ id }) => id)).not.toContain("song");
});

test("so does a world with a history, unless nobody may extend that", async () => {
  await writeFile(file("place.yaml"), "[");
  await mkdir(path.join(world, ".halvek/uid"), { recursive: true });
  await writeFile(path.join(world, ".halvek/uid/change-journal.log"), "");
  const before = await readdir(file(""));
  // A journal without an activation record is refused, and the folder listing must be the same
  // afterwards.
  expect(await setUnreadableTypesAside(world)).toMatchObject({ ok: false });
  expect(await readdir(file(""))).toEqual(before);

  await writeFile(path.join(world, ".halvek/uid/lineage-activation.json"), '{"minimum_reader":2}');
  expect(await setUnreadableTypesAside(world)).toMatchObject({ ok: true });
  // No migration pass runs in between: on the tracked route the set-aside itself writes the
  // missing built-in types.
  expect((await listSchemasFromDisk(world)).map(({ id }) => id)).toContain("place");
});
