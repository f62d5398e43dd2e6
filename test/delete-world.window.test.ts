/*
 * Covers two ways for a world to leave the list of recent worlds: removal, which leaves its folder
 * alone, and deletion, which takes the folder away. Vale is opened through the settings file and
 * Old Vale is listed through the recent folders file, so one run deals with an open world and a
 * closed one.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { RECENT_FOLDERS_FILENAME } from "../core/world/recent-folders.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-delete-"))));
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

test("a world leaves the list with its files in place, and another goes to the system's trash", async () => {
  const dataFolder = join(folder, "data");
  const worlds = ["Vale", "Old Vale"].map((name) => join(folder, name));
  for (const world of worlds) {
    await mkdir(join(world, "places"), { recursive: true });
    await writeFile(join(world, "places", "mill.md"), "---\nid: mill\nname: Mill\n---\n");
  }
  const [vale, oldVale] = worlds;
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: vale }));
  const opened_at = "2026-01-01T00:00:00.000Z";
  await writeFile(join(dataFolder, RECENT_FOLDERS_FILENAME), JSON.stringify([{ path: oldVale, opened_at }]));

  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  // Callers pass the full path. The filter looks for a part of the text, so the bare name "Vale"
  // would also find the row of Old Vale.
  const row = (world: string) => page.getByTestId("change-folder-row").filter({ hasText: world });
  await page.getByTestId("world-menu").click();
  await page.getByRole("menuitem", { name: "Recent worlds" }).click();

  await row(oldVale!).click();
  await page.getByTestId("change-folder-remove").click();
  await page.getByTestId("app-dialog-ok").click();
  await row(oldVale!).waitFor({ state: "detached" });
  expect(await readdir(oldVale!)).toContain("places");

  await row(vale!).click();
  await page.getByTestId("change-folder-delete").click();
  await page.getByText("This world is open. Tavro will close it first.").waitFor();
  await page.getByTestId("app-dialog-cancel").click();
  // Cancelling must leave the open world's files in place. The row stays selected, so delete can
  // be pressed again straight away.
  expect(await readdir(vale!)).toContain("places");

  await page.getByTestId("change-folder-delete").click();
  await page.getByTestId("app-dialog-ok").click();
  await page.getByTestId("welcome-screen").waitFor();
  // readdir gives whole names, so the "Old Vale" that remains does not count as "Vale".
  expect(await readdir(folder)).not.toContain("Vale");
  expect(tavro.output()).toContain(`delete world ${vale}: deleted`);
});
