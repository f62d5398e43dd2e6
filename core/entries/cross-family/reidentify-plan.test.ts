import { mkdir } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { type BinTestWorld, createBinTestWorld } from "../../world/bin/bin-testing.ts";

const SHARED = "00000000-0000-4000-8000-000000000001";
const FRESH = "00000000-0000-4000-8000-000000000002";
const TEXT = `---\nobject_uid: ${SHARED}\n---\n`;
const COPY = "characters/copy.md";

async function binAThird(world: BinTestWorld): Promise<void> {
  const expected = await world.tokenOf("characters/first.md");
  await world.change({
    family: "entry-lifecycle",
    action: "trash",
    type: "character",
    id: "first",
    expected,
  });
  await world.put("characters/second.md", TEXT);
}

test.each<[string, string, (world: BinTestWorld) => Promise<unknown>, string]>([
  [
    "two live files and the Bin share it",
    COPY,
    binAThird,
    "no longer shares its identity with another file, or with",
  ],
  [
    "a file cannot be read",
    COPY,
    (world) => mkdir(join(world.root, "calendars/x.yaml"), { recursive: true }),
    "some files in this world could not be read",
  ],
  [
    "no save would write that path",
    "characters/copy.MD",
    async () => {},
    "is not where an Entry of a known type lives",
  ],
])("no new identity is given when %s", async (_when, relativePath, prepare, sentence) => {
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
