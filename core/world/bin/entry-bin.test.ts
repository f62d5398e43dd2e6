/*
 * Runs removals and restores of entries against a temporary world on disk and checks both the
 * answers and what lies in the world afterwards. A test builds its world, takes a token from the
 * file or record it wants to change, sends the request through `world.change`, then reads the live
 * files or the record again. The order matters: a removal needs the entry still in place, and a
 * restore can only be asked once a removal has written its record. The later tests cover which
 * pictures leave with their asset.
 */
import { readdir, truncate } from "node:fs/promises";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { LONGEST_MARKDOWN } from "../../../common/markdown-text.ts";
import * as markdownFiles from "../../disk/markdown-files.ts";
import { type Asked, type BinTestWorld, createBinTestWorld } from "./bin-testing.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
/**
 * Carries an `object_uid`, so a second file with this same text is a second holder of one
 * identity. Several refusals below depend on that.
 */
const ash = `---\nid: ash\nname: Ash\nobject_uid: ${uid}\n---\nOnce.\n`;

/**
 * Takes the token from the file as it is now, so any edit between this call and the change makes
 * the request stale. `changes` is spread last and can override any field, such as the action.
 */
async function removal(world: Awaited<ReturnType<typeof worldWithAsh>>, changes = {}): Promise<Asked> {
  const expected = await world.tokenOf("characters/ash.md");
  return { family: "entry-lifecycle", action: "trash", type: "character", id: "ash", expected, ...changes };
}

/**
 * Insists on exactly one sound record, so it fails before the first removal and after a second
 * one.
 */
async function theRecord(world: Awaited<ReturnType<typeof worldWithAsh>>) {
  const { records, problems } = await readAllTombstones(world.root);
  expect(problems).toEqual([]);
  expect(records).toHaveLength(1);
  return records[0]!;
}

/**
 * The token here is that of the record, not of the entry. The request therefore goes stale as soon
 * as the record is rewritten, which a restore does.
 */
async function restoring(world: Awaited<ReturnType<typeof worldWithAsh>>): Promise<Asked> {
  const { record, token } = await theRecord(world);
  return {
    family: "entry-lifecycle",
    action: "restore",
    tombstoneUid: record.tombstone_uid,
    expected: token,
  };
}

/**
 * The given files come after the default one, so a test can replace the text of
 * `characters/ash.md` by naming the same path.
 */
const worldWithAsh = (files: Record<string, string | Uint8Array> = {}) =>
  createBinTestWorld({ "characters/ash.md": ash, ...files });

test("an entry comes back from the Bin byte for byte, even where its bytes are no text", async () => {
  // A byte order mark, CRLF line ends and bytes that are not valid UTF-8: decoding this to a
  // string and writing it back would change it, so only a copy of the raw bytes passes.
  const odd = Buffer.concat([
    Buffer.from("\ufeff---\r\nname: Ash\r\n---\r\n"),
    Buffer.from([0xff, 0x00, 0xc3]),
  ]);
  await using world = await worldWithAsh({ "characters/ash.md": odd });
  const gone = await world.change(await removal(world));
  expect(gone).toMatchObject({ ok: true, results: [{ token: "absent", created: false }] });
  expect(await world.live()).toEqual([]);

  // Read before the restore, so that its uid can be compared afterwards: the same record must
  // change state, not give way to a new one.
  const { record } = await theRecord(world);
  const back = await world.change(await restoring(world));
  expect(back).toMatchObject({ ok: true, results: [{ relativePath: "characters/ash.md", created: true }] });
  expect(await world.bytes("characters/ash.md")).toEqual(odd);
  expect((await theRecord(world)).record).toMatchObject({
    state: "restored",
    tombstone_uid: record.tombstone_uid,
  });
  // The kept copy has left the item's folder; the record stays behind as the trace of the removal.
  expect(await readdir(join(world.root, ".trash", record.tombstone_uid))).toEqual(["tombstone.json"]);
});

