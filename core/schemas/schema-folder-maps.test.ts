/*
 * Builds the two maps between folders and entry types for real temporary worlds. One test follows
 * a world from its first default types through an added type to a broken one, with each build
 * reading the disk anew. The other demands an error for a world that is missing or has been
 * emptied, because empty maps would look like a world without types.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { writeEntryFile } from "../disk/world-file-access.ts";
import { buildSchemaFolderMaps } from "./schema-folder-maps.ts";

test("a fresh world knows the default types, and a type counts from the moment it is saved", async () => {
  vi.spyOn(console, "log").mockImplementation(() => undefined);
  const world = await mkdtemp(join(tmpdir(), "folder-maps-"));
  try {
    const { folderToType, typeToFolder } = await buildSchemaFolderMaps(world);
    expect(folderToType.characters).toBe("character");
    expect(typeToFolder.character).toBe("characters");

    // The type that comes later in the order wins a folder that two types name.
    const character = await readFile(join(world, "_schemas/character.yaml"), "utf8");
    // Its folder stays characters, so two types now name the same one. The copied object_uid is
    // dropped, and 9999 puts hero last in the order, which is what wins it the folder.
    const hero = character
      .replace(/^object_uid:.*\n/m, "")
      .replace(/^id: .*$/m, "id: hero")
      .replace(/^sort_order: .*$/m, "sort_order: 9999");
    await writeFile(join(world, "_schemas/hero.yaml"), hero);
    const after = await buildSchemaFolderMaps(world);
    expect(after.folderToType.characters).toBe("hero");
    expect(after.typeToFolder).toMatchObject({ hero: "characters", character: "characters" });

    // An unclosed list is invalid YAML. One unreadable type fails the whole build instead of
    // quietly vanishing from the maps.
    await writeFile(join(world, "_schemas/hero.yaml"), "id: [");
    await expect(buildSchemaFolderMaps(world)).rejects.toThrow("YAML parse error");
  } finally {
    vi.restoreAllMocks();
    await rm(world, { recursive: true });
  }
});

test("a world whose folder is gone is no empty world", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await expect(buildSchemaFolderMaps(join(tmpdir(), "no-such-world"))).rejects.toThrow("is not there");

  // The place where a drive was connected stays, empty, and nothing may be written there.
  vi.spyOn(console, "log").mockImplementation(() => undefined);
  const world = await mkdtemp(join(tmpdir(), "folder-maps-"));
  // The first build installs the types and the second finds them complete. Even a world already
  // known to be complete must be noticed as gone.
  for (let look = 0; look < 2; look++) await buildSchemaFolderMaps(world);
  await rm(world, { recursive: true });
  await mkdir(world);
  await expect(buildSchemaFolderMaps(world)).rejects.toThrow("is not there");
  await expect(writeEntryFile(world, "_world/variables.yaml", "")).rejects.toThrow("is not connected");
  // Neither the build nor the refused write may leave anything in the empty folder.
  expect(await readdir(world)).toEqual([]);
  await rm(world, { recursive: true });
  vi.restoreAllMocks();
});
