/*
 * Builds pack archives that are broken in one way each and checks that the world refuses them
 * without a changed byte. The table `HOSTILE` pairs a maker of such an archive with the message it
 * must cause, and one test sends every row through import, install from the cache and update
 * preview. Those rows share one world, prepared once with files of its own and a sound pack. The
 * tests after the table use worlds of their own, for cases where the archive is sound and the
 * trouble lies in how it meets the world.
 */
import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";

import { afterAll, beforeAll, expect, test } from "vitest";

import {
  packEdge,
  packEntry,
  type PackFiles,
  packFiles,
  putInCache,
  TEST_PACK,
} from "../../test/packs/build-pack.ts";
import { rawZip, type RawZipFile } from "../../test/packs/raw-zip.ts";
import { commitPackImport } from "./import/import-landing.ts";
import { installPackFromCache } from "./install/install.ts";
import { entryTypeFile, type PackTestWorld, packTestWorld } from "./pack-testing.ts";
import { previewPackUpdate } from "./update/update-preview.ts";

/**
 * The smallest sound pack, used as the base of most archives here. Some rows need its very name:
 * `characters/ADA.md` is a twin only because `characters/ada.md` is there.
 */
const sound = { "characters/ada.md": packEntry("ada") };

/**
 * The further files are given as raw records, which can claim a false size or checksum or be a
 * link. A plain map from names to contents has no place for that.
 */
function archiveOf(files: PackFiles, ...more: RawZipFile[]): Buffer {
  return rawZip([...Object.entries(files).map(([name, content]) => ({ name, content })), ...more]);
}
/**
 * The manifest is made from the sound files alone, so the added file is the only thing wrong.
 */
const withFile = (file: RawZipFile) => archiveOf(packFiles(sound), file);
const named = (name: string) => withFile({ name, content: "x" });
const withManifest = (manifest: Record<string, unknown>) => archiveOf(packFiles(sound, manifest));
const withTypeIn = (folder: string) =>
  archiveOf(packFiles({ ...sound, "_schemas/boat.yaml": entryTypeFile("boat", folder) }));

/**
 * Each line is a list of ten references to the line before: `l1` holds `l0` ten times, `l2` holds
 * `l1` ten times. After nine lines `l9` stands for 10^9 copies of `ha`, from well under a thousand
 * characters.
 */
const laughs = Array.from({ length: 9 }, (_, n) => `l${n + 1}: &l${n + 1} [${`*l${n}, `.repeat(9)}*l${n}]`);
const billionLaughs = `l0: &l0 ha\n${laughs.join("\n")}\n`;
/**
 * The flat counterpart, with no nesting: 20,001 references to one text of 50,000 characters. About
 * 130,000 characters of YAML would become about a billion when written out.
 */
const longEcho = `a: &a ${"x".repeat(50_000)}\nb: [${"*a, ".repeat(20_000)}*a]\n`;
/**
 * Shared by the rows whose names are wrong in different ways, since the person is told the same in
 * each case.
 */
const LEADS_AWAY = /has a name that could lead to a place where no pack may write/;
const UNREADABLE_TYPE = /Entry type 'boat' in this pack is missing or cannot be read/;

/**
 * Archives are given as functions, so each is built inside its own test. The first column
 * completes the test's title, and the pattern must fit the message of all three roads.
 */
const HOSTILE: [what: string, archive: () => Buffer, refusal: RegExp][] = [
  ["a way out of the world", () => named("../beside.md"), LEADS_AWAY],
  ["a picture that is a settings file", () => named("images/../_config/game-system.yaml"), LEADS_AWAY],
  ["an absolute name", () => named("/tmp/beside.md"), LEADS_AWAY],
  ["backslashes", () => named("characters/..\\..\\beside.md"), LEADS_AWAY],
  ["a drive letter", () => named("C:/beside.md"), LEADS_AWAY],
  ["a NUL", () => named("characters/a\0.md"), LEADS_AWAY],
  ["git's folder", () => named("images/.GIT/hooks/pre-commit"), LEADS_AWAY],
  ["git's folder by its short name", () => named("images/git~1/config"), LEADS_AWAY],
  ["a link", () => withFile({ name: "images/a.png", content: "/etc/passwd", isLink: true }), /is a link/],
  ["twins by letter case", () => named("characters/ADA.md"), /has the same name as another/],
  ["a file that is also a folder", () => named("characters/ada.md/a.png"), /has the name of another file/],
  ["a name that no disk takes", () => named(`images/${"é".repeat(125)}.png`), /too long for a disk/],
  [
    "a wrong checksum in an entry",
    () => withFile({ name: "characters/b.md", claimedChecksum: 1 }),
    /is damaged/,
  ],
  [
    "a wrong checksum in a picture",
    () => withFile({ name: "images/a.png", claimedChecksum: 1 }),
    /is damaged/,
  ],
  ["a bomb", () => withFile({ name: "images/a.png", claimedSize: 4e9 }), /larger than Tavro can unpack/],
  ["a bomb in a text", () => withFile({ name: "characters/b.md", claimedSize: 1e9 }), /larger than Tavro/],
  [
    "a bomb that lies about its size",
    () => withFile({ name: "images/a.png", content: Buffer.alloc(5e6), claimedSize: 10 }),
    /is damaged/,
  ],
  [
    "a YAML bomb in the manifest",
    () => archiveOf({ ...sound, "manifest.yaml": billionLaughs }),
    /cannot read this pack’s list of contents/,
  ],
  [
    "a YAML bomb of one long text in an entry",
    () => withFile({ name: "characters/b.md", content: `---\n${longEcho}---\n` }),
    /has details at the top that Tavro cannot read/,
  ],
  [
    "an entry that is no text",
    () => withFile({ name: "characters/b.md", content: Buffer.of(0xff) }),
    /is not text/,
  ],
  [
    "a relationship whose id is a path",
    () => withFile({ name: "relationships/a.yaml", content: packEdge("../_config/x", "ada", "ada") }),
    /Relationship 'relationships\/a.yaml' in this archive cannot be read/,
  ],
  [
    "a relationship whose id is a name of git's",
    () => withFile({ name: "relationships/a.yaml", content: packEdge(".gitx", "ada", "ada") }),
    /Relationship 'relationships\/a.yaml' in this archive cannot be read/,
  ],
  ["an entry type that lives among the pictures", () => withTypeIn("Images"), UNREADABLE_TYPE],
  ["an entry type that lives outside", () => withTypeIn("../beside"), UNREADABLE_TYPE],
  ["an entry type that lives in git's folder", () => withTypeIn(".git"), UNREADABLE_TYPE],
  ["a pack id that is a path", () => withManifest({ pack_id: "../../x" }), /usable name|invalid-slug/],
  [
    "a newer format",
    () => withManifest({ halvek_schema_version: 6 }),
    /pack format 6; this version reads up to 5/,
  ],
  ["no archive at all", () => Buffer.from("not a pack"), /^Not a valid ZIP archive/],
];

