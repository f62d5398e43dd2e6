/*
 * Plays one campaign through two launches of the app on the same data folder. The first launch
 * prepares players, grants, a map, a Scene, a session and a fight, and waits until the last change
 * is on disk; the second must find all that again, then ends the fight and meets a file changed
 * from outside, an export, a deletion and its undoing. FILES supplies a world with secrets in it,
 * and hands wraps the page of whichever launch is current. Later expectations quote names and
 * numbers typed earlier, so the order of the steps matters.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * The number becomes the last digit of the object_uid, so it must be a single digit and differ
 * between entries.
 */
const entry = (id: string, name: string, number: number, rest = "", body = "") =>
  `---\nid: ${id}\nname: ${name}\nobject_uid: 00000000-0000-4000-8000-00000000000${number}\n${rest}---\n${body}\n`;

/**
 * The gate carries two secrets for the player's view to drop: a link to corvin, who is hidden, and
 * a line for the DM. The quest has one objective to tick.
 */
const FILES = {
  "characters/tamsin.md": entry("tamsin", "Tamsin Reed", 1, "age: 31\n"),
  "characters/corvin.md": entry("corvin", "Corvin Sallow", 2, "spoiler_level: hidden\n"),
  "places/gate.md": entry(
    "gate",
    "Sundry Gate",
    3,
    "",
    "A toll bridge, kept by [[corvin]].\n\n> [audience:dm] The eel lives below.",
  ),
  "quests/bells.md": entry(
    "bells",
    "The Ninth Bell",
    4,
    "objectives:\n  - id: cross\n    description: Cross the bridge\n",
  ),
};

/**
 * Bound to one page, so the second launch needs its own set.
 */
