/*
 * Trashes three characters of different spoiler levels, takes the noted level out of their
 * records, and checks that the level is then found in the kept files.
 */
import { expect, test } from "vitest";

import { readAllTombstones } from "../../formats/tombstone-store.ts";
import { tombstoneRecordPath } from "../../formats/tombstone-record.ts";
import { createBinTestWorld } from "./bin-testing.ts";
import { listRemovedSecrets } from "./removed-secrets.ts";

test("what an earlier version removed is known by its kept copy, and counts as hidden by a level that does not exist", async () => {
  const levels = { ann: "public", odo: "teased", una: "Hidden" };
  const files = Object.entries(levels).map(([id, level]) => [
    `characters/${id}.md`,
    `---\nspoiler_level: ${level}\n---\n`,
  ]);
  await using world = await createBinTestWorld(Object.fromEntries(files));
  for (const id of Object.keys(levels)) {
    const expected = await world.tokenOf(`characters/${id}.md`);
    await world.change({ family: "entry-lifecycle", action: "trash", type: "character", id, expected });
  }
  for (const { record } of (await readAllTombstones(world.root)).records) {
    // Without the key, `levelOf` has to read the kept file. `ann` is `public`, which does not
    // outrank the default, so it is missing from the result; `una` carries `Hidden`, which matches
    // no level and comes back as `hidden`.
    const { spoiler_level: _noted, ...event } = record.history[0]!;
    await world.put(
      tombstoneRecordPath(record.tombstone_uid),
      JSON.stringify({ ...record, history: [event] }),
    );
  }
  expect(Object.fromEntries(await listRemovedSecrets(world.root))).toEqual({ odo: "teased", una: "hidden" });
});
