/*
 * Drives the table of characters through an app window and checks the outcome mostly in the
 * Markdown files. Before a test, a fresh world and data folder are written, with a settings file
 * that leads the app to that world. openTable then brings the table up with the keyboard in it. A
 * save can land some time after the key or click, so file contents are polled. Steps within a test
 * build on each other: the current cell, the selection and the added column carry over.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
let dataFolder: string;
let world: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-data-table-"));
  [world, dataFolder] = [join(folder, "world"), join(folder, "data")];
  for (const name of ["characters", "places"]) await mkdir(join(world, name), { recursive: true });
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  await writeFile(join(world, "places/holm.md"), "---\nname: Holm\n---\n");
  // By id the rows run ann, bo, cy; by birth they would run bo, cy, ann. The tests count on the
  // first order when one ArrowDown leads from ann to bo.
  for (const [id, born] of [
    ["ann", "1150-02-03"],
    ["bo", "1120-01-01"],
    ["cy", "1130-01-01"],
  ]) {
    await writeFile(
      join(world, `characters/${id}.md`),
      `---\nname: ${id}\nborn: ${born}\n---\nStory of ${id}.\n`,
    );
  }
});
// Retries up to 20 times, as a file can still be held for a moment after the app closes.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

const character = (id: string): Promise<string> => readFile(join(world, `characters/${id}.md`), "utf8");

async function openTable(page: import("playwright-core").Page): Promise<void> {
  await page.waitForSelector(".hvk-main");
  await page.evaluate(() => void (location.hash = "#/data-table"));
  await page.getByTestId("data-table-type-character").click();
  // The click before this was on the type button; the table needs the focus itself for key presses
  // to reach it.
  await page.getByTestId("data-table").focus();
}

/** Presses one key after the other. */
async function press(page: import("playwright-core").Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test("cells are filled, sorted, set together and taken back with the keyboard alone", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await openTable(page);
  const editor = page.getByTestId("cell-editor");

  // Species, cultures, divinity, status, born.
  await press(page, ...Array.from({ length: 5 }, () => "ArrowRight"), "Enter");
  // Typed keys go to whatever has the focus, so typing must wait until the editor is there.
  await editor.waitFor();
  await page.keyboard.type("1140-05-06");
  await press(page, "Enter");
  await expect.poll(() => character("ann")).toMatch(/born: .?1140-05-06/);
  expect(await character("ann")).toContain("Story of ann.");
  // Control+z has to reach the table; an editor still open could take it as an undo of typed text.
  await editor.waitFor({ state: "detached" });

  await press(page, "Control+z");
  await expect.poll(() => character("ann")).toMatch(/born: .?1150-02-03/);

  // To the place of birth, which is a link.
  await page.getByTestId("data-table-columns").click();
  await page.getByTestId("column-search").fill("birthpl");
  await page.getByTestId("column-birthplace").click();
  await press(page, "Escape");
  // The list of columns hands the keyboard back to its button, a moment after it has closed.
  await page.locator('[data-testid="data-table-columns"]:focus').waitFor();
  await page.getByTestId("data-table").focus();
  await press(page, "End", "Enter");
  await editor.waitFor();
  await page.keyboard.type("hol");
  // Enter takes the suggestion for "hol", and Control+Enter saves the cell, which puts [[holm]]
  // into the file.
  await press(page, "Enter", "Control+Enter");
  await expect.poll(() => character("ann")).toContain("[[holm]]");
  await editor.waitFor({ state: "detached" });

  await press(page, "Home", " ", "ArrowDown", " ");
  await page.getByTestId("data-table-bulk-set").click();
  await page.getByTestId("bulk-set-field").selectOption("status");
  expect(await page.getByTestId("bulk-set-apply").isDisabled()).toBe(true);
  await page.getByLabel("Status").selectOption("missing");
  await page.getByTestId("bulk-set-apply").click();
  // Just ann and bo were marked, so cy is read too and must stay without a status.
  await expect
    .poll(async () => [await character("ann"), await character("bo"), await character("cy")])
    .toEqual([
      expect.stringContaining("status: missing"),
      expect.stringContaining("status: missing"),
      expect.not.stringContaining("status"),
    ]);
});

test("a cell whose file was changed elsewhere keeps what was typed until it is saved", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await openTable(page);
  const text = await character("bo");
  // Changes the body alone, behind the open table. The save at the end must keep this sentence and
  // still bring in the new birth date.
  await writeFile(join(world, "characters/bo.md"), text.replace("Story of bo.", "Written elsewhere."));

  const row = page.locator('[data-row="bo"]');
  await row.locator('[data-column="born"]').click();
  const field = page.getByTestId("cell-editor").getByRole("textbox");
  await field.fill("1160-01-01");
  // The next cell does not open over words that are not saved.
  await page.locator('[data-row="ann"] [data-column="born"]').click();
  await page.getByTestId("cell-editor-obstacle").getByText("Nothing was saved").waitFor();
  expect(await field.inputValue()).toBe("1160-01-01");

  // Reading the newer version clears the obstacle but not the typed date: 1160-01-01 is what the
  // save then writes.
  await page.getByRole("button", { name: "Read the newer version" }).click();
  await page.getByTestId("cell-editor-obstacle").waitFor({ state: "detached" });
  await page.getByTestId("cell-editor-save").click();
  await expect.poll(() => character("bo")).toMatch(/born: .?1160-01-01/);
  expect(await character("bo")).toContain("Written elsewhere.");
});

test("selected rows go to the Bin and come back", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await openTable(page);
  await press(page, " ", "ArrowDown", "Shift+ ");
  await page.getByTestId("data-table-remove").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Move to Bin" }).click();
  await page.getByText("2 characters moved to the Bin.").waitFor();
  // Three rows less the two selected leaves one; taking it back gives three again.
  await expect.poll(() => page.locator("[data-row]").count()).toBe(1);
  await page.getByTestId("bin-toast-undo").click();
  await expect.poll(() => page.locator("[data-row]").count()).toBe(3);
});