test("a removal for good leaves only the record, and its identity is never given to another object", async () => {
  await using world = await worldWithAsh();
  expect(await world.change(await removal(world, { action: "delete" }))).toMatchObject({ ok: true });
  const { record } = await theRecord(world);
  expect(record).toMatchObject({ state: "deleted", payload_path: null, object_uid: uid });

  // Puts the same text back by hand, so a live file now claims the uid that the deleted record
  // still holds. Removing it would need a second record for that uid, hence the refusal, and the
  // file must survive it.
  await world.put("characters/ash.md", ash);
  expect(await world.change(await removal(world))).toMatchObject({
    status: "identity-occupied",
    error: expect.stringContaining("already belongs to a removed object"),
  });
  expect(await world.text("characters/ash.md")).toBe(ash);
});

test("nothing is removed that the person has not seen", async () => {
  await using world = await worldWithAsh();
  const seen = await removal(world);
  // The edit comes after the token was taken. `member: 0` below is the position of the refused
  // request within the change.
  await world.put("characters/ash.md", `${ash}Twice.\n`);
  expect(await world.change(seen)).toMatchObject({ status: "editor-stale", member: 0 });
  // The token is stale here too, but the id is checked first, so the answer is about the id.
  expect(await world.change({ ...seen, id: "../ash" })).toMatchObject({ status: "invalid-intent" });
  expect(await world.change({ ...seen, id: "nobody" })).toMatchObject({ status: "editor-stale" });
  expect(await world.live()).toEqual(["characters/ash.md"]);
});

test.each<
  [name: string, happens: (world: Awaited<ReturnType<typeof worldWithAsh>>) => unknown, status: string]
>([
  ["its place is taken", (world) => world.put("characters/ash.md", "new"), "target-exists"],
  ["another object has its identity", (world) => world.put("places/inn.md", ash), "identity-occupied"],
  ["its entry type is gone", (world) => delete world.types["character"], "invalid-intent"],
  [
    "its kept copy was changed",
    async (world) => {
      // Only the payload is overwritten. The record and its token stay as they were, so the
      // refusal must come from comparing the kept copy itself.
      const { record } = await theRecord(world);
      await world.put(record.payload_path!, "changed");
    },
    "trash-damaged",
  ],
])("an entry stays in the Bin when %s", async (_, happens, status) => {
  await using world = await worldWithAsh();
  await world.change(await removal(world));
  // Built before the disturbance, so the request is one that would have succeeded without it.
  const asked = await restoring(world);
  await happens(world);
  // Taken after the disturbance, which may add a file of its own; the comparison then shows only
  // what the refused restore did.
  const before = await world.live();
  expect(await world.change(asked)).toMatchObject({ ok: false, status });
  expect(await world.live()).toEqual(before);
  expect((await theRecord(world)).record.state).toBe("trashed");
});

test("a restore happens once, and a purge of a copy that is gone still settles its record", async () => {
  await using world = await worldWithAsh();
  await world.change(await removal(world));
  const asked = await restoring(world);
  await world.change(asked);
  // The first restore rewrote the record, so the old token no longer fits. With a fresh token, the
  // state of the record is what refuses the repeat.
  expect(await world.change(asked)).toMatchObject({ status: "editor-stale" });
  const { token } = await theRecord(world);
  expect(await world.change({ ...asked, expected: token })).toMatchObject({
    error: "that item was already restored; nothing was changed",
  });
});

test("two copies of one entry cannot go to the Bin together, where only one could ever come back", async () => {
  await using world = await worldWithAsh({ "characters/ash copy.md": ash });
  // Both files hold the same text, so one token serves for both and the refusal is about the
  // shared identity. It names member 1, the second request, yet the first file stays as well: a
  // change is refused whole.
  const one = await removal(world);
  expect(await world.change(one, { ...one, id: "ash copy" })).toMatchObject({
    status: "identity-occupied",
    member: 1,
  });
  expect(await world.live()).toHaveLength(2);
});

/**
 * The token covers the asset's own file only; `companion` asks for the picture to go along.
 */
const removalWithPicture = async (world: BinTestWorld, id: string): Promise<Asked> => ({
  family: "entry-lifecycle",
  action: "trash",
  type: "asset",
  id,
  companion: true,
  trashItem: { key: id, kind: "entry", label: id },
  expected: await world.tokenOf(`assets/${id}.md`),
});

