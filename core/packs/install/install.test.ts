/*
 * Runs previews, installs and uninstalls against real folders on disk, each test in a world of its
 * own that is disposed of at its end. Packs are built in memory and put into the download cache,
 * and the code under test takes them from there. Most uninstalls are dry runs, whose plan shows
 * what would leave, what would stay and for which reason. The expected lists depend on the order
 * in which the entries and pictures are reported, so a change of order fails them too.
 */
import { writeFileSync } from "node:fs";
import { mkdir, readdir, readFile, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { LONGEST_MARKDOWN } from "../../../common/markdown-text.ts";
import {
  buildPack,
  packEdge,
  packEntry,
  packKey,
  putInCache,
  TEST_PACK,
} from "../../../test/packs/build-pack.ts";
import { assetManifestRelativePath } from "../../formats/asset-manifest.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { listWorldTrash } from "../../world/bin/world-bin.ts";
import { cachedPackPath, removeCachedPack } from "../cache/cached-packs.ts";
import { type PackTestWorld, packTestWorld, SUPPORT_FILES } from "../pack-testing.ts";
import { previewPackInstall } from "./install-preview.ts";
import { installPackFromCache } from "./install.ts";
import { readPackInfo, readWorldBuilderPackQuestions } from "./pack-facts.ts";
import { uninstallPack } from "./uninstall.ts";

const withPicture = (id: string) => ({
  [`characters/${id}.md`]: packEntry(id, "No line break at the end", {
    images: [{ path: `images/${id}.png` }],
  }),
  [`images/${id}.png`]: `A picture of ${id}`,
});
/**
 * Two entries, two pictures and one relationship. A record of this pack lists two entries: the
 * relationship is not among them, and shows up under its own heading in an uninstall plan.
 */
const pack = {
  ...withPicture("ada"),
  ...withPicture("bo"),
  "relationships/e1.yaml": packEdge("e1", "ada", "bo"),
};

/**
 * The pack must be in the cache already. This calls the installer directly, so a test can change
 * the download or the record first.
 */
const install = (world: PackTestWorld, uid = TEST_PACK) =>
  installPackFromCache(world.root, uid, "1.0.0", "overwrite-all", world.options());
const uninstall = ({ root, dataFolder }: PackTestWorld, dryRun = false) =>
  uninstallPack(root, TEST_PACK, { dataFolder, dryRun });
const bin = async ({ root }: PackTestWorld) =>
  listWorldTrash(root, (await buildSchemaFolderMaps(root)).folderToType);

test("an install records each entry with this world's identity, and keeps a copy of what it replaced", async () => {
  // The file in the way has an identity of its own. Overwriting replaces its text but keeps that
  // identity, so the record holds two different values for ada: the pack's key, and the object_uid
  // of the file in this world.
  const own = `---\nobject_uid: ${packKey("own")}\n---\nMine`;
  await using world = await packTestWorld({ "characters/ada.md": own });
  const outcome = await world.install(pack, "overwrite-all");
  if (outcome.kind !== "installed") throw new Error(JSON.stringify(outcome));

  expect(await readInstalledPacks(world.root)).toEqual([outcome.record]);
  expect(outcome.record).toMatchObject({
    pack_title: "River Folk",
    update_lineage_supported: true,
    entries: [
      { key: packKey("ada"), entry_id: "ada", object_uid: packKey("own") },
      { key: packKey("bo"), object_uid: (await world.entry("characters/bo.md")).data["object_uid"] },
    ],
  });
  // The folder is named after the time passed in, with the colons and the dot of its ISO form
  // turned into dashes.
  expect(outcome.backupDir).toBe(join(world.root, "_pack-install-backup-2026-10-08T09-00-00-000Z"));
  expect(await readFile(join(outcome.backupDir, "characters/ada.md"), "utf8")).toBe(own);
});

test("of two installs at once into a fresh world one lands, and its entry types stay", async () => {
  await using world = await packTestWorld({}, { fresh: true });
  await world.download("1.0.0", pack);
  // Installs into one world are queued, so the second starts after the first has saved its record,
  // and finds it. Side by side, the loser could take back entry types that the winner's entries
  // need, which is why the schema file is looked for at the end.
  expect(await Promise.all([install(world), install(world)])).toMatchObject([
    { kind: "installed" },
    { kind: "already-installed", installedVersion: "1.0.0" },
  ]);
  expect(await world.text("_schemas/character.yaml")).not.toBeNull();
});

test("an install that another window overtakes says which version is there", async () => {
  await using world = await packTestWorld();
  await world.install(pack);
  // With its record taken away the world looks as if the pack had never been installed, so the
  // installer's early check lets it through. The text is kept, to be put back in mid-install.
  const record = "_config/installed-packs.yaml";
  const theirs = (await world.text(record))!;
  await world.remove(record);
  const { dataFolder, now } = world.options();
  // The safety copy is named by the moment, when the world has been looked at and nothing is saved yet.
  const moment = Object.assign(new Date(now), {
    toISOString() {
      // The write is synchronous because the record has to be there before the time is returned.
      // Asking the original date, and not this altered copy, keeps the method from calling itself.
      // A later call writes the same text again, which changes nothing.
      writeFileSync(join(world.root, record), theirs);
      return now.toISOString();
    },
  });
  const overtaken = installPackFromCache(world.root, TEST_PACK, "1.0.0", "overwrite-all", {
    dataFolder,
    now: moment,
  });
  expect(await overtaken).toEqual({ kind: "already-installed", installedVersion: "1.0.0" });
});

test("an install that is refused takes back the entry types it gave, and its safety copy", async () => {
  await using world = await packTestWorld({}, { fresh: true });
  // A folder stands where bo's file should go, so the save is refused after the entry types and
  // the safety copy have been made. The message pattern also checks that the cause and the added
  // sentence are joined by exactly one full stop.
  await mkdir(join(world.root, "characters/bo.md"), { recursive: true });
  expect(await world.install(pack)).toMatchObject({
    kind: "install-failed",
    message: expect.stringMatching(/[^.]\. Nothing from this pack was written and nothing was registered\.$/),
  });
  // Only the folder that the test itself made is left: no schemas, no backup folder and no record.
  expect(await readdir(world.root)).toEqual(["characters"]);
});

test("nothing is installed from a changed download, a faulty manifest, or over a record that cannot be read", async () => {
  await using world = await packTestWorld();
  await world.download("1.0.0", pack, { world_id: "pack/other", entry_type_allowlist: [] });
  expect(await install(world)).toEqual({
    kind: "archive-invalid",
    message: 'manifest-world-id-mismatch-pattern: world_id "pack/other" must equal "pack/river-folk"',
  });

  const file = cachedPackPath(world.dataFolder, TEST_PACK, "1.0.0");
  // Reversing the bytes keeps the size of the file, so its length alone cannot give the change
  // away.
  await writeFile(file, (await readFile(file)).reverse());
  expect(await install(world)).toEqual({ kind: "cache-invalid" });

  // The list of packs is a map here, which cannot be read as a record. It is asked for before the
  // cache, so the install throws although the download is still damaged. Uninstalling answers with
  // a result instead of throwing.
  await world.put("_config/installed-packs.yaml", "installed: {}");
  await expect(install(world)).rejects.toThrow("refusing to write");
  expect(await uninstall(world)).toMatchObject({ kind: "registry-unreadable" });
});

test("a pack with an entry that has no key cannot be followed, and says so", async () => {
  await using world = await packTestWorld();
  // The file has no front matter and so no key. The record lists ada and bo alone, and the
  // uninstall plan has to warn that the pack may have left more behind than it knows of.
  expect(await world.install({ ...pack, "characters/cy.md": "No key" })).toMatchObject({
    record: { update_lineage_supported: false, entries: { length: 2 } },
  });
  expect(await uninstall(world, true)).toMatchObject({ plan: { untracked_entries_possible: true } });
});

test("the preview says whose entries are in the way", async () => {
  await using world = await packTestWorld({ "characters/bo.md": "Mine" });
  // The uid that this pack is stored under differs from the id in its manifest. That shows which
  // is which in the answer: existing_pack_id is the manifest's id, owner_pack_uid comes from the
  // installed record.
  await putInCache(
    world.dataFolder,
    "in-the-store",
    "1.0.0",
    await buildPack(withPicture("ada"), { pack_id: "hill-folk" }),
  );
  await install(world, "in-the-store");
  await world.download("1.0.0", pack);
  expect(await previewPackInstall(world.root, TEST_PACK, "1.0.0", world.dataFolder)).toMatchObject({
    other_pack_conflicts: [
      { entry_id: "ada", existing_pack_id: "hill-folk", owner_pack_uid: "in-the-store" },
    ],
    own_entry_conflicts: 1,
  });
});

test("the pictures of another pack of the same id are counted, and copied from where they lie by now", async () => {
  await using world = await packTestWorld();
  await world.install(pack);
  // The picture is moved by hand and the asset manifest is changed to match, so the manifest is
  // what tells the installer where the picture lies now.
  const [before, now] = ["images/_packs/river-folk/ada.png", "images/mine/ada.png"];
  await world.put(now, (await world.text(before))!);
  await world.remove(before);
  await world.put(
    assetManifestRelativePath,
    (await world.text(assetManifestRelativePath))!.replace(before, now),
  );

  // Of the two pictures only ada's has new content, and the expected count is one.
  const strangers = await buildPack({ ...pack, "images/ada.png": "Not Ada" });
  await putInCache(world.dataFolder, "in-the-store", "1.0.0", strangers);
  expect(await previewPackInstall(world.root, "in-the-store", "1.0.0", world.dataFolder)).toMatchObject({
    replaced_image_count: 1,
  });
  const outcome = await install(world, "in-the-store");
  if (outcome.kind !== "installed") throw new Error(JSON.stringify(outcome));
  // The new picture lands at the moved path, and the old one is in the backup under that same
  // path. This holds because the installer adds the present places of pictures brought earlier to
  // what it copies first.
  expect(await world.text(now)).toBe("Not Ada");
  expect(await readFile(join(outcome.backupDir, now), "utf8")).toBe("A picture of ada");
});

test("what is known of an installed pack comes from its download, and shrinks without it", async () => {
  await using world = await packTestWorld();
  const { root, dataFolder } = world;
  const questions = SUPPORT_FILES["_worldbuilder/questions.yaml"];
  await putInCache(
    dataFolder,
    "in-the-store",
    "1.0.0",
    await buildPack(
      { "_worldbuilder/questions.yaml": questions },
      { pack_id: "hill-folk", pack_title: " Hill  Folk" },
    ),
  );
  await install(world, "in-the-store");
  await world.install(pack);
  // The lookup goes by the id in the manifest, so the uid that the pack is stored under finds
  // nothing.
  expect(await readPackInfo(root, "hill-folk", dataFolder)).toMatchObject({ publisher: "Fernhollow Games" });
  expect(await readPackInfo(root, "in-the-store", dataFolder)).toBeNull();
  // Outer spaces are cut from the title and inner ones stay. River Folk is missing from the list
  // because its download is there and has no questions.
  expect(await readWorldBuilderPackQuestions(root, dataFolder)).toEqual([
    { pack_uid: "in-the-store", title: "Hill  Folk", status: "ready", text: questions },
  ]);

  // Without the download it can no longer be told whether the pack has questions, so it now
  // appears as not here. The entry count still comes from the record, and so does the title in
  // this list, while the pack info gives its title as null.
  await removeCachedPack(TEST_PACK, "1.0.0", dataFolder);
  expect(await readPackInfo(root, TEST_PACK, dataFolder)).toMatchObject({ title: null, entry_count: 2 });
  expect((await readWorldBuilderPackQuestions(root, dataFolder))[1]).toEqual({
    pack_uid: TEST_PACK,
    title: "River Folk",
    status: "not-here",
  });
});

test("an untouched pack leaves as one item of the Bin, whatever its title and whatever a safety copy mentions", async () => {
  // A backup folder mentions ada.png, and that must not count as a use: both pictures still leave.
  // A mention in an ordinary note does keep a picture, as the next test shows.
  await using world = await packTestWorld({ "_pack-update-backup-2026/characters/ada.md": "ada.png" });
  await world.download("1.0.0", pack, { pack_title: "Long ".repeat(200) });
  await install(world);
  const outcome = await uninstall(world);

  const items = await bin(world);
  expect(items).toMatchObject([{ kind: "pack", label: expect.stringMatching(/^Uninstalled pack: Long/) }]);
  expect(outcome).toMatchObject({
    kind: "uninstalled",
    bin_item_id: items[0]?.id,
    plan: {
      remove: { length: 2 },
      relationships: ["relationships/e1.yaml"],
      images: { length: 2 },
      kept: [],
    },
  });
  expect(await readInstalledPacks(world.root)).toEqual([]);
  expect(await world.text("images/_packs/river-folk/ada.png")).toBeNull();
  // The record went with the pack, so a second uninstall finds nothing to do.
  expect(await uninstall(world)).toEqual({ kind: "not-installed" });
});

test("whatever the person changed, made or still uses stays", async () => {
  await using world = await packTestWorld();
  await world.install({
    ...pack,
    // The portrait leaves, and the person that the relationship is about does not.
    "assets/ada.md": packEntry("ada", "", { object_uid: packKey("portrait") }),
    ...withPicture("cy"),
    ...withPicture("di"),
    ...withPicture("eve"),
    ...withPicture("fay"),
  });
  // Each pack entry from here on meets another fate: ada is edited, cy is deleted, di is written
  // anew and is no longer the object that the record holds, and eve gets front matter that does
  // not parse. Only bo and fay stay as installed.
  await world.append("characters/ada.md", " Edited");
  await world.remove("characters/cy.md");
  await world.put("characters/di.md", packEntry("di"));
  await world.put("characters/eve.md", "---\n[\n---\n");
  // Three pictures stay: ada's because the edited entry still shows it, bo's because its content
  // changed, and cy's because a note names it, though its entry is gone.
  await world.put("images/_packs/river-folk/bo.png", "Painted over");
  await world.put("notes/deep/plan.md", "![](cy.png)");
  // Both ends of this relationship leave, yet it stays, since the pack did not bring it. The
  // pack's own e1 stays as well, because ada, one of its ends, does.
  await world.put("relationships/drawn.yaml", packEdge("drawn", "bo", "fay"));

  // A dry run must leave every file as it was, so the world is compared before and after.
  const before = await world.snapshot();
  const outcome = await uninstall(world, true);
  expect(await world.snapshot()).toEqual(before);
  expect(outcome).toMatchObject({
    plan: {
      remove: [{ entry_id: "bo" }, { entry_type: "asset" }, { entry_id: "fay" }],
      kept: [{ reason: "edited" }, { reason: "not-the-pack-object" }, { reason: "unreadable" }],
      already_gone: 1,
      relationships: [],
      images: ["di", "eve", "fay"].map((id) => `images/_packs/river-folk/${id}.png`),
      images_kept: [{ reason: "in-use" }, { reason: "changed" }, { reason: "in-use" }],
    },
  });
});

test("an edited entry keeps its portrait, which it names by the picture's own entry", async () => {
  await using world = await packTestWorld();
  // The picture hangs on a chain: the character names the art entry, and the art entry names the
  // file. Keeping the character must therefore keep both of the others.
  const portrait = (id: string) => ({
    [`assets/${id}-art.md`]: packEntry(`${id}-art`, "", { file_path: `images/assets/${id}.png` }),
    [`images/assets/${id}.png`]: `A picture of ${id}`,
    [`characters/${id}.md`]: packEntry(id, "", { hero_image: `[[${id}-art]]` }),
  });
  await world.install({ ...portrait("ada"), ...portrait("bo"), ...portrait("cy") });
  // In a Markdown table the bar inside a link is written with a backslash. The link must still be
  // read as cy-art, so that entry and its picture stay while the character cy leaves. Nothing
  // names bo's, and all three parts of it go.
  await world.append("characters/ada.md", " | [[cy-art\\|Cy]] |");
  expect(await uninstall(world, true)).toMatchObject({
    plan: {
      remove: [{ entry_id: "bo-art" }, { entry_id: "bo" }, { entry_id: "cy" }],
      kept: [
        { entry_id: "ada", reason: "edited" },
        { entry_id: "ada-art", reason: "in-use" },
        { entry_id: "cy-art", reason: "in-use" },
      ],
      images: ["images/assets/bo.png"],
      images_kept: ["ada", "cy"].map((id) => ({
        relative_path: `images/assets/${id}.png`,
        reason: "in-use",
      })),
    },
  });
});

test("a picture's entry stays while a file that may show it cannot be read", async () => {
  await using world = await packTestWorld({ "characters/huge.md": "" });
  await world.install({ "assets/art.md": packEntry("art", "", { file_path: "images/art.png" }) });
  // Truncating to a greater length makes the file grow, here to one more than the longest Markdown
  // that is accepted. As its text is not read, it might show the picture, and the art entry is
  // kept.
  await truncate(join(world.root, "characters/huge.md"), LONGEST_MARKDOWN + 1);
  expect(await uninstall(world, true)).toMatchObject({ plan: { remove: [], kept: [{ entry_id: "art" }] } });
});

test("an entry that an import had already brought, under other names for the rest, counts as untouched", async () => {
  await using world = await packTestWorld({ "characters/bo.md": "Mine" });
  const files = {
    "characters/ada.md": packEntry("ada", "Knows [[bo]]."),
    "characters/bo.md": packEntry("bo"),
  };
  // The name bo is taken, so the pack's bo lands as bo-from-river-folk and the link in ada is
  // rewritten to match. A plain comparison with the pack's text would take that rewritten link for
  // an edit.
  await world.importPack(files, "rename-all");
  await world.install(files);
  expect(await world.text("characters/ada.md")).toContain("[[bo-from-river-folk]]");
  expect(await uninstall(world, true)).toMatchObject({
    plan: { remove: [{ entry_id: "ada" }, { entry_id: "bo-from-river-folk" }], kept: [] },
  });
});

test("an entry that was imported already is known again, also when its picture had to be called otherwise", async () => {
  // The pack's picture finds its place taken by another one and gets a different path, so the
  // imported entry no longer names it as the pack does. The second import must still see equal
  // content and skip the entry.
  await using world = await packTestWorld({ "images/characters/ada.png": "Mine" });
  const files = {
    "characters/ada.md": packEntry("ada", "", { images: ["ada.png"] }),
    "images/characters/ada.png": "A picture of ada",
  };
  await world.importPack(files);
  const { entries } = (await world.importPack(files)) as { entries?: unknown };
  expect(entries).toMatchObject([{ status: "skipped-content-equal" }]);
});

test("what another pack has as well stays when one of them leaves", async () => {
  await using world = await packTestWorld();
  await world.install(pack);
  await putInCache(
    world.dataFolder,
    "in-the-store",
    "1.0.0",
    await buildPack(withPicture("ada"), { pack_id: "hill-folk" }),
  );
  // Both packs bring ada, and the records of both now list that entry. It stays as in use when one
  // pack leaves, while bo, which only the first one has, goes.
  await install(world, "in-the-store");
  expect(await uninstall(world, true)).toMatchObject({
    plan: { remove: [{ entry_id: "bo" }], kept: [{ entry_id: "ada", reason: "in-use" }] },
  });
});

test("a map that stays keeps its paint, and what a map or a campaign shows stays too", async () => {
  await using world = await packTestWorld();
  const drawing = "images/maps/bay.map.svg";
  await world.install({
    "maps/bay.md": packEntry("bay", "", { drawing }),
    [drawing]: "<svg/>",
    "images/maps/bay.layers/ground.png": "Paint",
    "characters/ada.md": packEntry("ada", "", { images: [{ path: "images/Ada & co.png" }] }),
    "images/Ada & co.png": "A picture of ada",
    ...withPicture("bo"),
    ...withPicture("cy"),
  });
  // Because the edited map stays, its drawing stays, and so does the layer picture beside it,
  // which the entry itself does not name.
  await world.append("maps/bay.md", "Edited");
  // Inside the SVG the ampersand is written as an entity, while the file name has the bare
  // character. The two must be matched for the picture to count as used.
  await world.put("images/maps/mine.map.svg", "image:images/_packs/river-folk/Ada &amp; co.png");
  await world.put(".halvek/uid/campaigns/one.json", '{"path":"images/_packs/river-folk/bo.png"}');
  // The pack brought five pictures. The drawing, its layer, ada's and bo's stay, the last for the
  // campaign file that names it, and only cy's is free to go.
  expect(await uninstall(world, true)).toMatchObject({
    plan: {
      images: ["images/_packs/river-folk/cy.png"],
      images_kept: ["in-use", "in-use", "in-use", "in-use"].map((reason) => ({ reason })),
    },
  });
});

test("without its download only a pack's entries leave", async () => {
  await using world = await packTestWorld();
  await world.install(pack);
  await removeCachedPack(TEST_PACK, "1.0.0", world.dataFolder);
  // The entries are known from the record, but the pack's relationships and pictures are known
  // only from its download, so without it they are left where they are. The label in the Bin shows
  // river-folk in place of the title.
  expect(await uninstall(world)).toMatchObject({
    plan: { remove: { length: 2 }, relationships: [], images: [] },
  });
  expect(await bin(world)).toMatchObject([{ label: "Uninstalled pack: river-folk" }]);
});
