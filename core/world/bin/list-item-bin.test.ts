/*
 * Sends moves of single list items to the Bin, restores and one purge through a world that each
 * test creates for itself. A move is two members of one change: the list's own save without the
 * item, and the lifecycle member that keeps it. The row read back from the Bin listing then
 * supplies the id and token for a restore or purge. Besides the answers, the tests check the text
 * that is left in the list and in the kept copy.
 */
import { expect, test } from "vitest";

import { DEFAULT_EVENT_TYPES } from "../../../common/world-settings.ts";
import { type Asked, type BinTestWorld, createBinTestWorld } from "./bin-testing.ts";
import { listWorldTrash, purgeWorldTrashItem, restoreWorldTrashItem } from "./world-bin.ts";

/**
 * Gold stands before mood, so its kept position is 0, and a return to its place can be told from
 * an append.
 */
const variables = `version: 1
variables:
  - name: gold
    type: integer
    scope: global
  - name: mood
    type: enum
    scope: global
    values: [fair, foul]
`;

/**
 * Both members carry the one token read before the change, because the list write and the Bin move
 * must start from the same version. They are returned apart so that a test can also send one alone
 * or alter it.
 */
async function moodToBin(world: BinTestWorld): Promise<[list: Asked, item: Asked]> {
  const expected = await world.tokenOf("_world/variables.yaml");
  return [
    {
      family: "singleton",
      action: { family: "variables", action: { kind: "delete", name: "gold" } },
      expected,
    },
    { family: "list-item-lifecycle", action: "trash", list: "variables", id: "gold", expected },
  ];
}

test("an item leaves its list for the Bin and comes back to its place, never over another", async () => {
  await using world = await createBinTestWorld({ "_world/variables.yaml": variables });
  expect(await world.change(...(await moodToBin(world)))).toMatchObject({ ok: true });
  expect(await world.text("_world/variables.yaml")).not.toContain("gold");
  const [row] = await listWorldTrash(world.root, {});
  expect(row).toMatchObject({ kind: "variable", label: "gold", files: [] });
  // The same id and token serve every attempt: a refused restore leaves the record as it was.
  const restore = () => restoreWorldTrashItem(world.root, row!.id, row!.token, {}, world.persist);

  await world.put("_world/variables.yaml", variables);
  expect(await restore()).toMatchObject({
    ok: false,
    reason: "conflict",
    detail: expect.stringMatching(/same name/),
  });
  // Not a text the list's strict reader accepts, so there is no known list to put the item into.
  await world.put("_world/variables.yaml", "version: 2\n");
  expect(await restore()).toMatchObject({ ok: false, reason: "refused" });

  // Cuts the three lines of gold and leaves mood alone. Position 0 then puts gold back in front of
  // it.
  await world.put("_world/variables.yaml", variables.replace(/ {2}- name: gold\n.*\n.*\n/, ""));
  expect(await restore()).toMatchObject({ ok: true });
  expect(await world.text("_world/variables.yaml")).toMatch(/gold[^]*mood/);
  expect(await restore()).toEqual({ ok: false, reason: "missing" });
});

test("an item cannot be both in its list and in the Bin, or in neither", async () => {
  await using world = await createBinTestWorld({ "_world/variables.yaml": variables });
  const [list, item] = await moodToBin(world);
  expect(await world.change(item)).toMatchObject({
    error: "moving a variable to the Bin must change the variable list in the same change",
  });
  // The list write takes out only gold, so mood would end up in both places.
  expect(await world.change(list, { ...item, id: "mood" })).toMatchObject({
    error: "the variable moved to the Bin is still in the list this change writes",
  });
  // Silver is in no version of the list, so planning already refuses it, before the two members
  // are compared.
  expect(await world.change(list, { ...item, id: "silver" })).toMatchObject({ status: "editor-stale" });
  expect(await world.text("_world/variables.yaml")).toBe(variables);
});

test("a built-in event type can go from a world that never saved its own", async () => {
  await using world = await createBinTestWorld({});
  // Drops the first built-in type. No file exists yet, so both members expect "absent".
  const types = DEFAULT_EVENT_TYPES.slice(1);
  const answer = await world.change(
    { family: "singleton", action: { family: "event-types", types }, expected: "absent" },
    {
      family: "list-item-lifecycle",
      action: "trash",
      list: "event-types",
      id: DEFAULT_EVENT_TYPES[0]!.id,
      expected: "absent",
    },
  );
  expect(answer).toMatchObject({ ok: true });
  const [row] = await listWorldTrash(world.root, {});
  expect(row).toMatchObject({ kind: "event-type", label: "Battle" });
  await restoreWorldTrashItem(world.root, row!.id, row!.token, {}, world.persist);
  // The removal saved the shortened list as a file, and the restore at position 0 makes it equal
  // to the built-in list again.
  expect(JSON.parse((await world.text("event-types.json"))!)).toEqual(DEFAULT_EVENT_TYPES);
});

test("a kept item that was edited is neither restored nor erased", async () => {
  await using world = await createBinTestWorld({ "_world/variables.yaml": variables });
  await world.change(...(await moodToBin(world)));
  const [row] = await listWorldTrash(world.root, {});
  const kept = `.trash/${row!.id.slice(2)}/item.json`;
  // Still valid JSON, but its hash no longer matches the one in the record.
  await world.put(kept, (await world.text(kept))!.replace("integer", "string"));
  const answer = await restoreWorldTrashItem(world.root, row!.id, row!.token, {}, world.persist);
  expect(answer).toMatchObject({ ok: false, reason: "damaged" });
  expect(await purgeWorldTrashItem(world.root, row!.id, row!.token, {}, world.persist)).toMatchObject({
    removed: false,
  });
  expect(await world.text(kept)).toContain("string");
});
