/*
 * Runs the pack operations against a world on disk whose registry holds two packs, and checks that
 * removing one shared entry leaves the other member and the emptied pack in place.
 */
import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { listPacks, removeEntriesFromAllPacks } from "./pack-operations.ts";

test("an entry that leaves the world leaves every pack, and the others stay in theirs", async () => {
  const [mill, ford] = ["mill", "ford"].map((id) => ({ type: "place", id }));
  const packs = [
    { pack_id: "fen", entry_ids: [mill, ford] },
    { pack_id: "moor", entry_ids: [mill] },
  ];
  await using home = await worldOnDisk({
    [singletonPath("pack-registry")]: JSON.stringify({ version: 1, packs }),
  });
  // The second ref has no `id`; it must not keep the valid one from being removed.
  await removeEntriesFromAllPacks(home.world, [mill, { type: "place" }]);
  expect((await listPacks(home.world)).map(({ entry_ids }) => entry_ids)).toEqual([[ford], []]);
});
