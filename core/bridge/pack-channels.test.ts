/*
 * Drives the pack calls of the bridge against real worlds on disk and a core without windows, then
 * checks both the answers and the files left behind. Archives are built in the test and put into
 * the cache before the core starts, so no download is needed. The first test takes one world
 * through install, edit, update, rollback, uninstall, restore and import, and each step relies on
 * the state left by the one before. The others look at one rule each: an install that fails as a
 * whole, renamed entries, and the order in which bad requests and a missing world are reported.
 */
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import type { PackUpdatePreview } from "../../common/packs/update.ts";
import { turnHistoryOn } from "../../test/history-on.ts";
import {
  buildPack,
  packEdge,
  packEntry,
  packKey,
  putInCache,
  TEST_PACK,
} from "../../test/packs/build-pack.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { SUPPORT_FILES } from "../packs/pack-testing.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";

/**
 * Version 1.0.0 holds three entries, ada, bo and punt, which is the entry_count expected later;
 * the relationship e1 and the two images are not counted. The image lists use both accepted forms,
 * an object with a path for ada and a plain string for punt.
 */
const first = {
  ...SUPPORT_FILES,
  "characters/ada.md": packEntry("ada", "One", { images: [{ path: "images/ada.png" }] }),
  "characters/bo.md": packEntry("bo", "One"),
  "boats/punt.md": packEntry("punt", "", { images: ["images/punt.png"] }),
  "relationships/e1.yaml": packEdge("e1", "ada", "punt", "ferries"),
  "images/ada.png": "Ada",
  "images/punt.png": "A punt",
};
/**
 * Version 2.0.0 differs in three ways, each meeting a different part of the update: bo has new
 * text, cy is a new entry, and ada.png keeps its name but has other bytes.
 */
const second = {
  ...first,
  "characters/bo.md": packEntry("bo", "Two"),
  "characters/cy.md": packEntry("cy"),
  "images/ada.png": "Ada, older",
};

/**
 * Narrows the preview to its plan. Any other kind is thrown as JSON, so a failing test shows the
 * refusal itself and not just a missing property.
 */
function planOf(preview: PackUpdatePreview) {
  if (preview.kind !== "plan") throw new Error(JSON.stringify(preview));
  return preview.plan;
}

// Both runs take exactly the same steps and expect the same answers; only turning the history on
// sets them apart.
test.each(["an ordinary world", "a world with a history"])(
  "the life of a pack in %s, offline",
  async (kind) => {
    // The world already holds the very boat type that the pack carries, so the install meets a
    // type that is there before it.
    await using home = await worldOnDisk({
      "_schemas/boat.yaml": SUPPORT_FILES["_schemas/boat.yaml"],
    });
    await putInCache(home.dataFolder, TEST_PACK, "1.0.0", await buildPack(first));
    await putInCache(home.dataFolder, TEST_PACK, "2.0.0", await buildPack(second, { pack_version: "2.0.0" }));
    await using core = await startWindowlessCore(home);
    const { bridge } = core;
    await bridge.oneFileListWithTokens("schema");
    // Turned on before the install, so that every later change to this world is made with the
    // history running.
    if (kind === "a world with a history") await turnHistoryOn(bridge);

    const installed = await bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "skip-all", {
      makeCalendarActive: true,
    });
    expect(installed).toEqual(expect.objectContaining({ kind: "installed" }));
    expect(await bridge.marketplacePackInfo(TEST_PACK)).toMatchObject({
      title: "River Folk",
      entry_count: 3,
    });
    expect(await bridge.worldBuilderPackQuestions()).toMatchObject([{ status: "ready" }]);

    const text = await home.read("characters/bo.md");
    const edit = { type: "character", id: "bo", frontmatter: parseMarkdownUncached(text).data, body: "Mine" };
    // The hash is taken from the text just read, so the save names the exact bytes it means to
    // replace. The frontmatter goes back as it was parsed, and only the body becomes "Mine".
    const members = [{ ...edit, expectedByteHash: entryByteHash(text), derivation: "authored" as const }];
    expect(await bridge.saveEntryIntent({ intent: "Edit", subsystem: "test", members })).toMatchObject({
      ok: true,
    });

    // Only the pack changed ada.png, from "Ada" to "Ada, older", and this answer lets the new
    // bytes in.
    const images = { "ada.png": "take-update" } as const;
    const update = planOf(await bridge.marketplacePreviewPackUpdate(TEST_PACK, "2.0.0"));
    // bo was changed on both sides, to "Mine" here and to "Two" in 2.0.0, and keep-mine settles it
    // for the world's text.
    const answers = { entries: { [packKey("bo")]: "keep-mine" as const }, images };
    expect(await bridge.marketplaceApplyPackUpdate(update, answers)).toMatchObject({ kind: "updated" });
    expect(await home.read("images/_packs/river-folk/ada.png")).toBe("Ada, older");

    // A rollback yields the same sort of plan as an update and is applied through the same call.
    // The answers are used again, so bo stays "Mine" while the rest returns to 1.0.0.
    const rollback = planOf(await bridge.marketplacePreviewPackRollback(TEST_PACK));
    expect(await bridge.marketplaceApplyPackUpdate(rollback, answers)).toMatchObject({ kind: "updated" });
    expect(await bridge.marketplaceInstalledPacks()).toMatchObject([{ installed_version: "1.0.0" }]);
    // cy came with 2.0.0 and has no place in 1.0.0, so the rollback must take its file away.
    await expect(home.read("characters/cy.md")).rejects.toThrow("ENOENT");

    // bo stays behind because it carries the person's text. The two images counted in the plan are
    // ada.png and punt.png.
    const removed = await bridge.marketplaceUninstallPack(TEST_PACK);
    expect(removed).toMatchObject({
      kind: "uninstalled",
      plan: { kept: [{ entry_id: "bo" }], images: { length: 2 } },
    });
    // The whole uninstall is one item in the trash, so a single restore brings back entries,
    // relationships and images together. ada.png reads "Ada" again, which also shows that the
    // rollback had put the older bytes back.
    const item = (await bridge.listTrash()).find(({ label }) => label === "Uninstalled pack: River Folk")!;
    expect(await bridge.restoreTrashItem(item.id, "world", item.token)).toMatchObject({ ok: true });
    expect(await home.read("images/_packs/river-folk/ada.png")).toBe("Ada");
    expect(await home.read("relationships/e1.yaml")).toContain("ferries");
    expect(await home.read("characters/bo.md")).toMatch(/Mine$/);

    const file = join(home.folder, "hill.halvekpack");
    await writeFile(file, await buildPack({ "characters/di.md": packEntry("di") }, { pack_id: "hill-folk" }));
    // Sets what the next file dialog returns. The pick has to come before the commit, because the
    // commit only takes a path that the core itself has handed out.
    core.choose(file);
    expect(await bridge.packImportPickArchive()).toBe(file);
    expect(await bridge.packImportCommit(file, "skip-all")).toMatchObject({ ok: true });
  },
);

