/*
 * Takes a world without identities or history through the steps that must come first, turns its
 * history on, and then makes a series of different changes in the window. After each one
 * `recorded` checks that the journal agrees with the files and has grown by exactly one set, so a
 * save that makes two sets, or none, fails at its own step. At the end the activity page and the
 * exported CSV must tell the same story.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { lineageActivationStatus } from "../core/history/activation/turn-on-history.ts";
import { compareWithJournal } from "../core/history/journal/revision-catch-up.ts";
import { drop } from "./drop-files.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * One membership written on both sides, with Ann and with the guild. The migration must count it
 * as 1 tenure, not 2.
 */
const OLD_WORLD = {
  "characters/ann.md":
    "---\nid: ann\nname: Ann\nfaction_memberships:\n  - faction: '[[guild]]'\n    role: Warden\n---\n",
  "characters/bo.md": "---\nid: bo\nname: Bo\n---\n",
  "factions/guild.md":
    "---\nid: guild\nname: Salt Guild\nmembers:\n  - character: '[[ann]]'\n    role: Warden\n---\n",
};

test("an old world is migrated and switched on, and then every save is one line of its activity", async () => {
  await using home = await worldOnDisk(OLD_WORLD);
  const csv = join(home.folder, "activity.csv");
  const picture = join(home.folder, "crest.svg");
  await writeFile(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>');
  // The variable gives the export its target, the file that is read back at the end.
  await using tavro = await launchTavro({ ...home, env: { DEVADIDOV_ACTIVITY_EXPORT_DEFAULT_PATH: csv } });
  const { page } = tavro;
  const go = (route: string) => page.evaluate((next) => void (location.hash = next), route);
  const press = (testId: string) => page.getByTestId(testId).first().click();
  await page.waitForSelector(".hvk-main");

  await go("/settings?topic=world");
  await press("world-identity-adopt");
  await press("object-identities-check");
  await page.getByTestId("object-identities-plan").getByText("3 entries").waitFor();
  await press("object-identities-run");
  await page.getByTestId("object-identities-result").getByText("given an identity").waitFor();
  // Identities alone are not enough: the button stays disabled while the memberships are still in
  // their old form.
  expect(await page.getByTestId("revision-history-turn-on").isDisabled()).toBe(true);

  await go("/faction-tree");
  await page.getByTestId("faction-migration-offer").waitFor();
  await press("faction-migration-offer");
  await page.getByTestId("faction-migration-agree").check();
  await press("faction-migration-run");
  await page.getByText("Migrated 1 tenure into 1 role across 1 faction file.").waitFor();

  await go("/settings?topic=world");
  await press("revision-history-turn-on");
  await press("app-dialog-ok");
  await page.getByText("World history is on").waitFor();
  const status = await lineageActivationStatus(home.world);
  let sets = 0;
  // Call it exactly once after each change, since it raises the expected number itself. It polls
  // because the files and the journal are written some time after the click.
  const recorded = async () => {
    sets += 1;
    const compare = () => compareWithJournal(home.world, status.state === "on" ? status.worldUid : "");
    await expect.poll(compare).toEqual({ status: "in-sync", committed_sets: sets });
  };

  await page.getByTestId("settings-world-profile").getByRole("radio").last().click();
  await press("world-profile-save");
  await recorded();

  await page.keyboard.press("Control+n");
  await page.getByTestId("new-entry-type").selectOption("place");
  await page.getByTestId("new-entry-name").fill("Mill");
  await press("new-entry-confirm");
  await recorded();
  await page.getByTestId("generic-entry-name").fill("Old Mill");
  await page.keyboard.press("Control+s");
  await recorded();
  await press("file-name-change");
  await press("rename-apply");
  await recorded();
  // The entry is reached under its new name from here on, so the deletion waits until the rename
  // has been reported.
  await page.getByTestId("file-name-notice").waitFor();
  await press("generic-entry-delete");
  await press("app-dialog-ok");
  await recorded();
  await press("bin-toast-undo");
  await recorded();

  // Entries open for editing from here on, as the last one was left.
  await go("/entries/ann");
  await press("add-relationship-open");
  await page.getByTestId("add-relationship-target").fill("bo");
  await page.getByRole("option", { name: "bo" }).click();
  await page.getByTestId("add-relationship-type").selectOption("vassal");
  // Two files are written, one for each side, and yet it must be a single set.
  await press("add-relationship-save");
  await recorded();

  await go("/schemas");
  await page.getByRole("link", { name: "Place", exact: true }).click();
  await press("schema-add-field");
  await page.getByRole("menuitem", { name: "Text", exact: true }).click();
  // Other boxes may be called "Name" too; the one of the field just added is the one that has the
  // focus.
  await page.getByRole("textbox", { name: "Name" }).and(page.locator(":focus")).fill("Smell");
  await press("schema-save");
  await recorded();
  // The journal can be ahead of the page, so the next route waits until the page knows that it has
  // saved.
  await page.getByTestId("schema-status").getByText("Saved ✓").waitFor();

  await go("/calendars/gregorian");
  await page.getByRole("textbox", { name: "Description" }).fill("Ours.");
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await recorded();
  // Saving leads back to the list of calendars by itself. Going on before that could let this late
  // move override the next route.
  await page.waitForURL(/#\/calendars$/);

  await go("/entries/bo");
  // The drop saves the picture and its entry at once as one set, while the link in Bo's text stays
  // unsaved and makes a set of its own with Control+s.
  await drop(page, page.getByRole("textbox", { name: "Body" }), [picture]);
  await recorded();
  await page.getByText("Unsaved changes").waitFor();
  await page.keyboard.press("Control+s");
  await recorded();
  await page.getByTestId("generic-entry-status").getByText("Saved ✓").waitFor();

  await go("/activity");
  await press("activity-export");
  await page.getByText(`Saved ${sets} changes to`).waitFor();
  // Column numbers count from 1: the third holds the action, the fourth what it was done to.
  const cells = (column: number) => page.locator(`tbody td:nth-child(${column})`).allTextContents();
  const [actions, objects] = [await cells(3), await cells(4)];
  const lines = actions.map((action, row) => `${action},${objects[row]}`);
  // The page lists the newest change first, so the rows are turned round to read in the order of
  // the steps above. Eleven calls of `recorded` make eleven rows.
  expect(lines.toReversed()).toEqual([
    "Added,World settings (world profile)",
    "Added,Mill",
    "Changed,Mill",
    "Renamed,Mill → Old mill",
    "Moved to the Bin,Old mill",
    "Restored from the Bin,Old Mill",
    "Added,A relationship",
    "Changed,Entry type “Place”",
    "Changed,Calendar “Gregorian”",
    "Added,Picture “crest.svg”; Crest",
    "Changed,Bo",
  ]);
  // The first line holds the column names and is dropped.
  const exported = (await readFile(csv, "utf8")).trimEnd().split("\r\n").slice(1);
  // What follows the column "You" is the action and its object, so a line ending in
  // ",You,Added,Mill" gives "Added,Mill". The file keeps the page's order.
  expect(exported.map((line) => line.split(",You,")[1])).toEqual(lines);
});