/**
 * One world serves every row of the table. That works because a refusal must leave it as it was; a
 * row that did write something would fail its own comparison of snapshots.
 */
let world: PackTestWorld;
beforeAll(async () => {
  // Both files are the person's own. Some rows aim at the settings file or its folder, so a write
  // there would show as a change to `mine`.
  world = await packTestWorld({ "characters/own.md": "mine", "_config/game-system.yaml": "mine" });
  // The update preview in each row needs a pack that is already in the world.
  await world.install(sound);
});
// Disposed by hand because this world outlives a single test. The later tests leave that to `await
// using`.
afterAll(() => world[Symbol.asyncDispose]());

test.each(HOSTILE)("%s is refused on every road, and no byte changes", async (_what, make, refusal) => {
  const { root, dataFolder } = world;
  const archive = make();
  const file = await world.fileOf(archive);
  // The same archive is cached twice: as a pack new to this world, for the install, and as a later
  // version of the installed one, for the update.
  await putInCache(dataFolder, "stranger", "1.0.0", archive);
  await putInCache(dataFolder, TEST_PACK, "2.0.0", archive);
  // Taken after the archive is written and cached, so that the test's own files do not count as
  // changes.
  const before = await world.snapshot();
  const message = expect.stringMatching(refusal);

  // With `overwrite-all` no conflict with the world's entries can be what stops the import, so the
  // failure has to come from the archive.
  const imported = await commitPackImport(root, file, { action: "overwrite-all" });
  expect(imported).toMatchObject({ ok: false, entries: [{ status: "failed", error: message }] });
  const installed = await installPackFromCache(root, "stranger", "1.0.0", "overwrite-all", { dataFolder });
  expect(installed).toMatchObject({ message });
  // The three roads report a refusal as a returned value, not as a thrown error, and each in its
  // own shape. Only the message is the same.
  const update = await previewPackUpdate(root, { packUid: TEST_PACK, version: "2.0.0", dataFolder });
  expect(update).toMatchObject({ kind: "archive-invalid", message });

  // Compared once, after all three roads, so a write by any of them fails the row.
  expect(await world.snapshot()).toEqual(before);
});

// Unlike the rows of the table, this pack is accepted: only its type is left behind.
test("a type whose folder differs from the world's only by letter case does not take over its entries", async () => {
  await using twins = await packTestWorld();
  const imported = await twins.importPack({
    ...sound,
    "_schemas/boat.yaml": entryTypeFile("boat", "Characters"),
  });
  // Both expectations are needed. A refused import would also leave no type file, so the null
  // below means something only when the import went well.
  expect(imported.ok).toBe(true);
  expect(await twins.text("_schemas/boat.yaml")).toBeNull();
});

test("a world that points a pack's picture at a settings file, or out through a link, gets nothing written there", async () => {
  // An asset record already in the world that gives the pack's `images/a.png` the path of a
  // settings file. The archive itself has nothing wrong with it.
  const record = `assets:
  - { asset_uid: 11111111-1111-4111-8111-111111111111, sha256: ${"a".repeat(64)}, kind: image,
      path: _config/game-system.yaml, source: "pack:river-folk:images/a.png" }\n`;
  await using pointing = await packTestWorld({ "_world/asset-manifest.yaml": record });
  // The failure is `install-failed`, as the trouble is found when the picture is to be written
  // into this world.
  expect(await pointing.install({ "images/a.png": "x" })).toMatchObject({ kind: "install-failed" });
  // This world was made without a settings file, so null shows that the picture was not written in
  // its place.
  expect(await pointing.text("_config/game-system.yaml")).toBeNull();

  await using linked = await packTestWorld();
  await mkdir(join(linked.folder, "beside"));
  // The link leads to a real folder beside the world's root. A write that followed it would
  // succeed, so only a check of the link can stop it.
  await symlink(join(linked.folder, "beside"), join(linked.root, "images"));
  expect(await linked.install({ "images/a.png": "x" })).toMatchObject({
    kind: "install-failed",
    message: expect.stringContaining("is a link that leads out of this world"),
  });
  // The snapshot also covers what lies beside the root, so a picture that went through the link
  // would be found here.
  expect(Object.keys(await linked.snapshot()).filter((path) => path.startsWith("beside"))).toEqual([]);
});
