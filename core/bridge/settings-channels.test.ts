/*
 * Runs the settings handlers against a real settings file in a temporary folder, while the dialog,
 * the recent folders, the spell checker and the achievements are small local functions. Those
 * functions write to one shared list, `events`, so a test can check the order across services and
 * also that nothing was called. The world lease lives outside the bridge and outlasts a test,
 * which is why both the setup and the teardown clear it.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { supplyPath } from "../base/supplied-paths.ts";
import { settingsCalls } from "../../common/bridge/settings.ts";
import type { AppSettings } from "../../common/settings.ts";
import type { MessageSender, OpenDialogOptions } from "../../runtime/index.ts";
import { createSettingsStore } from "../shell/settings.ts";
import { activeWorldRoot, currentWorldEpoch, setActiveWorld } from "../world/world-lease.ts";
import { createTestBridge } from "./registry-testing.ts";
import { registerSettingsChannels } from "./settings-channels.ts";

let dataFolder: string;
/** What reached the other services, in order. */
let events: string[];
/**
 * What the folder dialog returns next; an empty list is a cancelled dialog.
 */
let chosen: string[];
/** What the dictionaries of languages wait for. */
let dictionaries: Map<string, Promise<boolean>>;
/**
 * This first bridge has no channels registered and merely gives the two variables their types; the
 * setup replaces both before each test.
 */
let { ask, askFrom } = createTestBridge();

/**
 * Reads the file and not the store, so it shows what has really been written. Until the first
 * write it rejects with ENOENT.
 */
const stored = async () =>
  JSON.parse(await readFile(join(dataFolder, "halvek-settings.json"), "utf8")) as AppSettings;

beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "settings-channels-"));
  events = [];
  chosen = [];
  // German is the language that cannot be had. A language missing from this map counts as
  // available at once, through the `?? true` below.
  dictionaries = new Map([["de", Promise.resolve(false)]]);
  setActiveWorld(null);
  vi.spyOn(console, "log").mockImplementation(() => undefined);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const bridge = createTestBridge();
  ({ ask, askFrom } = bridge);
  registerSettingsChannels(bridge.registry, {
    settings: createSettingsStore({ dataFolder, activeWorldRoot }),
    dialogs: {
      async showOpen(options: OpenDialogOptions, window) {
        events.push(`dialog over window ${window?.id}: ${options.title}`);
        return chosen;
      },
    },
    addRecentFolder: async (folder) => {
      events.push(`recent ${folder}`);
      // Fails after noting the folder, so the tests that open a world also prove that a failing
      // list of recent folders does not stop the opening.
      throw new Error("disk full");
    },
    // `push` returns the new length, which is at least 1, so the comparison is true and the value
    // of the whole expression is the dictionary's answer.
    setSpellLanguage: async (language) =>
      events.push(`spelling ${language}`) > 0 && (dictionaries.get(language) ?? true),
    recordAchievementCandidate: (event, id) => events.push(`${event} ${id}`),
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  setActiveWorld(null);
  await rm(dataFolder, { recursive: true, force: true });
});

test("choosing a folder asks over the window of the page and changes nothing", async () => {
  const sender = { window: { id: 7 } } as MessageSender;
  const epoch = currentWorldEpoch();
  expect(await askFrom(sender, settingsCalls.chooseDoverodizFolder)).toBeNull();
  chosen = ["/worlds/ardeth"];
  expect(await askFrom(sender, settingsCalls.chooseDoverodizFolder)).toBe("/worlds/ardeth");
  expect(events[0]).toBe(
    "dialog over window 7: Choose your world’s folder, or where Tavro should make a new one",
  );
  expect(currentWorldEpoch()).toBe(epoch);
  // Choosing alone writes no settings, so the file does not exist yet.
  await expect(stored()).rejects.toThrow("ENOENT");
});

test("a development run answers the chooser from its list, then asks again", async () => {
  // The list has two answers for three requests: "cancel" gives null, then comes the second world,
  // and the third request runs past the end and reaches the dialog.
  vi.stubEnv("DEVADIDOV_FOLDER_CHOOSER_STUB", "cancel,/worlds/second");
  chosen = ["/worlds/third"];
  const answers = [];
  for (let request = 0; request < 3; request++) answers.push(await ask(settingsCalls.chooseDoverodizFolder));
  expect(answers).toEqual([null, "/worlds/second", "/worlds/third"]);
});

