import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/shell/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-types-"))));
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

async function openPlaceType(page: Page): Promise<void> {
  await page.getByRole("link", { name: "Entry types" }).click();
  await page.getByRole("link", { name: "Place", exact: true }).click();
}

async function addTextField(page: Page, name: string): Promise<void> {
  await page.getByTestId("schema-add-field").press("Enter");
  await page.getByRole("menuitem", { name: "Text", exact: true }).press("Enter");
  // The keyboard is in the name of the new field.
  await page.getByRole("textbox", { name: "Name" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.type(name);
  await saveType(page);
}

async function saveType(page: Page): Promise<void> {
  await page.getByTestId("schema-save").click();
  await page.getByTestId("schema-status").getByText("Saved ✓").waitFor();
}

async function openMill(page: Page): Promise<void> {
  await page.getByRole("link", { name: "All entries" }).click();
  await page.getByRole("link", { name: /Old Mill/ }).click();
}

test("a field comes into the form, and what was written in it outlives the field", async () => {
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  const file = join(world, "places", "old-mill.md");
  await mkdir(join(world, "places"), { recursive: true });
  await mkdir(dataFolder);
  await writeFile(file, "---\nid: old-mill\nname: Old Mill\n---\nIt turns.\n");
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;

  await openPlaceType(page);
  await addTextField(page, "Smell");
  await openMill(page);
  await page.getByTestId("entry-mode-edit").click();
  await page.getByRole("button", { name: /Smell/ }).click();
  await page.getByRole("textbox", { name: "Smell" }).fill("Wet flour");
  await page.keyboard.press("Control+s");
  await expect.poll(() => readFile(file, "utf8")).toContain("smell: Wet flour");
  const written = await readFile(file, "utf8");

  await openPlaceType(page);
  await page.getByRole("button", { name: "Delete field Smell" }).press("Enter");
  await page.getByRole("button", { name: "Delete field", exact: true }).click();
  await saveType(page);
  expect(await readFile(join(world, "_schemas", "place.yaml"), "utf8")).not.toContain("smell");
  expect(await readFile(file, "utf8")).toBe(written);
  await openMill(page);
  await page.getByText("Wet flour").waitFor();

  // The same field again finds what was its own.
  await openPlaceType(page);
  await addTextField(page, "Smell");
  await openMill(page);
  expect(await page.getByRole("textbox", { name: "Smell" }).inputValue()).toBe("Wet flour");
});
