/*
 * Puts questions to the Bin's handlers through a test bridge and checks both the answers and the
 * files left on the disk. Each test starts with a new world holding one entry, a new bridge and
 * the threshold "all". The handlers read the themes and the threshold from variables of this
 * module at the time of each call, so a test can change what the reader may see between two
 * questions. What the handlers send to the windows or show in a folder is gathered in two lists.
 * The world's Bin and the device's Bin are told apart by the scope of a row.
 */
import { relative } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { entryCalls } from "../../common/bridge/entries.ts";
import { worldCalls } from "../../common/bridge/world.ts";
import type { SpoilerThreshold } from "../../common/settings.ts";
import type { CustomTheme } from "../../common/themes.ts";
import { type BinTestWorld, createBinTestWorld } from "../world/bin/bin-testing.ts";
import { createDeviceBin } from "../world/bin/device-bin.ts";
import { setTrashChangedListener } from "../world/bin/trash-announcements.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerBinChannels } from "./bin-channels.ts";
import { registerCrossFamilyChannels } from "./cross-family-channels.ts";
import { createTestBridge, type TestBridge } from "./registry-testing.ts";

let world: BinTestWorld;
let bridge: TestBridge;
let customThemes: CustomTheme[];
let spoilerThreshold: SpoilerThreshold;
const heard: unknown[] = [];
const shownInFolder: string[] = [];

beforeEach(async () => {
  world = await createBinTestWorld({ "characters/ash.md": "---\nname: Ash\n---\n" });
  bridge = createTestBridge();
  customThemes = [];
  spoilerThreshold = "all";
  // Emptied in place, because the list is a constant that the message function below pushes to.
  heard.length = 0;
  // The first test deletes its entry through the cross-family call, so that family has to answer
  // on the same bridge.
  registerCrossFamilyChannels(bridge.registry, { dataFolder: world.root });
  registerBinChannels(bridge.registry, {
    deviceBin: createDeviceBin(`${world.root}/data`),
    settings: {
      // Built anew at each call, so that an assignment to either variable in a test reaches the
      // handlers at once.
      current: () => ({ customThemes, view: { spoilerThreshold } }) as never,
      persistCustomThemes: async (themes) => (customThemes = themes as CustomTheme[]),
    },
    desktop: {
      application: { dataFolder: `${world.root}/data` },
      system: { showInFolder: (path) => void shownInFolder.push(path) },
      messages: { sendToAll: (_channel, scope) => void heard.push(scope) },
    },
  });
  // Opened after the channels are registered, so that their listener hears the change. That is the
  // "world-switch" at the head of the list in the first test.
  setActiveWorld(world.root);
});
afterEach(async () => {
  // The world is closed and the listener taken away before the folder goes, so that neither points
  // at a finished test.
  setActiveWorld(null);
  setTrashChangedListener(null);
  await world[Symbol.asyncDispose]();
});

/**
 * Level "teased" is shown under the thresholds "all" and "teased" and hidden under "public", which
 * the first test goes through in turn.
 */
const ASH = "---\nname: Ash\nspoiler_level: teased\n---\n";

test("a deleted entry can be brought back with what its deletion answered", async () => {
  // Replaces the entry made before each test, so the token that goes with the deletion must be
  // read after this line.
  await world.put("characters/ash.md", ASH);
  const answer = await bridge.ask(entryCalls.crossFamilySaveIntent, {
    intent: "Move Ash to the Bin",
    subsystem: "entry:delete",
    members: [
      {
        family: "entry-lifecycle",
        action: "trash",
        type: "character",
        id: "ash",
        expected: await world.tokenOf("characters/ash.md"),
        derivation: "authored",
      },
    ],
  });
  if (!answer.ok) throw new Error(answer.error);
  expect(await bridge.ask(worldCalls.listTrash)).toMatchObject([{ label: "Ash", scope: "world" }]);
  spoilerThreshold = "public";
  // The whole answer is searched as text, since the name must not slip out through a field other
  // than the label either.
  expect(JSON.stringify(await bridge.ask(worldCalls.listTrash))).not.toContain("Ash");
  spoilerThreshold = "teased";
  expect(await bridge.ask(worldCalls.listTrash)).toMatchObject([{ label: "Ash" }]);

  // The id comes from the answer to the deletion and not from the list, so that an undo needs no
  // second question.
  const itemId = answer.results[0]!.lifecycle!.trashItemId;
  const back = await bridge.ask(worldCalls.restoreTrashItem, itemId, "world");
  expect(back).toMatchObject({ ok: true, item: { files: [{ type: "character", id: "ash", name: "Ash" }] } });
  expect(await world.text("characters/ash.md")).toBe(ASH);
  // In order: the world opened before the test, the deletion, the return. The refused or repeated
  // questions in between add nothing, since listing does not announce a change.
  expect(heard).toEqual(["world-switch", "world", "world"]);
});

test("copies of texts are shown when they come back, for no screen leads to them", async () => {
  const paths = ["characters/ash.md", "places/ash.md"];
  for (const path of paths) await world.put(path, ASH);
  // The third path was never written. It must not keep the other two from being kept.
  await bridge.ask(worldCalls.trashCopies, [...paths, "places/gone.md"], "Copies");
  // The originals are changed after copying, so the texts found below can only be those of the
  // copies.
  for (const path of paths) await world.put(path, "Written anew.");
  const [row] = await bridge.ask(worldCalls.listTrash);
  await bridge.ask(worldCalls.restoreTrashItem, row!.id, "device");
  // Two files came back together, so one folder is shown and not one place per file. The paths
  // below are then looked up inside that folder.
  const [folder, ...others] = shownInFolder.map((shown) => relative(world.root, shown));
  expect(others).toEqual([]);
  for (const path of paths) expect(await world.text(`${folder}/${path}`)).toBe(ASH);
});

