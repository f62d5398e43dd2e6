/*
 * Tries the Bin on real files, with a world for each test. A test lays out files, trashes some or
 * writes items straight into `.trash`, and then lists, restores, purges or empties. It checks the
 * answers as well as the files left on disk, since a refusal must leave them as they were. Ids and
 * tokens mostly come from a listing and go back into the next call, as they would from the Bin's
 * screen. Some tests change the world in between, to see what a row is worth by then.
 */
import { mkdir, symlink, utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";

import { digestOf } from "./file-proofs.ts";
import { type BinTestWorld, createBinTestWorld } from "./bin-testing.ts";
import { fileTrashToken } from "./bin-file-scopes.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";
import { listTrash } from "./trashed-entries.ts";
import {
  emptyWorldTrash,
  listWorldTrash,
  purgeWorldTrashItem,
  restoreEntriesTogether,
  restoreWorldTrashItem,
} from "./world-bin.ts";
import { MAX_TOMBSTONE_EXTRA_BYTES } from "../../../common/cross-family.ts";
import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";

/**
 * Passes no spoiler threshold, so names come unfiltered; the filter tests compare this with a list
 * for `public`.
 */
const list = (world: BinTestWorld) => listWorldTrash(world.root, world.folderToType());
/**
 * The types are asked for at each call, so a test that deletes one sees the effect at once. The
 * token may be left out, to restore by id alone.
 */
const restore = (world: BinTestWorld, id: string, token?: string) =>
  restoreWorldTrashItem(world.root, id, token, world.folderToType(), world.persist);
const purge = (world: BinTestWorld, id: string, token?: string) =>
  purgeWorldTrashItem(world.root, id, token, world.folderToType(), world.persist);

/**
 * The key decides what shares a row; by default it is the entry's id. Returns the id of the row,
 * ready for `restore`. A refusal throws, so a failed setup cannot pass for a result.
 */
async function trashEntry(world: BinTestWorld, id: string, key = id): Promise<string> {
  const answer = await world.change({
    family: "entry-lifecycle",
    action: "trash",
    type: "character",
    id,
    trashItem: { key, kind: "entry", label: key },
    expected: await world.tokenOf(`characters/${id}.md`),
  });
  if (!answer.ok) throw new Error(answer.error);
  return answer.results[0]!.lifecycle!.trashItemId!;
}

test("the removed entries are listed one by one, also what older versions removed", async () => {
  await using world = await createBinTestWorld({
    "characters/ash.md": "---\nname: Ash\n---\n",
    "characters/oak.md": "oak",
    ".trash/places/inn.md": "inn",
    ".trash/spells/fog.md": "of a type that is gone",
  });
  // One second after 1970 began: a known time to compare with, and one that surely puts the inn
  // after Ash.
  await utimes(join(world.root, ".trash/places/inn.md"), 1, 1);
  await trashEntry(world, "ash");
  // Oak's record remains after the restore, but its state keeps it off the list.
  await restore(world, await trashEntry(world, "oak"));
  // An array has to match in length too, so this also proves that oak and fog are absent. No type
  // has the folder `spells`.
  expect(await listTrash(world.root, world.folderToType())).toMatchObject([
    { type: "character", id: "ash", name: "Ash", relativePath: "characters/ash.md" },
    { type: "place", id: "inn", name: "inn", trashedAt: "1970-01-01T00:00:01.000Z", tombstoneUid: null },
  ]);
});

test("entries of several rows come back in one save, without those that cannot", async () => {
  const ids = ["ash", "elm", "oak"];
  await using world = await createBinTestWorld(
    Object.fromEntries(ids.map((id) => [`characters/${id}.md`, id])),
  );
  for (const id of ids) await trashEntry(world, id);
  // Removed twice, it has two rows for one place.
  await world.put("characters/oak.md", "a second oak");
  // The Bin now has four rows: ash, elm and two for `characters/oak.md`.
  await trashEntry(world, "oak", "second oak");
  await world.put("characters/elm.md", "another elm");

  // Counted in the callback that does the saving: restoring the entries one by one would give two.
  let saves = 0;
  const answers = await restoreEntriesTogether(
    world.root,
    await list(world),
    world.folderToType(),
    async (intent) => {
      const outcome = await world.persist(intent);
      if (outcome.ok) saves += 1;
      return outcome;
    },
  );
  // Ash and one of the oaks come back in the same save. Elm finds its place taken, and the other
  // oak would land where the first one does, so two rows stay.
  expect([saves, answers.size]).toEqual([1, 2]);
  expect(await world.text("characters/ash.md")).toBe("ash");
  expect(await world.text("characters/elm.md")).toBe("another elm");
  const left = (await list(world)).map(({ label }) => label);
  expect(left).toHaveLength(2);
  // The other row left is an oak; which of the two is not laid down here.
  expect(left).toContain("elm");
});

test("what one action removed is one row, which comes back whole or not at all", async () => {
  await using world = await createBinTestWorld({ "characters/ash.md": "ash", "characters/oak.md": "oak" });
  // Both members name the key `trees`, and they are sent in one change below. That makes them one
  // row with one label.
  const member = async (id: string) => ({
    family: "entry-lifecycle" as const,
    action: "trash",
    type: "character",
    id,
    trashItem: { key: "trees", kind: "entry", label: "Two trees" },
    expected: await world.tokenOf(`characters/${id}.md`),
  });
  await world.change(await member("ash"), await member("oak"));
  const [row, ...others] = await list(world);
  expect(others).toEqual([]);
  expect(row).toMatchObject({ label: "Two trees", scope: "world", typeMissing: false });
  expect(row!.files.map(({ path }) => path).sort()).toEqual(["characters/ash.md", "characters/oak.md"]);

  // One taken place is enough to refuse the row. The next checks show that ash was not restored on
  // its own.
  await world.put("characters/oak.md", "another oak");
  expect(await restore(world, row!.id, row!.token)).toMatchObject({ ok: false, reason: "conflict" });
  expect(await world.live()).toEqual(["characters/oak.md"]);

  await world.put("characters/oak.md", "another oak");
  delete world.types["character"];
  // The place of oak is still taken, yet the answer is `type-missing`: the missing type is
  // reported ahead of the conflict.
  expect(await restore(world, row!.id)).toEqual({ ok: false, reason: "type-missing" });
  // A token that is not the row's removes nothing. With the right one the row can be purged even
  // though its type is gone.
  expect(await purge(world, row!.id, "f".repeat(64))).toEqual({ removed: false, staged: [] });
  expect(await purge(world, row!.id, row!.token)).toMatchObject({ removed: true });
  expect(await list(world)).toEqual([]);
  // Purging takes away the row and not the history: both records can still be read.
  expect((await readAllTombstones(world.root)).records).toHaveLength(2);
});

test("emptying the Bin leaves only what cannot be trusted", async () => {
  await using world = await createBinTestWorld({
    "characters/ash.md": "ash",
    "characters/elm.md": "elm",
    "characters/oak.md": "oak",
  });
  for (const id of ["ash", "elm", "oak"]) await trashEntry(world, id);
  const { records } = await readAllTombstones(world.root);
  const elm = records.find(({ record }) => record.original_path.endsWith("elm.md"))!.record;
  // The kept copy no longer matches what its record noted, so emptying must leave it alone rather
  // than erase text that somebody wrote.
  await world.put(elm.payload_path!, "changed by hand");
  const empty = () => emptyWorldTrash(world.root, world.folderToType(), world.persist);
  expect(await empty()).toMatchObject({ removed: 2, kept: 1 });
  expect((await list(world)).map(({ label }) => label)).toEqual(["elm"]);
  expect(await world.text(elm.payload_path!)).toBe("changed by hand");

  // With the old text back, the copy matches its record again and can be erased. Emptying an empty
  // Bin afterwards is no error and counts zero.
  await world.put(elm.payload_path!, "elm");
  expect(await empty()).toMatchObject({ removed: 1, kept: 0 });
  expect(await empty()).toEqual({ removed: 0, staged: [], kept: 0 });
});

test("what older versions removed is listed and comes back", async () => {
  const inn = "---\nname: The Inn\n---\n";
  // The layout in between: each item has a folder under `.trash/.items`, with a manifest and the
  // copies under `files`. The inn is of the older layout, a bare file below its entry folder.
  const manifest = {
    version: 1,
    id: "mfz3k2a1-0c9e44b7",
    kind: "entry",
    label: "Old mill",
    trashedAt: "2025-01-01T00:00:00.000Z",
    files: [
      { path: "places/mill.md", role: "entry", type: "place" },
      { path: "images/mill.png", role: "file" },
    ],
  };
  const item = `.trash/.items/${manifest.id}`;
  await using world = await createBinTestWorld({
    ".trash/places/inn.md": inn,
    [`${item}/item.json`]: JSON.stringify(manifest),
    [`${item}/files/places/mill.md`]: "mill",
    [`${item}/files/images/mill.png`]: Buffer.from([0xff, 0x00]),
  });
  const rows = await list(world);
  // The inn comes first because its time is that of the file just written, while the manifest says
  // January 2025.
  expect(rows).toMatchObject([
    { id: "legacy:places/inn.md", label: "The Inn", legacy: true },
    { id: `i:${manifest.id}`, label: "Old mill", legacy: true },
  ]);
  // The tokens are from the one listing above, so restoring the first row must not change the
  // token of the second.
  for (const { id, token } of rows) expect(await restore(world, id, token)).toMatchObject({ ok: true });
  expect(await world.live()).toEqual(["images/mill.png", "places/inn.md", "places/mill.md"]);
  // 0xff is not valid UTF-8, so the picture would come back changed if it had passed through text.
  expect(await world.bytes("images/mill.png")).toEqual(Buffer.from([0xff, 0x00]));
  // The manifest has to go as well, or the item would be listed again.
  expect(await world.bytes(`${item}/item.json`)).toBeNull();
  expect(await list(world)).toEqual([]);
});

test("an item of an older version never reaches outside the world or back into the Bin", async () => {
  const files = [{ path: "../outside.md", role: "file" }];
  await using world = await createBinTestWorld({
    ".trash/.items/a-00000000/item.json": JSON.stringify({ kind: "entry", files }),
    ".trash/.items/a-00000000/files/x": "",
  });
  // The path climbs out of the world, so the manifest is refused and gives no row.
  expect(await list(world)).toEqual([]);
  // The change is sent straight to the world, without a row. Not being listed is no protection
  // here, so the restore has to refuse the manifest by itself.
  expect(
    await world.change({
      family: "interim-trash",
      action: "restore",
      itemId: "a-00000000",
      expected: await world.tokenOf(".trash/.items/a-00000000/item.json"),
    }),
  ).toMatchObject({ status: "trash-damaged" });
});

test("under the spoiler filter, a brief's row does not name its entry", async () => {
  await using world = await createBinTestWorld({ "_author/briefs/ash.yaml": "name: Ash\n" });
  const scope = { kind: "brief", entryId: "ash" } as const;
  const expected = (await fileTrashToken(world.root, scope, world.folderToType()))!;
  // The label has the entry's name in it, and so has the path `_author/briefs/ash.yaml`. Under the
  // filter both have to go.
  const trashItem = { key: "brief", kind: "brief", label: "Brief for Ash" } as const;
  await world.change({ family: "file-lifecycle", action: "trash", scope, expected, trashItem });
  const [shown] = await listWorldTrash(world.root, world.folderToType(), "public");
  expect(shown).toMatchObject({ label: "Brief", files: [{ path: "" }] });
  // The name is withheld in the filtered list alone; the record still has it.
  expect(await list(world)).toMatchObject([{ label: "Brief for Ash" }]);
});

test("under the spoiler filter, a removed word is named only where its language is shown", async () => {
  const ids = ["open", "secret"];
  // Both languages stay in the world, and their files say how secret the words are. The words
  // themselves are empty and say nothing.
  await using world = await createBinTestWorld({
    "languages/open.md": "---\nname: Open\n---\n",
    "languages/secret.md": "---\nname: Secret\nspoiler_level: hidden\n---\n",
    ...Object.fromEntries(ids.map((id) => [`languages/${id}/vocabulary/${id}-word.md`, ""])),
  });
  for (const scope of ids) {
    const address = { kind: "vocabulary", id: `${scope}-word`, scope } as const;
    const expected = await world.tokenOf(`languages/${scope}/vocabulary/${address.id}.md`);
    await world.change({ family: "one-file-lifecycle", action: "trash", address, expected });
  }
  const shown = await listWorldTrash(world.root, world.folderToType(), "public");
  // The word of the hidden language loses its label and its path. Capitals sort before small
  // letters, so `Word: ` comes first.
  expect(shown.map(({ label, files }) => `${label}: ${files[0]!.path}`).sort()).toEqual([
    "Word: ",
    "open-word: languages/open/vocabulary/open-word.md",
  ]);
  expect((await list(world)).map(({ label }) => label).sort()).toEqual(["open-word", "secret-word"]);
});

test("a pack stays in the Bin while the world lists another by its id", async () => {
  const scope = { kind: "pack-folder", packId: "river" } as const;
  const registryRow = { pack_id: "river", status: "in-progress", created_at: "2026-01-01", entry_ids: [] };
  const registry = JSON.stringify({ version: 1, packs: [registryRow] });
  await using world = await createBinTestWorld({
    "_packs/registry.yaml": registry,
    "_packs/river/pack.yaml": "title: River Folk\n",
    "_packs/river/briefs/the-spy.yaml": "",
  });
  // The registry row and the folder leave in one change, and the folder's removal names the first
  // part as its cause. The deleted row travels along in `extra`.
  await world.change(
    {
      family: "singleton",
      action: { family: "pack-registry", action: { kind: "delete", pack_id: "river" } },
      expected: await world.tokenOf("_packs/registry.yaml"),
    },
    {
      family: "file-lifecycle",
      action: "trash",
      scope,
      trashItem: { key: "pack", kind: "pack", label: "River Folk", extra: { registryRow } },
      expected: (await fileTrashToken(world.root, scope, {}))!,
      derivation: "generated",
      causedByIndex: 0,
    },
  );
  // The registry has a pack `river` again, but the folder is still gone. The id in the registry is
  // therefore enough for a conflict, though no file is in the way.
  await world.put("_packs/registry.yaml", registry);
  const [row] = await list(world);
  // Its briefs are called after its entries, and the Bin can be searched.
  const shown = await listWorldTrash(world.root, world.folderToType(), "public");
  // The whole rows are searched as text, so a name left in any field would be found. The
  // unfiltered row must contain it, or the second half would prove nothing.
  expect([[row], shown].map((rows) => JSON.stringify(rows).includes("the-spy"))).toEqual([true, false]);
  expect(await restore(world, row!.id, row!.token)).toMatchObject({
    ok: false,
    reason: "conflict",
    conflicts: ["River Folk"],
  });
});

test("a campaign's file goes to the Bin and back as it was", async () => {
  const scope = {
    kind: "campaign-file",
    worldUid: "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b",
    campaignUid: "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b",
  } as const;
  const path = `.halvek/${scope.worldUid}/campaigns/${scope.campaignUid}.json`;
  await using world = await createBinTestWorld({ [path]: "{}" });
  const trash = {
    family: "file-lifecycle",
    action: "trash",
    scope,
    trashItem: { key: "campaign", kind: "campaign", label: "The long night" },
  } as const;
  // The digest of no files at all cannot be that of the campaign as it lies there, so the removal
  // is refused as stale.
  expect(await world.change({ ...trash, expected: digestOf([]) })).toMatchObject({ status: "editor-stale" });
  const expected = (await fileTrashToken(world.root, scope, {}))!;
  expect(await world.change({ ...trash, expected })).toMatchObject({ ok: true });
  expect(await world.bytes(path)).toBeNull();
  const [row] = await list(world);
  expect(row).toMatchObject({ kind: "campaign", label: "The long night" });
  expect(await restore(world, row!.id, row!.token)).toMatchObject({ ok: true });
  expect(await world.text(path)).toBe("{}");
  // A world uid that would climb out of its folder gets no token, so no removal can be built on
  // it.
  expect(await fileTrashToken(world.root, { ...scope, worldUid: "../x" }, {})).toBeNull();
});

test("a campaign comes back to the identity that its world has by then", async () => {
  // Three uids that differ in their first digit: the world's old one, the campaign's, and the one
  // the world has later.
  const [worldUid, campaignUid, next] = [1, 2, 3].map((n) => `${n}b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b`);
  const path = `.halvek/${worldUid}/campaigns/${campaignUid}.json`;
  await using world = await createBinTestWorld({ [path]: `{"world_uid":"${worldUid}","name":"Blüte"}` });
  const scope = { kind: "campaign-file", worldUid: worldUid!, campaignUid: campaignUid! } as const;
  const expected = (await fileTrashToken(world.root, scope, {}))!;
  const trashItem = { key: "campaign", kind: "campaign", label: "The long night" } as const;
  await world.change({ family: "file-lifecycle", action: "trash", scope, trashItem, expected });

  // Between removal and restore the world takes on the third uid, while the kept copy still has
  // the first, in its path and in its text.
  await world.put("_world/world.yaml", `world_uid: ${next}\nmanifest_version: 1\nidentity_migration: 0\n`);
  const [row] = await list(world);
  expect(await restore(world, row!.id, row!.token)).toMatchObject({ ok: true });
  const place = path.replace(worldUid!, next!);
  expect(await world.live()).toEqual([place, "_world/world.yaml"]);
  // Just the uid is exchanged. The rest of the text, `ü` included, has to come back as it was.
  expect(await world.text(place)).toBe(`{"world_uid":"${next}","name":"Blüte"}`);
});

// Targets count from the folder of the link. `..` makes the folder above the world look like a
// Bin, with `neighbour` as an entry folder in it; `.` does the same with the world itself, where
// live entries would pass for removed ones. `../../items` leads out of the world to an item with a
// valid name.
test.each([
  [".trash", "..", "neighbour/diary.md"],
  [".trash", ".", "world/characters/ash.md"],
  [".trash/.items", "../../items", "items/a-0c9e44b7/item.json"],
])("nothing is listed or erased through %s as a link to %s", async (link, target, victim) => {
  // Reads as a manifest, which matters for the third case, where the victim is an `item.json`.
  const text = JSON.stringify({ kind: "entry", files: [] });
  // The world lies one folder down, so that a link can lead out of it and still hit files this
  // test can check.
  await using home = await createBinTestWorld({ [victim]: text, "world/places/inn.md": "inn" });
  const root = join(home.root, "world");
  // Makes `.trash` for the third case. In the others the parent is the world's own folder.
  await mkdir(dirname(join(root, link)), { recursive: true });
  await symlink(target, join(root, link));
  // `home.persist` would save to the outer folder, so this one is bound to the inner root.
  const persist: BinTestWorld["persist"] = (intent) => persistCrossFamilyIntent(root, intent, home.types);

  expect(await listWorldTrash(root, home.folderToType())).toEqual([]);
  expect(await emptyWorldTrash(root, home.folderToType(), persist)).toMatchObject({ removed: 0 });
  expect(await home.text(victim)).toBe(text);
});

test("an entry is not moved to a Bin that is a link, where no row would show it", async () => {
  await using world = await createBinTestWorld({ "characters/ash.md": "ash", "elsewhere/x": "" });
  // The link stays inside the world, and is refused all the same.
  await symlink("elsewhere", join(world.root, ".trash"));
  await expect(trashEntry(world, "ash")).rejects.toThrow(".trash is a link");
  // Ash is still in place and nothing was written to `elsewhere`, so the refusal came before the
  // move.
  expect(await world.live()).toEqual(["characters/ash.md", "elsewhere/x"]);
});

test("a forged item cannot restore a file into git's folder", async () => {
  // Where a file system ignores case, `.Git` is git's own folder, so comparing with `.git` letter
  // by letter would not do.
  const hook = ".Git/hooks/post-commit";
  await using world = await createBinTestWorld({
    "images/a.png": "run me",
    ".trash/.items/a-0c9e44b7/item.json": JSON.stringify({ kind: "pack", files: [{ path: hook }] }),
    [`.trash/.items/a-0c9e44b7/files/${hook}`]: "run me",
  });
  // A real removal comes first, to get a complete record; then its path is rewritten in the text.
  // The other item needs no such detour, as its manifest is written by hand.
  const scope = { kind: "asset-file", path: "images/a.png" } as const;
  const expected = (await fileTrashToken(world.root, scope, world.folderToType()))!;
  await world.change({ family: "file-lifecycle", action: "trash", scope, expected });
  const folder = `.trash/${(await readAllTombstones(world.root)).records[0]!.record.tombstone_uid}`;
  await world.put(
    `${folder}/tombstone.json`,
    (await world.text(`${folder}/tombstone.json`))!.replaceAll(scope.path, hook),
  );
  // The same bytes as the picture had, so the content still fits the record and the path is what
  // has to cause the refusal.
  await world.put(`${folder}/files/${hook}`, "run me");

  const rows = await list(world);
  // Both are listed, so it is the restore that has to turn them down.
  expect(rows).toHaveLength(2);
  for (const { id } of rows) expect(await restore(world, id)).toMatchObject({ ok: false, reason: "damaged" });
  expect(await world.live()).toEqual([]);
});

test("a removal whose notes outgrow a record once they have their tokens is refused, and the entry stays", async () => {
  await using world = await createBinTestWorld({ "characters/ash.md": "ash" });
  const extra = { reattach: [{ type: "place", id: "inn" }], padding: "" };
  // Fills `extra` up to the limit exactly. With empty padding its JSON is 55 characters long, so
  // the padding gets the limit less 55. As it stands it fits, and whatever is added to it on the
  // way to the record makes it too large.
  extra.padding = "x".repeat(MAX_TOMBSTONE_EXTRA_BYTES - JSON.stringify(extra).length);
  const answer = await world.change({
    family: "entry-lifecycle",
    action: "trash",
    type: "character",
    id: "ash",
    trashItem: { key: "ash", kind: "entry", label: "Ash", extra },
    expected: await world.tokenOf("characters/ash.md"),
  });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining("too large") });
  // The size has to be checked before the file is moved, or the entry would be gone without a
  // record.
  expect(await world.live()).toEqual(["characters/ash.md"]);
});
