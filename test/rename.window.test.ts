import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/shell/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-rename-"))));
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

test("an entry gets another file name, and every link to it follows, also in changes that were never saved", async () => {
  const world = join(folder, "world");
  const dataFolder = join(folder, "data");
  const files: Record<string, string> = {
    "places/mill.md": "---\nid: mill\nname: Old Mill\n---\nNobody lives in [[mill]].\n",
    "characters/ann.md":
      "---\nid: ann\nname: Ann\nhome: '[[mill]]'\n---\nShe grew up at [[mill|the mill]].\n",
    "relationships/e1.yaml":
      "id: e1\nfrom_entry_id: ann\nto_entry_id: mill\ntype: owns\nscore: 1\ncreated_at: '2026-01-01T00:00:00.000Z'\nupdated_at: '2026-01-01T00:00:00.000Z'\n",
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(world, path)), { recursive: true });
    await writeFile(join(world, path), text);
  }
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  const content = (path: string) => readFile(join(world, path), "utf8");

  const open = (page: Page, id: string) =>
    page.evaluate((entry) => (location.hash = `#/entries/${entry}`), id);
  const text = ".editing-body [contenteditable=true]";
  {
    await using before = await launchTavro({ dataFolder });
    await open(before.page, "ann");
    await before.page.getByTestId("entry-mode-edit").click();
    await before.page.locator(text).click();
    await before.page.keyboard.press("Control+End");
    await before.page.keyboard.type(" And she left.");
    await before.page.waitForTimeout(1500);
    await before.kill();
  }

  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await open(page, "mill");
  await page.getByTestId("entry-mode-edit").click();
  await page.getByTestId("file-name-change").click();
  await expect.poll(() => page.getByTestId("rename-name").inputValue()).toBe("old-mill");
  await page.getByTestId("rename-preview").getByText("2 links follow in 1 entry").waitFor();
  await page.getByTestId("rename-apply").click();

  await page.getByTestId("file-name-notice").getByText("4 links follow it").waitFor();
  expect(page.url()).toContain("#/entries/old-mill");
  expect(await readdir(join(world, "places"))).toEqual(["old-mill.md"]);
  expect(await content("places/old-mill.md")).toContain("Nobody lives in [[old-mill]].");
  expect(await content("characters/ann.md")).toMatch(
    /home: .*\[\[old-mill\]\][^]*\[\[old-mill\|the mill\]\]/,
  );
  expect(await content("relationships/e1.yaml")).toContain("to_entry_id: old-mill");

  await open(page, "ann");
  await page.getByRole("button", { name: "Restore changes" }).click();
  await page.locator(text).getByText("And she left.").waitFor();
  await page.keyboard.press("Control+s");
  await expect.poll(() => content("characters/ann.md")).toContain("[[old-mill|the mill]]. And she left.");
});
