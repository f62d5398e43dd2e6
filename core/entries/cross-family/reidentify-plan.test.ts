/*
 * Runs the `reidentify` change against a test world on disk: two refusals that must leave the
 * file's text as it was, and one run that splits up an identity held by two files and the Bin.
 * Each change carries a token taken just before it, so none is refused as stale.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { type BinTestWorld, createBinTestWorld } from "../../world/bin/bin-testing.ts";

const SHARED = "00000000-0000-4000-8000-000000000001";
const FRESH = "00000000-0000-4000-8000-000000000002";
const TEXT = `---\nobject_uid: ${SHARED}\n---\n`;
const COPY = "characters/copy.md";

test.each<[string, string, (world: BinTestWorld) => Promise<unknown>, string]>([
  [
    "a folder cannot be listed",
    COPY,
    (world) => writeFile(join(world.root, "calendars"), ""),
    "some files in this world could not be read",
  ],
  [
    "no save would write that path",
    "characters/copy.MD",
    async () => {},
    "is not where an Entry of a known type lives",
  ],
])("no new identity is given when %s", async (_when, relativePath, prepare, sentence) => {
  // The second file with the same text makes the identity shared. Without `first.md` the plan
  // would refuse earlier, because nothing is shared.
  await using world = await createBinTestWorld({ "characters/first.md": TEXT });
  await prepare(world);
  await world.put(relativePath, TEXT);
  const expected = await world.tokenOf(relativePath);
  const answer = await world.change({
    family: "reidentify",
    relativePath,
    fromUid: SHARED,
    toUid: FRESH,
    expected,
  });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining(sentence) });
  expect(await world.text(relativePath)).toBe(TEXT);
});

test("two files that share an identity with each other and with the Bin each get their own", async () => {
  await using world = await createBinTestWorld({ "characters/first.md": TEXT });
  const removal = { family: "entry-lifecycle", action: "trash", type: "character", id: "first" } as const;
  await world.change({ ...removal, expected: await world.tokenOf("characters/first.md") });
  // The new identities end in 2 and 3, since one that is already in use is refused.
  const copies = { "characters/second.md": FRESH, [COPY]: FRESH.replace(/2$/, "3") };
  for (const path of Object.keys(copies)) await world.put(path, TEXT);
  // After the first round only `copy.md` still holds the old identity, so the second round
  // succeeds through the Bin's hold on it alone.
  for (const [relativePath, toUid] of Object.entries(copies)) {
    const expected = await world.tokenOf(relativePath);
    const answer = await world.change({
      family: "reidentify",
      relativePath,
      fromUid: SHARED,
      toUid,
      expected,
    });
    expect(answer).toMatchObject({ ok: true });
  }
});
