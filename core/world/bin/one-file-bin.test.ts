/*
 * Takes entry types, calendars and relationships out of a test world, and brings entry types back.
 * Each member is built with the token of its file as it stands, then sent alone or with others in
 * one change, and the answer is checked for success or for the text of the refusal. Restores use
 * the Bin item id from the results of the change. The entry type tests also keep the world's map
 * of types in step by hand, before and after each move.
 */
import { expect, test } from "vitest";

import type { OneFileObjectKind } from "../../../common/one-file.ts";
import { entryTypesInBin } from "./bin-entry-types.ts";
import { type Asked, type BinTestWorld, createBinTestWorld } from "./bin-testing.ts";
import { restoreWorldTrashItem } from "./world-bin.ts";

/**
 * The folder of each kind used here. Vocabulary words have no entry, and removalOf excludes them
 * by its type.
 */
const PATHS = { calendar: "calendars", edge: "relationships", schema: "_schemas", enum_list: "_enums" };

/**
 * The extra fields are spread last, so they can add a trashItem or replace the action, as the test
 * of built-in objects does.
 */
async function removalOf(
  world: BinTestWorld,
  kind: Exclude<OneFileObjectKind, "vocabulary">,
  id: string,
  more = {},
): Promise<Asked> {
  const expected = await world.tokenOf(`${PATHS[kind]}/${id}.yaml`);
  return { family: "one-file-lifecycle", action: "trash", address: { kind, id }, expected, ...more };
}

/**
 * The folder differs from the id and has a capital inside, which the test with "skyships" relies
 * on.
 */
const shipType = "id: ship\nname: Ship\nfolder: skyShips\n";

test("an entry type goes only together with all its entries, and they come back as one", async () => {
  // The hidden file neither blocks the removal nor goes along; it is still there at the end.
  await using world = await createBinTestWorld({
    "_schemas/ship.yaml": shipType,
    "skyShips/gull.md": "---\nname: Gull\n---\n",
    "skyShips/.hidden.md": "",
  });
  world.types["ship"] = "skyShips";
  // The same trashItem stands in both members, which makes them one item in the Bin.
  const trashItem = { key: "ship", kind: "entry-type", label: "Ship" };
  const type = await removalOf(world, "schema", "ship", { trashItem });
  // Alone, the type would leave gull.md behind in its folder, so the change is refused and names
  // that file.
  expect(await world.change(type)).toMatchObject({
    status: "invalid-intent",
    error: expect.stringContaining("skyShips/gull.md is not part of it"),
  });

  const gull = {
    family: "entry-lifecycle",
    action: "trash",
    type: "ship",
    id: "gull",
    trashItem,
    expected: await world.tokenOf("skyShips/gull.md"),
  } as const;
  const gone = await world.change(type, gull);
  // Narrows the answer to the successful kind and shows the error if the change failed.
  if (!gone.ok) throw new Error(gone.error);
  const itemId = gone.results[0]!.lifecycle!.trashItemId!;
  // One id for both results, so a single restore brings back the type and its entry.
  expect(gone.results[1]!.lifecycle!.trashItemId).toBe(itemId);

  // The type has left the world, so the folder map given to the restore must not list it.
  delete world.types["ship"];
  const back = await restoreWorldTrashItem(
    world.root,
    itemId,
    undefined,
    world.folderToType(),
    world.persist,
  );
  expect(back).toMatchObject({ ok: true, item: { kind: "entry-type", label: "Ship" } });
  expect(await world.live()).toEqual(["_schemas/ship.yaml", "skyShips/.hidden.md", "skyShips/gull.md"]);
});

test("an entry type does not come back into a folder that another one has by now", async () => {
  await using world = await createBinTestWorld({ "_schemas/ship.yaml": shipType });
  world.types["ship"] = "skyShips";
  const gone = await world.change(await removalOf(world, "schema", "ship"));
  if (!gone.ok) throw new Error(gone.error);
  expect(await entryTypesInBin(world.root)).toEqual([{ id: "ship", folder: "skyShips" }]);
  delete world.types["ship"];
  const restore = () =>
    restoreWorldTrashItem(
      world.root,
      gone.results[0]!.lifecycle!.trashItemId!,
      undefined,
      world.folderToType(),
      world.persist,
    );
  // Differs from skyShips only in case, and still counts as the same folder.
  world.types["balloon"] = "skyships";
  expect(await restore()).toMatchObject({ reason: "refused", detail: expect.stringContaining('"balloon"') });
  delete world.types["balloon"];
  // The refusal left the item in the Bin, so the same restore works once the folder is free.
  expect(await restore()).toMatchObject({ ok: true });
  expect(await entryTypesInBin(world.root)).toEqual([]);
});

test("the active calendar goes only when another one takes over", async () => {
  await using world = await createBinTestWorld({
    "calendars/moon.yaml": "id: moon\n",
    "calendars/sun.yaml": "id: sun\n",
    "calendars/_config.json": '{ "active_calendar_id": "moon" }',
  });
  const choice = async (id: string) => ({
    family: "singleton" as const,
    action: { family: "active-calendar", id },
    expected: await world.tokenOf("calendars/_config.json"),
  });
  const moon = await removalOf(world, "calendar", "moon");
  // Moon is refused alone, with a successor that does not exist, and with sun while the same
  // change removes sun. The successor must therefore still exist after the change, not just before
  // it.
  for (const [members, error] of [
    [[moon], "is the active calendar"],
    [[moon, await choice("star")], 'the new active calendar "star" does not exist'],
    [
      [moon, await removalOf(world, "calendar", "sun"), await choice("sun")],
      'the new active calendar "sun" does not exist',
    ],
  ] as [Asked[], string][]) {
    expect(await world.change(...members)).toMatchObject({ error: expect.stringContaining(error) });
  }
  // The token of moon was read before the three refusals and still fits, as none of them changed
  // the file.
  expect(await world.change(moon, await choice("sun"))).toMatchObject({ ok: true });
});

test("a mirrored relationship takes its other half along, a one-sided one goes alone", async () => {
  // The entries a and b name each other. The entry c names a, but a does not name it back, so c is
  // one-sided.
  await using world = await createBinTestWorld({
    "relationships/a.yaml": "id: a\nmirror_of: b\n",
    "relationships/b.yaml": "id: b\nmirror_of: a\n",
    "relationships/c.yaml": "id: c\nmirror_of: a\n",
  });
  const [a, b, c] = [
    await removalOf(world, "edge", "a"),
    await removalOf(world, "edge", "b"),
    await removalOf(world, "edge", "c"),
  ];
  expect(await world.change(a)).toMatchObject({ error: expect.stringContaining("its mirror b") });
  expect(await world.change(c)).toMatchObject({ ok: true });
  // Removing c left a and b as they were, so their earlier tokens still hold.
  expect(await world.change(a, b)).toMatchObject({ ok: true });
});

test.each([
  ["schema", "character"],
  ["calendar", "gregorian"],
] as const)("the built-in %s %s stays, whoever asks", async (kind, id) => {
  // The file really exists, so the refusal comes from the id and not from a missing file.
  await using world = await createBinTestWorld({ [`${PATHS[kind]}/${id}.yaml`]: "name: x\n" });
  const asked = await removalOf(world, kind, id, { action: "delete" });
  expect(await world.change(asked)).toMatchObject({
    error: `the built-in ${kind} "${id}" cannot be deleted; nothing was changed`,
  });
});