test("copies are called after entries that the reader may see, and after no others", async () => {
  await world.put("places/mill.md", "---\nname: Mill\n---\n");
  await world.put("places/lair.md", "---\nname: Lair\nspoiler_level: hidden\n---\n");
  await world.put("places/camp.md", "---\nname: Camp\n---\n");
  const others = [
    "images/mill.png",
    "_packs/sea/_author/briefs/lair.yaml",
    "_assets/generated/place/lair/a.png",
  ];
  for (const path of others) await world.put(path, "");
  // Each path is kept by a call of its own, so that each copy has its own row and its own label to
  // judge.
  for (const path of ["places/mill.md", "places/lair.md", "places/camp.md", ...others])
    await bridge.ask(worldCalls.trashCopies, [path], `A copy of ${path}`);
  // Camp was open to all when it was copied and is hidden only now. Its row must follow the entry
  // as it is at the time of listing.
  await world.put("places/camp.md", "---\nname: Camp\nspoiler_level: hidden\n---\n");
  spoilerThreshold = "public";
  const rows = await bridge.ask(worldCalls.listTrash);
  const labels = rows.map(({ label }) => label).toSorted();
  // Six copies give six rows: only the text of Mill keeps its label, and the other five, among
  // them the picture named after Mill, are called "Hidden entry".
  expect(labels).toEqual(["A copy of places/mill.md", ...Array<string>(5).fill("Hidden entry")]);
  expect(JSON.stringify(rows)).not.toMatch(/lair|camp/);
});

test("this computer's Bin works without a world", async () => {
  setActiveWorld(null);
  const theme = { id: "ct_abcdef", name: "Dusk" };
  // A theme whose id cannot be used is answered with a plain refusal and leaves nothing in the
  // Bin, so the list below has a single row.
  expect(await bridge.ask(worldCalls.trashTheme, { id: "../x" })).toEqual({ ok: false });
  const trashed = await bridge.ask(worldCalls.trashTheme, theme);
  const [row] = await bridge.ask(worldCalls.listTrash);
  expect(row).toMatchObject({ kind: "theme", label: "Dusk", scope: "device" });
  expect(trashed).toEqual({ ok: true, itemId: row!.id });
  expect(await bridge.ask(worldCalls.restoreTrashItem, row!.id, "device")).toMatchObject({ ok: true });
  expect(customThemes).toMatchObject([theme]);

  await bridge.ask(worldCalls.trashTheme, theme);
  // With no world open, the count comes from the device's Bin alone.
  expect(await bridge.ask(worldCalls.emptyTrash)).toEqual({ removed: 1, staged: [], kept: 0 });
  // A row of the world's Bin, on the other hand, cannot be purged without a world, and the call is
  // rejected.
  await expect(bridge.ask(worldCalls.purgeTrashItem, "t:x", "world")).rejects.toThrow("no doverodiz folder");
});

test("of several rows, one that cannot come back keeps none of the others", async () => {
  const ids = ["ash", "elm", "oak"];
  for (const id of ids) {
    await world.put(`characters/${id}.md`, id);
    await world.change({
      family: "entry-lifecycle",
      action: "trash",
      type: "character",
      id,
      expected: await world.tokenOf(`characters/${id}.md`),
    });
  }
  // A new entry now stands where the deleted elm would return, so elm is refused and the new text
  // must stay.
  await world.put("characters/elm.md", "another elm");
  const rows = await bridge.ask(worldCalls.listTrash);
  const answers = await bridge.ask(worldCalls.restoreTrashItems, rows);
  // Answers come in the order of the rows that were sent, so each label is paired with the answer
  // at its own index.
  expect(Object.fromEntries(rows.map(({ label }, index) => [label, answers[index]!.ok]))).toEqual({
    ash: true,
    elm: false,
    oak: true,
  });
  expect(await world.text("characters/elm.md")).toBe("another elm");
});

test("several rows are deleted for good together, and one that changed since it was shown stays", async () => {
  // Written straight into the Bin's folder, so the rows come from what lies there and not from a
  // recorded deletion.
  for (const id of ["ash", "elm"]) await world.put(`.trash/characters/${id}.md`, id);
  await bridge.ask(worldCalls.trashTheme, { id: "ct_abcdef", name: "Dusk" });
  const rows = await bridge.ask(worldCalls.listTrash);
  // Changed after the rows were read, so the row for elm describes a file that is no longer the
  // same. The other world row and the theme from the device's Bin still go in the same call.
  await world.put(".trash/characters/elm.md", "another elm");
  const answers = await bridge.ask(worldCalls.purgeTrashItems, rows);
  expect(Object.fromEntries(rows.map(({ label }, index) => [label, answers[index]!.removed]))).toEqual({
    ash: true,
    elm: false,
    Dusk: true,
  });
  expect(await bridge.ask(worldCalls.listTrash)).toMatchObject([{ label: "elm" }]);
});