// The world's own file sits where the pack's ada would go but carries the id eve. The install
// fails on it, and the boat type must not stay behind as the leftover of a failed install.
test("a world with a history gains a pack's entry types with the pack, or not at all", async () => {
  await using home = await worldOnDisk({ "characters/ada.md": "---\nid: eve\nname: Eve\n---\n" });
  await putInCache(home.dataFolder, TEST_PACK, "1.0.0", await buildPack(first));
  await using core = await startWindowlessCore(home);
  await turnHistoryOn(core.bridge);
  const install = () => core.bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "skip-all");
  const types = () => readdir(join(home.world, "_schemas"));

  expect(await install()).toMatchObject({ kind: "install-failed" });
  expect(await types()).not.toContain("boat.yaml");
  // This is the only change between the two attempts, so the same call now succeeding shows that
  // the file was what stood in the way.
  await rm(join(home.world, "characters/ada.md"));
  expect(await install()).toMatchObject({ kind: "installed" });
  expect(await types()).toContain("boat.yaml");
  expect(await home.read("boats/punt.md")).toContain("river-folk");

  // The person has no use for that type, and the pack can leave all the same.
  for (const path of ["_schemas/boat.yaml", "boats"]) await rm(join(home.world, path), { recursive: true });
  expect(await core.bridge.marketplaceUninstallPack(TEST_PACK)).toMatchObject({ kind: "uninstalled" });
});

