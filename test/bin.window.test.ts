import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/shell/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-bin-"))));
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

test("an entry goes to the Bin from the library and from its page, comes back by Undo and from the Bin, and is gone only when told so", async () => {
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  const file = join(world, "places", "old-mill.md");
  const text = "---\nid: old-mill\nname: Old Mill\nmade_by_hand: yes, quite\n---\nIt turns.\n";
  await mkdir(join(world, "places"), { recursive: true });
  await mkdir(dataFolder);
  await writeFile(file, text);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  const content = () => readFile(file, "utf8").catch(() => null);

  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  const card = page.locator('[data-key="place|old-mill"]');
  const removeInLibrary = async () => {
    await card.press("Delete");
    await page.getByRole("button", { name: "Move to Bin" }).click();
  };

  await removeInLibrary();
  await page.getByText("“Old Mill” is in the Bin.").waitFor();
  expect(await content()).toBeNull();
  await page.getByTestId("bin-toast-undo").click();
  await card.waitFor();
  expect(await content()).toBe(text);

  await removeInLibrary();
  await page.getByTestId("bin-toast-open").click();
  await page.getByRole("button", { name: "Restore Old Mill" }).click();
  await page.getByTestId("bin-nothing").waitFor();
  expect(await content()).toBe(text);

  await page.getByRole("link", { name: "Open it" }).click();
  await page.getByRole("heading", { name: "Old Mill" }).waitFor();
  await page.getByTestId("entry-mode-edit").click();
  await page.getByTestId("generic-entry-delete").click();
  await page.getByRole("link", { name: "Bin" }).click();
  await page.getByTestId("bin-purge").click();
  await page.getByRole("button", { name: "Delete permanently", exact: true }).click();
  await page.getByTestId("bin-nothing").waitFor();
  expect(await content()).toBeNull();
});