// The rows vary how a mention is written and where: backslashes, percent-encoded spaces,
// punctuation right after the name, JSON and YAML. The second row names `images/portrait.png`, a
// different file that merely begins alike, so it must not hold the picture back.
test.each([
  { file: "places/inn.md", text: "---\ncaption: see images\\portrait of ash.png!\n---\n", stays: true },
  { file: "places/inn.md", text: "---\ncaption: see images/portrait.png\n---\n", stays: false },
  { file: "places/inn.md", text: "Ash:\n\n![her](images/portrait%20of%20ash.png)\n", stays: true },
  { file: `.halvek/${uid}/campaigns/a.json`, text: '{"assetRef":"images/portrait of ash.png"}', stays: true },
  { file: "images/maps/vale.map.svg", text: '{"path":"images/portrait of ash.png"}', stays: true },
  {
    file: "_world/proving-ground-sessions/a.yaml",
    text: "board:\n  imageRef: images/portrait of ash.png\n",
    stays: true,
  },
  {
    file: "_packs/fen/_config/pack-manifest.yaml",
    text: "cover_image: images/portrait of ash.png\n",
    stays: true,
  },
])("an asset's picture goes with it unless something else shows it: $file $text", async (other) => {
  const picture = "images/portrait of ash.png";
  await using world = await createBinTestWorld({
    "assets/ash.md": `---\nfile_path: ${picture}\n---\n`,
    [picture]: Buffer.from([0x89, 0xff]),
    [other.file]: other.text,
  });
  expect(await world.change(await removalWithPicture(world, "ash"))).toMatchObject({
    ok: true,
    results: [{ lifecycle: { trashItemId: expect.stringMatching(/^g:/) } }],
  });
  // In the second row only `places/inn.md` is left; in the others the picture is left beside the
  // file that mentions it.
  expect(await world.live()).toEqual([other.file, ...(other.stays ? [picture] : [])].sort());
});

test("of pictures that leave together, those stay that another entry shows", async () => {
  // Each asset names its own picture, but all three assets leave, so those mentions do not count.
  // The inn shows elm in its front matter and oak in its body, which leaves only `images/ash.png`
  // free to go.
  const pictures = ["ash", "elm", "oak"].map((id) => ({ id, path: `images/${id}.png` }));
  await using world = await createBinTestWorld({
    ...Object.fromEntries(
      pictures.flatMap(({ id, path }) => [
        [`assets/${id}.md`, `---\nfile_path: ${path}\n---\n`],
        [path, Buffer.from([0x89, 0xff])],
      ]),
    ),
    "places/inn.md": "---\npicture: images/elm.png\n---\nimages/oak.png\n",
  });
  const removals = pictures.map(({ id }) => removalWithPicture(world, id));
  expect(await world.change(...(await Promise.all(removals)))).toMatchObject({ ok: true });
  expect(await world.live()).toEqual(["images/elm.png", "images/oak.png", "places/inn.md"]);
});

// Access rights mean nothing to the administrator, who may be running the tests.
test.each<[what: string, close: (root: string) => unknown]>([
  ["an entry", (root) => truncate(join(root, "places/inn.md"), LONGEST_MARKDOWN + 1)],
  [
    "a folder",
    (root) =>
      vi.spyOn(markdownFiles, "listMarkdownFiles").mockImplementation(async (_root, report) => {
        // The folder is missing from the returned list and known only through this report.
        // Ignoring the report would make the picture look unused.
        report!(join(root, "places"), "EACCES");
        return ["assets/ash.md"];
      }),
  ],
])("an asset's picture stays where %s that may show it cannot be read", async (_, close) => {
  onTestFinished(() => void vi.restoreAllMocks());
  const picture = "images/ash.png";
  await using world = await createBinTestWorld({
    "assets/ash.md": `---\nfile_path: ${picture}\n---\n`,
    "places/inn.md": "",
    [picture]: "",
  });
  // Done once the world is built. In the first row this stretches the empty file to one byte over
  // the length limit, so its content cannot be searched for the picture.
  await close(world.root);
  // The removal itself still succeeds; doubt about other files keeps only the picture back.
  expect(await world.change(await removalWithPicture(world, "ash"))).toMatchObject({ ok: true });
  expect(await world.live()).toEqual([picture, "places/inn.md"]);
});