// bo is linked from cy and di, while cy also links to own, which belongs to the world and not to
// the pack. Renaming both therefore rewrites pack entries for two different reasons.
test("an entry with a new file name is still its pack's, and so are those whose links follow", async () => {
  await using home = await worldOnDisk({ "characters/own.md": "---\nid: own\n---\nMine" });
  const archive = await buildPack({
    "characters/bo.md": packEntry("bo"),
    "characters/cy.md": packEntry("cy", "[[bo]] [[own]]"),
    "characters/di.md": packEntry("di", "[[bo]]"),
  });
  await putInCache(home.dataFolder, TEST_PACK, "1.0.0", archive);
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  await bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "skip-all");

  // A true edit by hand, made before the renames. It is what later sets di apart from cy, whose
  // text changes only because links follow a rename.
  await home.write("characters/di.md", `${await home.read("characters/di.md")} and mine`);
  const updated = "2026-10-08T09:15:30.123Z";
  // Index 0 points at the first member of the save, so the rename itself must stay first in the
  // list below.
  const caused = { derivation: "generated", causedByIndex: 0 } as const;
  // Sends one rename as a single save: the renamed entry, each entry in linking with its link
  // rewritten, and, for a pack's entry, the matching change to the list of installed packs. Each
  // file is read again on every call, since the second rename builds on what the first one wrote.
  async function rename(from: string, to: string, linking: string[], isOfPack: boolean): Promise<void> {
    const text = await home.read(`characters/${from}.md`);
    const { data, content: body } = parseMarkdownUncached(text);
    const renamed = { type: "character", fromId: from, toId: to, body, expected: entryByteHash(text) };
    const rewritten = async (id: string) => {
      const before = await home.read(`characters/${id}.md`);
      const { data: fields, content } = parseMarkdownUncached(before);
      // Replacing with a string changes the first match only, which is enough here because each
      // body holds a given link once.
      const after = {
        frontmatter: { ...fields, updated },
        body: content.replace(`[[${from}]]`, `[[${to}]]`),
        expected: entryByteHash(before),
      };
      return { family: "entry", type: "character", id, ...after, ...caused } as const;
    };
    const action = { family: "installed-packs", renameEntry: { type: "character", from, to } } as const;
    // Read just before the save, as the change to the installed packs is sent with the token of
    // the list it expects to find.
    const { token } = await bridge.singletonsListWithToken("installed-packs");
    const members = [
      {
        family: "entry-rename",
        ...renamed,
        frontmatter: { ...data, id: to, updated },
        derivation: "authored",
      },
      ...(await Promise.all(linking.map(rewritten))),
      ...(isOfPack ? [{ family: "singleton", action, expected: token, ...caused } as const] : []),
    ] as const;
    // There is one result for each member. Renaming bo sends 1 rename, 2 rewritten entries and 1
    // list change, so 4; renaming own sends 1 and 1, so 2.
    expect(
      await bridge.crossFamilySaveIntent({ intent: "Rename", subsystem: "entry:rename", members }),
    ).toMatchObject({ ok: true, results: { length: members.length } });
  }
  // After this call cy reads [[bob]] [[own]], and after the next one [[bob]] [[mine]].
  await rename("bo", "bob", ["cy", "di"], true);
  await rename("own", "mine", ["cy"], false);
  // The second argument asks for a dry run, so the plan is only reported and the pack is still
  // installed for the update preview below.
  expect(await bridge.marketplaceUninstallPack(TEST_PACK, true)).toMatchObject({
    plan: { remove: [{ entry_id: "bob" }, { entry_id: "cy" }], kept: [{ entry_id: "di", reason: "edited" }] },
  });
  // The author has changed nothing, and no answer is needed.
  await putInCache(home.dataFolder, TEST_PACK, "2.0.0", archive);
  // The same archive is offered under a higher version. bo and cy count as unchanged in spite of
  // the new name and links, and only di, edited by hand, shows a local change.
  expect(await bridge.marketplacePreviewPackUpdate(TEST_PACK, "2.0.0")).toMatchObject({
    plan: {
      entries: ["unchanged", "unchanged", "local-only-change"].map((classification) => ({ classification })),
    },
  });
});

// The core gets a data folder but no world, so a request could fail for either reason and the
// answer shows which check comes first.
test("a malformed request is told so before a missing world is", async () => {
  await using home = await worldOnDisk({});
  const dataFolder = join(home.folder, "without a world");
  await mkdir(dataFolder);
  await using core = await startWindowlessCore({ dataFolder });
  const { bridge } = core;
  // In turn: an action that does not exist, a support choice with an unknown key, text in place of
  // a boolean, null where a mapping belongs, and a pack id that climbs out of its folder.
  const malformed = [
    bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "keep-both" as never),
    bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "skip-all", { more: 1 } as never),
    bridge.marketplaceUninstallPack(TEST_PACK, "true" as never),
    bridge.marketplaceApplyPackUpdate({} as never, { entries: null, images: {} } as never),
    bridge.marketplaceDownloadPack("../beside", "1.0.0"),
  ];
  for (const answer of await Promise.all(malformed)) expect(answer).toEqual({ kind: "invalid-request" });
  // Well-formed requests get as far as the missing world. A preview says so, the list of installed
  // packs is simply empty, and the picker gives null because nothing was chosen.
  expect(await bridge.marketplacePreviewPackUpdate(TEST_PACK, "2.0.0")).toEqual({
    kind: "world-unavailable",
  });
  expect(await bridge.marketplaceInstalledPacks()).toEqual([]);
  expect(await bridge.packImportPickArchive()).toBeNull();
});