test("opening a world moves the lease, even to the same world, and is remembered until it is closed", async () => {
  // Does what the chooser would have done; without it the opening would be refused.
  supplyPath("/worlds/ardeth");
  const epoch = currentWorldEpoch();
  for (let opened = 0; opened < 2; opened++) {
    expect(await ask(settingsCalls.setDoverodizFolder, "/worlds/ardeth")).toBe("/worlds/ardeth");
  }
  expect(currentWorldEpoch()).toBe(epoch + 2);
  expect((await stored()).doverodizPath).toBe("/worlds/ardeth");
  expect(await ask(settingsCalls.getSettings)).toMatchObject({ doverodizPath: "/worlds/ardeth" });
  expect(events).toEqual(["recent /worlds/ardeth", "recent /worlds/ardeth"]);

  expect(await ask(settingsCalls.closeDoverodizFolder)).toBeNull();
  expect(activeWorldRoot()).toBeNull();
  expect((await stored()).doverodizPath).toBeNull();
});

test("the page opens no folder that the core has not supplied", async () => {
  await expect(ask(settingsCalls.setDoverodizFolder, "/home")).rejects.toThrow("choose its folder again");
  expect(activeWorldRoot()).toBeNull();
});

test("a new theme or spelling language is passed on, an unchanged one is not", async () => {
  const { accessibility } = await ask(settingsCalls.getSettings);
  const next = { ...accessibility, theme: "grove", spellLanguage: "en-GB" };
  expect(await ask(settingsCalls.updateAccessibility, next)).toEqual(next);
  await ask(settingsCalls.updateAccessibility, { ...next, textScale: 2 });
  // The spelling comes first because the handler waits for the dictionary before it records the
  // theme. The second update changes neither, so it adds no event.
  expect(events).toEqual(["spelling en-GB", "theme_applied grove"]);
  expect((await stored()).accessibility).toEqual({ ...next, textScale: 2 });
});

test("a spelling language that cannot be had leaves the old one, and all else is kept", async () => {
  const { accessibility } = await ask(settingsCalls.getSettings);
  const kept = { ...accessibility, textScale: 2 };
  // The expected answer holds the old language beside the new text scale: the whole section is
  // stored first, and then just the language is taken back.
  expect(await ask(settingsCalls.updateAccessibility, { ...kept, spellLanguage: "de" })).toEqual(kept);
  expect((await stored()).accessibility).toEqual(kept);
});

test.each([true, false])(
  "what is changed while a dictionary is fetched stays, whether it comes or not (%s)",
  async (comes) => {
    const { accessibility } = await ask(settingsCalls.getSettings);
    // The Promise constructor runs its callback at once, so `endFetch` is set before anything uses
    // it; the `!` tells the compiler so.
    let endFetch!: () => void;
    const fetched = new Promise<void>((resolve) => (endFetch = resolve));
    // The German one is refused at once.
    dictionaries.set(
      "fr",
      fetched.then(() => comes),
    );
    // Neither call is awaited here. French stays open until `endFetch`, and the check of German
    // queues behind it, although its section is already being stored.
    const french = ask(settingsCalls.updateAccessibility, { ...accessibility, spellLanguage: "fr" });
    const german = ask(settingsCalls.updateAccessibility, {
      ...accessibility,
      spellLanguage: "de",
      textScale: 2,
    });
    // The text scale reaches the file while the French dictionary is still outstanding, so saving
    // does not wait for the check.
    await expect.poll(async () => (await stored()).accessibility.textScale).toBe(2);
    endFetch();
    await Promise.all([french, german]);
    // If French comes, it becomes the checked language, and the refused German then falls back to
    // it. If French is refused, the settings already say "de" and are left alone, and German then
    // falls back to the language from the start.
    expect((await stored()).accessibility).toEqual({
      ...accessibility,
      spellLanguage: comes ? "fr" : accessibility.spellLanguage,
      textScale: 2,
    });
  },
);

test("what is no section is refused, and the settings stay as they were", async () => {
  // Puts something in the file that could be lost, so the comparison at the end would notice a
  // refused call that wrote after all.
  await ask(settingsCalls.updateCustomThemes, [{ id: "ct_abcdef", values: { ink: "#FFF", bad: "url(x)" } }]);
  const before = await stored();
  expect(before.customThemes).toMatchObject([{ id: "ct_abcdef", values: { ink: "#ffffff" } }]);
  const { updateView, updateGit, updateAccessibility, updateCustomThemes } = settingsCalls;
  for (const member of [updateView, updateGit, updateAccessibility, updateCustomThemes]) {
    await expect(ask<unknown>(member, null)).rejects.toThrow("not saved");
  }
  await expect(ask(settingsCalls.setDoverodizFolder, 5)).rejects.toThrow("No world was opened");
  // Unlike the sections, this flag is converted and not refused: 1 is stored as true.
  expect(await ask(settingsCalls.setTutorialCompleted, 1)).toBe(true);
  expect(await stored()).toEqual({ ...before, tutorialCompleted: true });
});
