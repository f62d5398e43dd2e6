/*
 * Drives the destination checks against real folders and links, since the answers depend on where
 * a link leads. Each test starts from a temporary tree that holds a world, a plain file and two
 * links into the world. The table asks about one destination twice, as a single file and as a tree
 * of files, and holds the file answer against the plain inside-or-equal check.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import { EXPORT_DESTINATION_REFUSAL, exportDestinationProblem } from "./export-destination.ts";
import { assertOutsideWorld, DestinationInsideWorldError, isInsideOrEqual } from "./outside-world.ts";

let folder: string;
beforeEach(async () => {
  // A system's temporary folder may itself lie behind a link, so its real path is the base for all
  // others.
  folder = await realpath(await mkdtemp(path.join(tmpdir(), "export-destination-")));
  await mkdir(path.join(folder, "world/places"), { recursive: true });
  await writeFile(path.join(folder, "note.txt"), "");
  await symlink(path.join(folder, "world/places"), path.join(folder, "shortcut"));
  // new.md is not created, so this link leads to nothing, yet a write through it would land in the
  // world.
  await symlink(path.join(folder, "world/new.md"), path.join(folder, "to-nothing"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const { file, folder: tree } = EXPORT_DESTINATION_REFUSAL;
test.each([
  ["world/places/new/a.txt", file, tree],
  ["world/..notes", file, tree],
  ["shortcut/a.txt", file, tree],
  // After a link, ".." leads to the parent of where it points.
  ["shortcut/../a.txt", file, tree],
  // A write through the link makes the file that it names.
  ["to-nothing", file, tree],
  ["world", file, tree],
  ["world-2/a.txt", null, null],
  [".", null, tree],
])("an export to %s never falls into the world", async (destination, fileAnswer, folderAnswer) => {
  const world = path.join(folder, "world");
  // Joined by hand, because path.join would fold "shortcut/../a.txt" into "a.txt" and the link
  // would drop out of the test.
  const target = `${folder}/${destination}`;
  expect(await exportDestinationProblem(world, target, "file")).toBe(fileAnswer);
  expect(await exportDestinationProblem(world, target, "folder")).toBe(folderAnswer);
  expect(isInsideOrEqual(world, target)).toBe(fileAnswer !== null);
});

test("a copy that would fall into the world is stopped by an error of its own", () => {
  const world = path.join(folder, "world");
  assertOutsideWorld(world, folder);
  expect(() => assertOutsideWorld(world, path.join(folder, "shortcut"))).toThrow(DestinationInsideWorldError);
});

test("a destination that cannot be looked at is refused", async () => {
  const world = path.join(folder, "world");
  // note.txt is a file, so looking below it fails with ENOTDIR, which must not pass for a file
  // that is merely new.
  const below = path.join(folder, "note.txt/a.txt");
  expect(await exportDestinationProblem(world, below, "file")).toContain("(ENOTDIR). Nothing was written.");
  expect(await exportDestinationProblem(world, "a.txt", "file")).toContain("must be a full folder path");
  expect(await exportDestinationProblem(world, " ", "file")).toContain("No destination was chosen.");
});
