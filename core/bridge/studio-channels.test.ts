/*
 * Runs the studio's channels from end to end through the bridge of a windowless core, over real
 * files on disk. The tests plant a world as a set of paths and texts, act on it as the page would,
 * and then look at the answers, the files or the prepared archive. Several open a second core as a
 * customer, without the owner's role, and install there what the first one prepared. Steps within
 * a test build on each other, since they share one world and its pack, so their order matters.
 */
import { readdir, readFile, symlink } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { authoringCalls } from "../../common/bridge/authoring.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { turnHistoryOn } from "../../test/history-on.ts";
import { packEdge, packEntry } from "../../test/packs/build-pack.ts";
import { AS_OWNER, studioPack } from "../../test/studio-world.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { openPackZip, writePackZip } from "../packs/format/pack-zip.ts";
import { preparedArchivePath } from "../studio/prepared-archive.ts";

const PACK = "river-folk";
const character = (id: string) => ({ type: "character", id });

/**
 * The default environment gives the owner's role. Passing {} takes it away, which is how the
 * customers and the visitor are made.
 */
async function openCore(files: Record<string, string> = {}, env: Record<string, string> = AS_OWNER) {
  const home = await worldOnDisk(files);
  const core = await startWindowlessCore({ dataFolder: home.dataFolder, env });
  return {
    ...home,
    bridge: core.bridge,
    choose: core.choose,
    drop: core.drop,
    // Standing after `...home`, this disposer is the one that `await using` runs. The core stops
    // first, so that it is not still at work in a folder that is being removed.
    async [Symbol.asyncDispose]() {
      await core[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

/**
 * Finds the first item with that label. A label that is not in the Bin gives undefined, and the
 * test then fails on `item.id`.
 */
async function restoreFromBin(bridge: Devadidov, label: string) {
  const item = (await bridge.listTrash()).find((one) => one.label === label)!;
  return bridge.restoreTrashItem(item.id, item.scope);
}

/**
 * A picture takes two files: the asset entry that a [[link]] names, and the image its file_path
 * points to.
 */
const picture = (id: string) => ({
  [`assets/${id}.md`]: packEntry(id, "", { file_path: `images/${id}.png` }),
  [`images/${id}.png`]: `the picture of ${id}`,
});

// The world mixes what must travel with what must stay. Ada is a member by the registry and the
// mill by its stamp; the spy, the second mill and the character named portrait must stay behind.
// SECRET marks text that must not show up in the archive.
test("only a pack that passed every check is prepared, its archive holds it alone, and it installs as it was authored", async () => {
  await using studio = await openCore({
    "characters/ada.md": packEntry(
      "ada",
      "She poles the ferry past [[mill]]. [[sketch|A sketch]], [[sketch\\|in a table]]<!-- SECRET -->\n",
      {
        hero_image: "[[portrait]]",
        designer_notes: "SECRET, see [[plan]]",
        needs_followup: true,
      },
    ),
    "places/mill.md": packEntry("mill", "It hums.\n", { world: `pack/${PACK}`, hero_image: "[[lost]]" }),
    // The pack was tried in its own world, so each entry is there twice.
    "places/mill-2.md": packEntry("mill-2", "SECRET", { world: `pack/${PACK}` }),
    "_config/installed-packs.yaml": yamlCompat.dump({
      installed: [
        {
          pack_uid: PACK,
          installed_version: "1.0.0",
          entries: [
            { key: "mill", entry_type: "place", entry_id: "mill-2", object_uid: "mill", baseline: "" },
          ],
        },
      ],
    }),
    "characters/spy.md": packEntry("spy", "SECRET"),
    // Only the picture of that name travels.
    "characters/portrait.md": packEntry("portrait", "SECRET"),
    "assets/lost.md": packEntry("lost", "", { file_path: "images/leak.png" }),
    ...picture("portrait"),
    ...picture("sketch"),
    ...picture("plan"),
    "relationships/inside.yaml": packEdge("inside", "ada", "mill"),
    "relationships/outside.yaml": packEdge("outside", "ada", "spy"),
    "relationships/namesake.yaml": packEdge("namesake", "ada", "portrait"),
    "relationships/elsewhere.yaml": packEdge("elsewhere", "spy", "lost"),
  });
  const { bridge } = studio;
  // The mill's hero image leads through the asset "lost" to this link, which points at the
  // settings file outside the world. It must end as a warning and not as a file in the pack.
  await symlink(join(studio.dataFolder, "halvek-settings.json"), join(studio.world, "images/leak.png"));
  await bridge.packRegistryCreate(...studioPack(PACK));
  await bridge.packRegistryAddMember(PACK, character("ada"));
  // The sketch is left out for Ada, so it needs no approval, and her two links to it must turn
  // into plain text.
  await bridge.artworkSetLeftOut(
    { image_path: "images/sketch.png", entry_type: "character", entry_id: "ada" },
    true,
    PACK,
  );
  // It belongs to the pack by its stamp alone.
  await bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing: "draft" }, PACK);
  const source = {
    id: "lore",
    title: "River Lore",
    author: "",
    kind: "Book",
    licence: "",
    on: true,
  } as const;
  await bridge.writingSaveSources([source], PACK);
  await bridge.writingAddCitations({ "character/ada": ["lore"] }, PACK);
  const check = () => bridge.packPublishChecks(PACK);

  // The cited source has no licence yet either, but that blocker is not in this list. It comes up
  // once these two are settled.
  expect(await check()).toEqual({
    kind: "blocked",
    blockers: [
      "1 image in this pack is not approved for its entry: images/portrait.png on character/ada (not-approved). Approve them, then export again.",
      "1 entry is an unreviewed AI draft. Edit it to Written or mark it Reviewed.",
    ],
  });
  const report = await bridge.artworkReport(PACK);
  // If the report is not ok, `pair` is undefined and the test stops at its hash. The approval
  // carries the hash of the picture as reported, which is what a later change is measured against.
  const [pair] = report.kind === "ok" ? report.pairs : [];
  await bridge.artworkApprovalsApprove(
    {
      ...pair!,
      image_sha256: pair!.image_sha256!,
      match_method: "manual",
      match_score: null,
      approved_at: new Date().toISOString(),
    },
    PACK,
  );
  await bridge.entryFactsUpdate({ kind: "set", keys: ["place/mill"], writing: "reviewed" }, PACK);
  expect(await check()).toEqual({ kind: "blocked", blockers: ["A cited source has no licence: River Lore"] });
  // While the check is blocked there is no prepared pack to preview.
  expect(await bridge.packExportInstalledPreview(PACK)).toBeNull();

  await bridge.writingSaveSources([{ ...source, licence: "Public domain" }], PACK);
  const ready = await check();
  const prepared = preparedArchivePath(studio.dataFolder, PACK);
  // No export has been called: the check itself left this archive, and the hash it answers is that
  // of the bytes on disk.
  const archive = await readFile(prepared);
  // The two relationships are "outside" and "namesake", which lead from Ada to entries that are
  // not in the pack. "elsewhere" touches no member and is not counted. The one hero image is the
  // mill's "lost".
  expect(ready).toMatchObject({
    kind: "ready",
    sha256: sha256OfBytes(archive),
    samples: ["Ada", "Mill"],
    warnings: [expect.stringMatching(/^2 relationships/), expect.stringMatching(/^1 hero/)],
  });
  const zip = await openPackZip(archive);
  // Schemas, support files and calendars are set aside, and the rest must match exactly, in this
  // order. So mill-2, the spy, the sketch and the plan are shown to be absent without being named.
  expect(zip.names.filter((name) => !/^(?:_schemas|_support|calendars)\//.test(name))).toEqual([
    "manifest.yaml",
    "characters/ada.md",
    "places/mill.md",
    "assets/portrait.md",
    "images/portrait.png",
    "relationships/inside.yaml",
  ]);
  // Each file of the archive is searched, the set-aside ones included. The word was planted in a
  // comment in Ada's text, in her designer notes and in the bodies of entries that stay behind.
  expect((await Promise.all(zip.names.map((name) => zip.text(name)))).join()).not.toMatch(
    /SECRET|needs_followup/,
  );
  expect((await bridge.packExportInstalledPreview(PACK))?.entries[0]).toEqual({
    ...character("ada"),
    name: "Ada",
    image: "images/portrait.png",
  });

  // The customer starts with an empty world and without the owner's role, so installing must not
  // depend on either.
  await using customer = await openCore({}, {});
  await customer.bridge.loadAllEntries();
  customer.drop(prepared);
  expect(await customer.bridge.packImportCommit(prepared, "skip-all")).toMatchObject({
    ok: true,
    images_copied: 1,
    relationships: { written: 1 },
  });
  // The link to the mill stays, as the mill travels too. The links to the sketch shrink to their
  // labels, also the one whose bar is escaped for a table.
  expect(parseMarkdownUncached(await customer.read("characters/ada.md"))).toMatchObject({
    data: { name: "Ada", hero_image: "[[portrait]]" },
    content: expect.stringContaining("She poles the ferry past [[mill]]. A sketch, in a table"),
  });

  // The approval was for the earlier bytes, so the same path with another content counts as stale.
  await studio.write("images/portrait.png", "another picture");
  expect(await check()).toMatchObject({ blockers: [expect.stringContaining("(stale-image)")] });
  // The second colon in the notes makes this frontmatter invalid YAML. Such an entry must block
  // the pack by its path, since its private fields cannot be told from the rest.
  await studio.write(
    "characters/ada.md",
    "---\nname: Ada\ndesigner_notes: SECRET: a spy\n---\nA ferrywoman.\n",
  );
  expect(await check()).toMatchObject({ blockers: [expect.stringContaining("characters/ada.md")] });
  // Two blocked checks later, the archive of the last good one is still there byte for byte.
  expect(await readFile(prepared)).toEqual(archive);
  // Inside the world no export may land. The path further down lies outside, but is refused as
  // well until the dialog has chosen it.
  expect(await bridge.packExportRun(join(studio.world, "pack.halvekpack"), PACK)).toMatchObject({
    reason: "destination-refused",
  });

  const outside = join(studio.folder, "all.halvekpack");
  expect(await bridge.packExportRun(outside, PACK)).toMatchObject({
    message: "No destination was chosen. Nothing was written.",
  });

  studio.choose(outside);
  await bridge.packExportPickDestination(PACK);
  // With the destination chosen, the export gets as far as the pack list, which is now broken
  // YAML. Both the export and the making of a pack must stop there, and the manifest must keep its
  // old title.
  await studio.write("_packs/registry.yaml", "packs: [");
  await expect(bridge.packExportRun(outside, PACK)).rejects.toThrow("the pack list could not be read");
  await expect(bridge.packRegistryCreate(...studioPack(PACK, { pack_title: "Usurper" }))).rejects.toThrow(
    "never rewritten over",
  );
  expect((await bridge.packManifestRead(PACK))?.pack_title).toBe("River Folk");
});

test("galleries, pictures in texts, maps and World Builder questions reach the customer, but no question that could not be asked", async () => {
  // These eight must reach the customer. Each file holds its own path as its text, so a picture
  // that lands in the wrong place is noticed. The map entry names the drawing alone, and the
  // picture and the layer beside it must still come along.
  const pictures = [
    "characters/old.png",
    "characters/new.png",
    "characters/my sketch.png",
    "characters/whole sketch.png",
    "characters/old sketch (1).png",
    "maps/fen.map.svg",
    "maps/fen.map.png",
    "maps/fen.layers/ink.png",
  ];
  // Three ways to write an address: with %20 for spaces, as the target of a link around a picture,
  // and in angle brackets with spaces and parentheses. All must be found and must arrive
  // unchanged.
  const sketch =
    "[![A sketch](images/characters/my%20sketch.png)](images/characters/whole%20sketch.png) ![Another](<images/characters/old sketch (1).png>)";
  const questionsPath = "_world/world-builder/pack-questions.yaml";
  // Only the id and the depth vary, so a blocker can be traced to one of them.
  const questions = (id: string, depth: string) =>
    `{library: "pack:river", version: 1, questions: [{id: ${id}, text: Who?, category: nature, depth: ${depth}, answer: {type: short-text}}]}`;
  await using studio = await openCore({
    "characters/ada.md": packEntry(
      "ada",
      `${sketch} [![A plan](images/maps/other.map.png)](images/maps/other.map.png)`,
      {
        images: ["old.png", { path: "images/characters/new.png", caption: "Ada" }],
      },
    ),
    "maps/fen.md": packEntry("fen", "", { drawing: "images/maps/fen.map.svg" }),
    ...Object.fromEntries([...pictures, "maps/other.map.png"].map((path) => [`images/${path}`, path])),
  });
  const { bridge } = studio;
  await bridge.packRegistryCreate(...studioPack(PACK, { entry_type_allowlist: ["character", "map"] }));
  await bridge.packRegistrySetMembership(PACK, [character("ada"), { type: "map", id: "fen" }]);
  // The ninth picture is shown in Ada's text but left out, so it must be missing from the count
  // and from the customer's text.
  const plan = { entry_type: "character", entry_id: "ada", image_path: "images/maps/other.map.png" };
  await bridge.artworkSetLeftOut(plan, true, PACK);
  const report = await bridge.artworkReport(PACK);
  for (const pair of report.kind === "ok" ? report.pairs : []) {
    // Approving a pair that was left out would blur what is tested, so only the others are
    // approved.
    if (pair.status === "left-out") continue;
    const how = {
      match_method: "manual",
      match_score: null,
      approved_at: "2026-01-01T00:00:00.000Z",
    } as const;
    await bridge.artworkApprovalsApprove({ ...pair, image_sha256: pair.image_sha256!, ...how }, PACK);
  }

  // Each round has one fault. The first id is good but "bottomless" is no depth; the second depth
  // is good but "nature.fish" lacks the part "river" that the library "pack:river" calls for.
  for (const [id, depth, problem] of [
    ["nature.river.fish", "bottomless", "nature.river.fish: depth must be one of"],
    ["nature.fish", "deep", "must start with “nature.river.”"],
  ] as const) {
    await studio.write(questionsPath, questions(id, depth));
    expect(await bridge.packPublishChecks(PACK)).toMatchObject({
      blockers: [expect.stringContaining(problem)],
    });
  }
  await studio.write(questionsPath, questions("nature.river.fish", "deep"));
  expect(await bridge.packPublishChecks(PACK)).toMatchObject({ kind: "ready", imageCount: pictures.length });
  const prepared = preparedArchivePath(studio.dataFolder, PACK);
  expect((await openPackZip(await readFile(prepared))).names).toContain("_worldbuilder/questions.yaml");

  await using customer = await openCore({}, {});
  await customer.bridge.loadAllEntries();
  customer.drop(prepared);
  expect(await customer.bridge.packImportCommit(prepared, "skip-all")).toMatchObject({ ok: true });
  for (const path of pictures) {
    // Only a picture that is found by its uid goes into the pack's own folder.
    const folder = path === "characters/new.png" ? `images/_packs/${PACK}` : "images";
    expect(await customer.read(`${folder}/${path}`)).toBe(path);
  }
  // The sketches stay as they were written, while the picture left out, with the link around it,
  // becomes its label "A plan".
  expect(await customer.read("characters/ada.md")).toContain(`${sketch} A plan`);

  await using mapMaker = await openCore({ "images/maps/fen.map.svg": "My own fen" }, {});
  await mapMaker.bridge.loadAllEntries();
  mapMaker.drop(prepared);
  expect(await mapMaker.bridge.packImportCommit(prepared, "skip-all")).toMatchObject({ ok: true });
  // This world had its own file at the same path. The import succeeds and leaves it alone.
  expect(await mapMaker.read("images/maps/fen.map.svg")).toBe("My own fen");
});

test("many writers lose nothing, and a damaged author file is kept", async () => {
  const author = `_packs/${PACK}/_author`;
  // The pack's review queue is cut off in the middle, and its writing file is valid YAML with a
  // half-filled source. The pack "torn" has one file that does not parse and a run log marked as
  // version 2.
  await using studio = await openCore({
    [`${author}/review-queue.yaml`]: "entries: [an evening's work",
    [`${author}/writing.yaml`]: "sources: [{id: half, title: A slip}]",
    [`_packs/torn/_author/writing.yaml`]: "brief: [",
    [`_packs/torn/run-log.yaml`]: "version: 2\nruns: []",
  });
  const { bridge } = studio;
  await bridge.packRegistryCreate(...studioPack(PACK));
  const ids = Array.from({ length: 12 }, (_, number) => `entry-${number}`);
  const stage = {
    stage: "drafting",
    model: "claude-sonnet-4-6",
    call_count: 1,
    input_tokens: 2e6,
    output_tokens: 1e6,
    cache_read_tokens: 0,
    cache_creation_tokens: 0,
  };
  const run = {
    timestamp: new Date().toISOString(),
    pack_id: PACK,
    status: "complete" as const,
    entries_generated: 1,
    per_stage_usage: [stage],
  };
  // Sixty calls start together, five for each of twelve entries. The twelve of a kind change the
  // same pack's records, so a read and a write that were not kept together would drop somebody's
  // change.
  await Promise.all(
    ids.flatMap((id) => [
      bridge.packRegistryAddMember(PACK, character(id)),
      bridge.reviewQueueSave(
        {
          entry_id: id,
          entry_type: "character",
          brief: {},
          stage: "failed",
          stage_updated_at: run.timestamp,
        },
        PACK,
      ),
      bridge.entryFactsUpdate({ kind: "set", keys: [`character/${id}`], writing: "written" }, PACK),
      bridge.writingAddSpend({ usd: 0.1, tokens: 1, calls: 1 }, PACK),
      bridge.runLogAppend(PACK, run),
    ]),
  );
  expect((await bridge.packRegistryRead(PACK))?.entry_ids).toHaveLength(ids.length);
  expect(await bridge.reviewQueueList(PACK)).toHaveLength(ids.length);
  expect(Object.keys((await bridge.entryFactsRead(PACK)).entries)).toHaveLength(ids.length);
  // Twelve times 0.1 makes 1.2. One lost addition would show in the sum and in the number of
  // calls.
  expect((await bridge.writingRead(PACK)).spend).toMatchObject({ usd: 1.2, calls: ids.length });
  // The runs were sent without a cost, so it is worked out from their usage: for this model, 2
  // million tokens in and 1 million out come to 21.
  expect((await bridge.runLogList(PACK)).map(({ total_cost }) => total_cost)).toEqual(ids.map(() => 21));

  // Exactly two copies with the old text: the damaged files were put aside once, not once for each
  // of the twelve writers.
  const kept = (await readdir(join(studio.world, author))).filter((name) => name.includes(".unreadable-"));
  expect(await Promise.all(kept.map((name) => studio.read(`${author}/${name}`)))).toEqual([
    "entries: [an evening's work",
    "sources: [{id: half, title: A slip}]",
  ]);
  await expect(bridge.writingAddSpend({ usd: 1, tokens: 1, calls: 1 }, "torn")).rejects.toThrow(
    "left as it is",
  );
  // The run log of "torn" parses well, yet its version is enough to have it refused and left
  // alone.
  await expect(bridge.runLogAppend("torn", run)).rejects.toThrow("left as it is");
  await expect(bridge.runLogAppend("../..", run)).rejects.toThrow("is not a pack's file name");
  // The name "linked" is a plain one, unlike "../..", but the folder behind it is a link into the
  // data folder. A check of the name alone would let the write through.
  await symlink(studio.dataFolder, join(studio.world, "_packs/linked"));
  await expect(bridge.runLogAppend("linked", run)).rejects.toThrow("link");
});

test("an older world's pack gets its row, folder and members, goes to the Bin whole and comes back", async () => {
  const [pack_author, manifest] = studioPack(PACK);
  // This world keeps its pack author and manifest under _config and its brief under _author, with
  // no registry. Ada is tied to the pack by her stamp.
  await using studio = await openCore({
    "_config/pack-author.yaml": yamlCompat.dump({ pack_author }),
    "_config/pack-manifest.yaml": yamlCompat.dump(manifest),
    "_author/briefs/ada.yaml": "{entry_type: character, name: Ada, brief: A ferrywoman}",
    "characters/ada.md": packEntry("ada", "", { world: `pack/${PACK}` }),
  });
  const { bridge } = studio;
  // The first listing makes the row from the old files. Two are asked at once, and the answer must
  // still hold one pack and not two.
  const [listed] = await Promise.all([bridge.packRegistryList(), bridge.packRegistryList()]);
  expect(listed).toMatchObject([{ pack_id: PACK, entry_ids: [character("ada")], manifest }]);
  await bridge.packManifestWrite({ ...manifest, pack_title: "Edited" });
  // The row is taken out of the registry by hand. The next listing brings the pack back, with its
  // edited title.
  await studio.write("_packs/registry.yaml", "version: 1\npacks: []");
  expect(await bridge.packRegistryList()).toMatchObject([{ manifest: { pack_title: "Edited" } }]);

  expect(await bridge.briefsDelete("ada")).toEqual([]);
  // The brief has to be back before the pack is deleted, because it is looked for again once the
  // pack returns.
  expect(await restoreFromBin(bridge, "Brief for Ada")).toMatchObject({ ok: true });
  await bridge.packRegistryDelete(PACK);
  // The pack does not come back from the old files as it did when its row was missing: a deletion
  // has to last.
  expect([await bridge.packRegistryList(), await bridge.packAuthorReadMarker()]).toEqual([[], null]);
  // The AI's answer to a question asked before.
  await expect(bridge.writingAddSpend({ usd: 1, tokens: 1, calls: 1 }, PACK)).rejects.toThrow(
    "no longer in the studio",
  );
  await expect(
    bridge.entityListWrite({ proposed_at: "2026-05-01T10:00:00.000Z", proposals: [] }, PACK),
  ).rejects.toThrow("no longer in the studio");
  // The pack is found in the Bin by its edited title, and its brief returns with it.
  expect(await restoreFromBin(bridge, "Edited")).toMatchObject({ ok: true });
  expect(await bridge.briefsList(PACK)).toMatchObject([{ entry_id: "ada", brief: "A ferrywoman" }]);
  await expect(bridge.packRegistryDelete("unknown")).rejects.toThrow(
    '(pack_id): "unknown" not found in registry',
  );
  await bridge.packAuthorDeleteMarker();
  expect(await bridge.packAuthorReadMarker()).toBeNull();
});

test("a world with a history records the making and deleting of a pack", async () => {
  await using studio = await openCore({ "characters/ada.md": packEntry("ada") });
  const { bridge } = studio;
  // History goes on before the pack is made, so that the making, the change of status and the
  // deletion all happen under it.
  await turnHistoryOn(bridge);
  await bridge.packRegistryCreate(...studioPack(PACK));
  await bridge.packRegistrySetStatus(PACK, "finalised");
  expect(await bridge.packRegistryList()).toMatchObject([{ status: "finalised" }]);
  await bridge.packRegistryDelete(PACK);
  expect(await bridge.packRegistryList()).toEqual([]);
});

test("a source goes to the Bin with its text, and no text leaves the library", async () => {
  await using studio = await openCore();
  const { bridge } = studio;
  const source = {
    id: "lore",
    title: "River Lore",
    author: "Wren",
    era: "1887",
    type: "primary" as const,
    derives_from: null,
    file: "texts/lore.txt",
    topics: [],
    acquired_at: new Date().toISOString(),
  };
  await bridge.sourceLibraryWriteText(source.file, "Of weirs.");
  await bridge.sourceLibraryUpsert(source);
  expect(await bridge.sourceLibraryDelete("lore")).toEqual([]);
  expect(await restoreFromBin(bridge, "River Lore")).toMatchObject({ ok: true });
  // The comparison covers the record and its text, so a restore that brought back the record alone
  // would fail.
  expect(await bridge.sourceLibraryLoadContent("lore")).toEqual({ ...source, content: "Of weirs." });

  // One path climbs out, one uses a backslash, one is the folder itself, and the last steps back
  // out of texts/ to sources.yaml, which is no text.
  for (const file of ["../halvek-settings.json", "..\\x", ".", "texts/../sources.yaml"]) {
    await expect(bridge.sourceLibraryWriteText(file, "x")).rejects.toThrow(/^file: /);
  }
  // The record itself is accepted with a path outside the library. The loading must then give null
  // instead of the file's content.
  await bridge.sourceLibraryUpsert({ ...source, file: "../halvek-settings.json" });
  expect(await bridge.sourceLibraryLoadContent("lore")).toBeNull();
});

test("a zip of pick lists gives its plain YAML files, within limits", async () => {
  await using studio = await openCore();
  async function pick(files: Record<string, string>) {
    await studio.write("picked.zip", (await writePackZip(Object.entries(files))) as never);
    studio.choose(join(studio.world, "picked.zip"));
    return studio.bridge.pickListImportRead("zip");
  }
  // The ending counts in capitals too. The hidden folder, the __MACOSX folder and the text file
  // are passed over without a problem.
  expect(
    await pick({ "b/a.YML": "x", ".hidden/a.yaml": "", "__MACOSX/a.yaml": "", "notes.txt": "" }),
  ).toEqual({ ok: true, label: "picked.zip", files: [{ path: "b/a.YML", text: "x" }] });
  // Four million characters are about four times the limit. One file too large refuses the whole
  // zip, by name.
  expect(await pick({ "big.yaml": "a".repeat(4e6) })).toEqual({
    ok: false,
    problem: "big.yaml is too large to import (over 1 MB).",
  });
});

test("without the owner's role every channel of the studio refuses, and nothing is written", async () => {
  await using visitor = await openCore({}, {});
  // These are left out of the test below. The other names come from the list of channels itself,
  // so a new channel is covered unless it is added here.
  const forEveryone = [
    "runLogList",
    "runLogAppend",
    "scrapersScrapeUrl",
    "contextBundleSaveAs",
    "ownerGateCheck",
    "ownerOperation",
  ];
  const names = Object.keys(authoringCalls).filter((name) => !forEveryone.includes(name));
  // Each channel gets the same arguments, which fit the making of a pack. The others must refuse
  // for the role before they complain of the arguments. A call that went through would give its
  // result in place of the message and fail the comparison.
  const ask = (name: string) =>
    (visitor.bridge[name as keyof Devadidov] as (...args: unknown[]) => Promise<unknown>)(
      ...studioPack(PACK),
    ).catch(messageOf);
  const answers = await Promise.all(names.map(async (name) => [name, await ask(name)]));
  expect(answers).toEqual(names.map((name) => [name, "This is only available to the Tavro owner."]));
  // The making of a pack was among the calls, with arguments that fit, and still no pack folder
  // exists.
  expect(await readdir(visitor.world)).not.toContain("_packs");
});