function hands(page: Page) {
  const box = (name: string) => page.getByRole("textbox", { name, exact: true });
  return {
    box,
    press: (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click(),
    // Waits until the tab is selected, so that the next step does not look for its controls in the
    // panel being left.
    async goTo(name: string) {
      await page.getByRole("tab", { name, exact: true }).click();
      await page.getByRole("tab", { name, exact: true, selected: true }).waitFor();
    },
    see: (text: string | RegExp) => page.getByText(text).first().waitFor(),
    // Filling also focuses the box, which is why Enter then reaches it.
    async enter(name: string, text: string) {
      await box(name).fill(text);
      await page.keyboard.press("Enter");
    },
    async pick(label: string, name: string) {
      await page.getByRole("combobox", { name: label }).fill(name);
      await page.getByRole("option", { name }).click();
    },
    async fromMenu(name: string) {
      await page.getByRole("button", { name: "Campaign menu" }).click();
      await page.getByRole("menuitem", { name }).click();
    },
  };
}

test("an evening at a real table is prepared, played, found again after a restart, exported, binned and restored", async () => {
  await using home = await worldOnDisk(FILES);
  const exports = join(home.folder, "exports");
  await mkdir(exports);
  const options = { dataFolder: home.dataFolder, env: { DEVADIDOV_CAMPAIGN_EXPORT_DEFAULT_PATH: exports } };
  // The dot after "campaigns" matches either path separator, and [^.]* passes over names with a
  // further dot, such as "campaigns/a.old.json". The search is repeated at each call and needs a
  // campaign to have been saved.
  async function campaignFile(): Promise<string> {
    const files = await readdir(join(home.world, ".halvek"), { recursive: true });
    return join(
      home.world,
      ".halvek",
      files.find((file) => /campaigns.[^.]*\.json$/.test(file))!,
    );
  }
  const onDisk = async () => readFile(await campaignFile(), "utf8");

  // The block ends the first launch before the second begins, so what is found afterwards can have
  // come from disk alone.
  {
    await using tavro = await launchTavro(options);
    const { page } = tavro;
    await resizeWindow(page, { width: 1440, height: 900 });
    const { box, press, goTo, see, enter, pick } = hands(page);
    await page.getByRole("button", { name: /^Play/ }).click();
    await page.getByRole("link", { name: "Campaigns" }).click();
    await press("New campaign");
    await enter("Name", "The Eleven Days");

    await goTo("Players");
    await enter("New player", "Ruth");
    await pick("Character entry", "Tamsin Reed");
    await enter("New player", "Tomas");
    await enter("New group", "Scouts");
    await page.getByRole("checkbox", { name: "Ruth" }).check();
    await see("Scouts: Ruth.");
    // In a narrow window the list lies over the work, and makes way when the keyboard gets there.
    await resizeWindow(page, { width: 1200, height: 900 });
    await press("Show the list");
    await page.getByLabel("New group").press("Tab");
    await page.keyboard.press("Tab");
    await page.getByRole("complementary", { name: "Roster" }).waitFor({ state: "hidden" });
    await resizeWindow(page, { width: 1440, height: 900 });

    await goTo("Who sees what");
    await press(/^Scouts/);
    // Granted to the group, not to Ruth: she receives it as a member of Scouts, while Tomas, who
    // is in no group, must not.
    await pick("Grant an entry", "Sundry Gate");
    await press("Give it");
    await press(/^Ruth/);
    const received = page.getByRole("article", { name: "Sundry Gate" });
    // The link to the hidden Corvin has to turn into "someone", without his name.
    expect(await received.locator("p").innerText()).toBe("A toll bridge, kept by someone.");
    await press("See it as Ruth does");
    await page
      .getByRole("dialog")
      .getByRole("link", { name: /Sundry Gate/ })
      .click();
    // Wait for the entry to be open first; a dialog still loading would pass the check for absent
    // words.
    await page.getByRole("dialog").getByRole("link", { name: "All you know" }).waitFor();
    expect(await page.getByRole("dialog").innerText()).not.toMatch(/eel|Corvin/);
    await page.keyboard.press("Escape");
    await press(/^Tomas/);
    await received.waitFor({ state: "detached" });

    await goTo("Maps");
    await press("Make a map");
    await enter("Name", "Sundry Gate");
    // The first word is the tool, the rest are the keys pressed on the board. Enter acts at the
    // board's cursor, and the wall needs two of them, one for each end.
    for (const [tool, ...keys] of [
      ["Uncover", "Enter"],
      ["Token", "Enter"],
      ["Wall", "Enter", "Shift+ArrowDown", "Enter"],
    ]) {
      await press(tool!);
      await page.getByRole("application").focus();
      for (const key of keys) await page.keyboard.press(key);
    }
    await see("1 wall on the board.");

    await goTo("Scene");
    await press("Make a Scene");
    await page.getByLabel("Scene title").fill("Toll at the gate");

    await goTo("Sessions");
    // As many people press every button; the second press must not end it.
    await page.getByRole("button", { name: "Start session" }).dblclick();
    await press("Set the date…");
    await enter("Year", "1046");
    await enter("Note what happened", "They argued about the toll.");
    // Left without Enter, so it stays a draft; the second launch looks for it in the same box.
    await box("Note what happened").fill("Then a horn");
    await goTo("Quests");
    await page.getByLabel("Add a quest").selectOption({ label: "The Ninth Bell" });
    await page.getByRole("checkbox", { name: "Cross the bridge" }).check();

    await goTo("Encounters");
    await press("Prepare an encounter");
    await box("Name of the encounter").fill("Toll");
    await press("Add the party");
    await enter("New combatant", "Wader");
    // Two of them are told apart by number, as Wader 1 and Wader 2.
    await enter("How many", "2");
    await enter("Max HP", "18");
    await enter("New loot", "Toll-book");
    await press("Start the fight");
    await enter("Initiative for Wader 2", "19");
    await press("Sort by initiative");
    // From here on by the keyboard alone.
    await box("Initiative for Wader 1").focus();
    await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
    // Typed as a change, not as a new value: 18 - 11 = 7. The -9 that follows exceeds the 7 left
    // and puts Wader 1 down, which the session log reports after the restart.
    await page.keyboard.type("-11\n");
    await see("Wader 1: 18 → 7 HP");
    await page.keyboard.type("-9\n");
    await page.getByRole("button", { name: "Next turn →" }).focus();
    // Six turns must carry the fight from round 1 into round 3.
    for (let turn = 0; turn < 6; turn += 1) await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: "Round 3" }).waitFor();
    await press("GM screen");
    await enter("Title of a new card", "Tides");
    await press("Close the GM screen");
    // Tides is the last change made, so the app may be closed once the file contains it.
    await expect.poll(onDisk).toContain("Tides");
  }

  await using tavro = await launchTavro(options);
  const { page } = tavro;
  await resizeWindow(page, { width: 1440, height: 900 });
  const { press, goTo, see, box, enter, fromMenu } = hands(page);
  await page.evaluate(() => void (location.hash = "#/campaign"));
  await press("The Eleven Days");
  await goTo("Encounters");
  await page.getByRole("heading", { name: "Round 3" }).waitFor();
  await press("End fight…");
  await press("End the fight");
  await press("Give Toll-book");
  await enter("XP each", "1,200");
  await goTo("Sessions");
  // Covers a note typed by hand and lines that the fight, the gift and the award wrote into the
  // session by themselves.
  for (const line of [
    "They argued about the toll.",
    "Round 1: Wader 1 down.",
    "Gave Toll-book to the party.",
    "Awarded 1,200 XP to the party.",
  ]) {
    await see(line);
  }
  await expect.poll(() => box("Note what happened").inputValue()).toBe("Then a horn");
  await expect.poll(onDisk).toContain("Awarded");
  // The map holds one wall, one token and one uncovered region, as laid by keyboard in the first
  // launch.
  expect(JSON.parse(await onDisk())).toMatchObject({
    campaign: {
      sceneDeck: { scenes: [{ title: "Toll at the gate" }] },
      maps: [{ walls: [{}], tokens: [{}], fog: { revealed: [{}] } }],
      worldClock: { now: { year: 1046 } },
    },
  });

  // Another program writes the file: Tavro stops saving, and says so.
  const theirs = (await onDisk()).replace("The Eleven Days", "The Twelve Days");
  // Nothing tells the app of this. The note entered next gives it something to save, and that is
  // when the conflict shows.
  await writeFile(await campaignFile(), theirs);
  await enter("Note what happened", "Too late.");
  await press("Load the file");
  await page.getByTestId("app-dialog-ok").click();
  await page.getByRole("heading", { name: "The Twelve Days" }).waitFor();

  await fromMenu("Export…");
  await see("Campaign exported");
  await page.getByTestId("app-dialog-ok").click();
  // The export folder bears the new name, so the export follows the file that was loaded.
  expect(await readdir(join(exports, "The Twelve Days (Tavro campaign)"))).toContain(
    "halvek-campaign-export.json",
  );

  await fromMenu("Delete this campaign…");
  await press("Move to the Bin");
  await see("No campaigns yet");
  await page.getByTestId("bin-toast-undo").click();
  await press("The Twelve Days");
  // Byte for byte the other program's text: the late note never reached the file, and neither the
  // export nor the trip to the Bin and back altered it.
  expect(await onDisk()).toBe(theirs);
});
