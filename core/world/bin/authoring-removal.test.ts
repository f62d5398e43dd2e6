/*
 * Checks the planning of authoring removals against small worlds made on disk for each test. The
 * first test follows a pack's folder through to its file list, folder order and digest; the others
 * cover a symbolic link inside a pack and the match between the root author marker and the pack
 * that asks. Only plans are made here, so the files stay in place and a second plan can be
 * compared with the first.
 */
import { symlink } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { createBinTestWorld } from "./bin-testing.ts";
import { planAuthoringRemovalLocked } from "./authoring-removal.ts";

const marker = "pack_author:\n  pack_id: elves\n";

test("a pack's folder is planned file by file, and any change of it gives another digest", async () => {
  await using world = await createBinTestWorld({ "_packs/elves/a/b.yaml": "b", "_packs/elves/c.png": "c" });
  // Turns a refusal into a thrown error, so that a failed plan shows its own message instead of
  // failing on a missing field.
  const plan = async () => {
    const planning = await planAuthoringRemovalLocked(world.root, { kind: "pack-folder", packId: "elves" });
    if (!planning.ok) throw new Error(planning.error);
    return planning.plan;
  };
  const { dirs, files, digest } = await plan();
  // The inner folder has to come first, because a folder can only be removed once it is empty.
  expect(dirs).toEqual(["_packs/elves/a", "_packs/elves"]);
  // The paths are sorted since the order in which a folder is read is not fixed.
  expect(files.map(({ relativePath }) => relativePath).sort()).toEqual([
    "_packs/elves/a/b.yaml",
    "_packs/elves/c.png",
  ]);
  // The path and the size stay the same here, so only the changed content can account for the new
  // digest.
  await world.put("_packs/elves/c.png", "d");
  expect((await plan()).digest).not.toBe(digest);
});

test("nothing is removed through a link", async () => {
  await using world = await createBinTestWorld({ "_packs/elves/a.yaml": "a", "secret/b.md": "b" });
  await symlink(join(world.root, "secret"), join(world.root, "_packs/elves/link"));
  expect(
    await planAuthoringRemovalLocked(world.root, { kind: "pack-folder", packId: "elves" }),
  ).toMatchObject({
    status: "invalid-intent",
    error: expect.stringContaining("_packs/elves/link is a symbolic link"),
  });
});

// The last two rows show that a marker with broken YAML counts as naming no pack: `null` clears
// it, a pack's id does not.
test.each([
  [marker, "elves", true],
  [marker, "dwarves", false],
  [marker, null, false],
  ["pack_author: [", null, true],
  ["pack_author: [", "elves", false],
])("the author marker %j is cleared by %s: %s", async (text, packId, ok) => {
  await using world = await createBinTestWorld({ "_config/pack-author.yaml": text, "_author/x.yaml": "x" });
  expect(await planAuthoringRemovalLocked(world.root, { kind: "root-author-marker", packId })).toMatchObject({
    ok,
  });
});
