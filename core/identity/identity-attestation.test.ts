/*
 * Each test builds a small world on disk in a temporary folder, asks for its attestation and
 * checks the answer. The world starts out sound, with one type and one entry that both carry an
 * identity, and a test then adds or overwrites files to bring about one state. Refusals are told
 * apart by their `reason`, so a case must not trip a check that comes before the one it is about.
 * Removed objects are made through the real deletion path, so that their records are those the
 * attestation reads.
 */
import { mkdir, mkdtemp, rm, unlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { entryByteHash } from "../disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { attestIdentityMigrationLocked, isIssuedAttestation } from "./identity-attestation.ts";
import { disposeOccupancyIndex } from "../world/occupancy/occupancy-index.ts";

const worldUid = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";
/**
 * Identities differ only in their first character, so `digit` must be a single digit for the
 * length to stay right.
 */
const uid = (digit: number) => `${digit}b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b`;
/**
 * The `id` is `ash` in every file made with this, copies included; the cases turn on `object_uid`
 * alone.
 */
const entry = (objectUid: string) => `---\nid: ash\nobject_uid: ${objectUid}\n---\n`;
const schema = (id: string, folder: string, objectUid: string) =>
  `id: ${id}\nname: Type\nfolder: ${folder}\nsort_order: 1\nfields: []\nobject_uid: ${objectUid}\n`;

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-attest-"));
  await write("_world/world.yaml", `world_uid: ${worldUid}\nmanifest_version: 1\nidentity_migration: 2\n`);
  await write("_schemas/character.yaml", schema("character", "characters", uid(1)));
  await write("characters/ash.md", entry(uid(2)));
});
afterEach(async () => {
  // The index is let go before the folder it describes is removed.
  disposeOccupancyIndex("the test ended");
  await rm(root, { recursive: true, force: true });
});

async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), text);
}

test("a world is attested by its own files, and only the very proof counts", async () => {
  const attestation = await attestIdentityMigrationLocked(root, {
    typeToFolder: { character: "characters" },
  });
  // The two objects are the character type and `ash`: types carry identities and are counted along
  // with entries.
  expect(attestation).toMatchObject({
    status: "attested",
    worldUid,
    folderToType: { characters: "character" },
    totals: { totalObjects: 2, identified: 2, reservations: 0 },
  });
  expect(isIssuedAttestation(attestation)).toBe(true);
  // The copy has the same fields and is still refused, as a proof is known by the object itself.
  expect(isIssuedAttestation({ ...attestation })).toBe(false);
});

test.each<[reason: string, path: string, text: string]>([
  ["manifest-untrusted", "_world/world.yaml", "odd"],
  ["migration-incomplete", "_world/world.yaml", `world_uid: ${worldUid}\nmanifest_version: 1\n`],
  ["schema-map-unreadable", "_schemas/ship.yaml", "["],
  ["schema-map-ambiguous", "_schemas/hero.yaml", schema("hero", "characters", uid(3))],
  ["schema-map-mismatch", "_schemas/ship.yaml", schema("ship", "ships", uid(3))],
  ["scan-incomplete", "_enums", "a file where a folder should be"],
  ["uid-duplicated", "characters/copy.md", entry(uid(2))],
  ["uid-missing", "characters/old.md", "---\nid: old\n---\n"],
  ["tombstone-invalid", `.trash/${uid(4)}/tombstone.json`, "{"],
])("refused with %s", async (reason, path, text) => {
  // One file is enough for each refusal. `ship` is a sound type that the claims below do not know,
  // hence a mismatch, while `hero` takes the folder of `character` and is refused as ambiguous
  // before any claim is compared.
  await write(path, text);
  const claims = { typeToFolder: { character: "characters" } };
  expect(await attestIdentityMigrationLocked(root, claims)).toMatchObject({ status: "refused", reason });
});

test("a file without an identity is named, for no history begins before it has one", async () => {
  await write("characters/note.md", "From another program");
  const { detail } = (await attestIdentityMigrationLocked(root)) as { detail: string };
  expect(detail).toContain("characters/note.md");
});

test("several shared identities can be ended one after the other, live or in the Bin", async () => {
  const relativePath = "characters/ash.md";
  const tolerate = (objectUid: string, path = relativePath) =>
    attestIdentityMigrationLocked(root, { tolerateCollision: { objectUid, relativePath: path } });
  // `ash` alone holds this identity and no removal record reserves it, so there is no collision to
  // end and the tolerance is refused.
  expect(await tolerate(uid(2))).toMatchObject({ reason: "uid-duplicated" });

  // Two removed entries, each with a copy that stayed.
  for (const digit of [5, 6]) {
    const text = entry(uid(digit));
    // The entry is written, removed by way of the Bin, and only then does its copy appear, so the
    // identity is held by a live file and by a removal record at once.
    await write(`characters/e${digit}.md`, text);
    const member = {
      family: "entry-lifecycle",
      action: "trash",
      type: "character",
      id: `e${digit}`,
      expected: entryByteHash(text),
      derivation: "authored",
    } as const;
    const intent = { intent: "Delete", subsystem: "test", members: [member] };
    await persistCrossFamilyIntent(root, intent, { character: "characters" });
    await write(`characters/copy${digit}.md`, text);
  }
  expect(await attestIdentityMigrationLocked(root)).toMatchObject({ reason: "tombstone-conflict" });
  // The pair of `uid(6)` still stands at this point and does not get in the way. Otherwise neither
  // of the two could be settled first.
  expect(await tolerate(uid(5), "characters/copy5.md")).toMatchObject({ status: "attested" });
  // Removing the copy ends the first collision, leaving its identity to the Bin alone.
  await unlink(join(root, "characters/copy5.md"));
  expect(await tolerate(uid(6), "characters/copy6.md")).toMatchObject({ status: "attested" });
});
