/*
 * Two evenings are played out in the window on real files in a temporary folder. The first goes
 * from the agreement through a new world and a discarded sentence to a second start; the second
 * goes from one existing world to another and saves on the way. What decides is the file on disk.
 * Closing takes two steps, pressClose and then answerBox, and after an answer that lets the window
 * go, "ended" must come to 0.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-evening-"))));
// The retries, each waiting 50 ms longer than the one before, cover files that are still in use
// when the test ends.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

const bodyOf = (page: Page) => page.getByRole("textbox", { name: "Body" });

async function writeAtEnd(page: Page, words: string): Promise<void> {
  await bodyOf(page).click();
  // The click may land anywhere in the text, so the cursor is sent to the end. No space is added,
  // which is why callers begin their words with one.
  await page.keyboard.press("Control+End");
  await page.keyboard.type(words);
}

async function writeHarbourWorld(world: string): Promise<void> {
  await mkdir(join(world, "places"), { recursive: true });
  // Only one of the three names contains "bells", so a search for it has to narrow the list to a
  // single card.
  for (const [id, name] of [
    ["saltmarsh", "Saltmarsh"],
    ["harbour", "Harbour of Bells"],
    ["lighthouse", "The Lighthouse"],
  ]) {
    await writeFile(join(world, "places", `${id}.md`), `---\nid: ${id}\nname: ${name}\n---\nIt is old.\n`);
  }
}

test("a first evening: accept, make a world, write, choose a theme, and let the last words go", async () => {
  const dataFolder = join(folder, "data");
  const worlds = join(folder, "Worlds");
  await mkdir(dataFolder);
  await mkdir(worlds);
  const file = join(worlds, "The Tessmark", "places", "low-bridge.md");
  // The block ends the first window's scope, so it is disposed of before another starts on the
  // same data folder.
  {
    await using tavro = await launchTavro({
      dataFolder,
      env: { HALVEK_DISABLE_EULA_GATE: "0", DEVADIDOV_FOLDER_CHOOSER_STUB: worlds },
    });
    const { page } = tavro;
    await page.getByTestId("agreement-accept").click();
    await page.getByRole("button", { name: "Make a new world" }).click();
    await page.getByTestId("new-world-name").fill("The Tessmark");
    await page.getByTestId("new-world-tour").uncheck();
    await page.getByTestId("new-world-confirm").click();

    await page.getByTestId("sidebar").waitFor();
    await page.keyboard.press("Control+n");
    await page.getByTestId("new-entry-type").click();
    await page.getByRole("option", { name: "Place", exact: true }).click();
    // The name goes in through the keyboard, so its field must have the focus before the first
    // letter.
    await page.locator("[data-testid=new-entry-name]:focus").waitFor();
    await page.keyboard.type("Low Bridge");
    await page.keyboard.press("Enter");
    await writeAtEnd(page, "The river goes under it.");
    await page.keyboard.press("Control+s");
    await expect.poll(() => readFile(file, "utf8")).toContain("The river goes under it.");

    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("radio", { name: "Frostwell theme, light" }).click();
    await page.goBack();
    await writeAtEnd(page, " Nobody wants this.");
    await tavro.pressClose();
    await tavro.answerBox("Keep editing");
    // These words show that the editor still takes text after the closing was called off. They are
    // thrown away together with the sentence before them.
    await writeAtEnd(page, " Really.");
    await tavro.pressClose();
    await tavro.answerBox("Discard");
    expect(await tavro.ended).toBe(0);
  }
  expect(await readFile(file, "utf8")).not.toContain("Nobody");

  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await page.getByRole("link", { name: /Low Bridge/ }).click();
  await page.getByText("The river goes under it.").waitFor();
  // The theme was chosen before the unsaved words were discarded, and has to outlast both that and
  // the restart.
  expect(await page.locator("html").getAttribute("data-theme")).toBe("frostwell");
  await page.getByTestId("entry-mode-edit").click();
  await writeAtEnd(page, " Slowly.");
  await page.keyboard.press("Control+s");
  // The two sentences must follow each other directly, with nothing of the discarded text between
  // them.
  await expect.poll(() => readFile(file, "utf8")).toContain("The river goes under it. Slowly.");
  // What was let go is not offered again.
  expect(await page.getByTestId("entry-recovery").count()).toBe(0);
});

test("an evening in older worlds: nothing typed is lost on the way to the next one, or out", async () => {
  const first = join(folder, "First");
  const second = join(folder, "Second");
  // Both worlds hold the same entries under the same ids, so words saved into the wrong world
  // would show up in the checks of the files.
  await writeHarbourWorld(first);
  await writeHarbourWorld(second);
  const harbourIn = (world: string) => readFile(join(world, "places", "harbour.md"), "utf8");

  // The stubbed folder chooser answers with the first path when first asked, and with the second
  // the next time.
  await using tavro = await launchTavro({ env: { DEVADIDOV_FOLDER_CHOOSER_STUB: `${first},${second}` } });
  const { page } = tavro;
  const openHarbour = async () => {
    await page.getByTestId("browser-search").fill("bells");
    // Waiting for a single card makes sure that the search has taken effect before the click.
    await expect.poll(() => page.locator(".hvk-card").count()).toBe(1);
    await page.getByRole("link", { name: /Harbour of Bells/ }).click();
  };
  await page.getByRole("button", { name: "Open a world I already have" }).click();
  await openHarbour();
  await page.getByTestId("entry-mode-edit").click();
  await writeAtEnd(page, " First.");

  await page.getByTestId("world-menu").click();
  await page.getByRole("menuitem", { name: "Open a world" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Save" }).click();
  // Until the menu names the second world, the search below could still run in the first.
  await expect.poll(() => page.getByTestId("world-menu").innerText()).toContain("Second");
  expect(await harbourIn(first)).toContain("It is old. First.");

  await openHarbour();
  // The form is already open here without a press on the edit button, as the first world was left
  // while editing.
  await writeAtEnd(page, " Second.");
  await tavro.pressClose();
  await tavro.answerBox("Save");
  expect(await tavro.ended).toBe(0);
  expect(await harbourIn(second)).toContain("It is old. Second.");
  expect(await harbourIn(first)).not.toContain("Second");
});
