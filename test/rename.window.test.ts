/*
 * Renames an entry's file in the window and checks that whatever points to it follows: its own
 * text, another entry's field and body, a relationship, and an edit that was never saved. Two runs
 * share one world: the first is killed with unsaved words, the second renames and then restores
 * them.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("an entry gets another file name, and every link to it follows, also in changes that were never saved", async () => {
  await using home = await worldOnDisk({
    "places/mill.md": "---\nid: mill\nname: Old Mill\n---\nNobody lives in [[mill]].\n",
    "characters/ann.md":
      "---\nid: ann\nname: Ann\nhome: '[[mill]]'\n---\nShe grew up at [[mill|the mill]].\n",
    "relationships/e1.yaml":
      "id: e1\nfrom_entry_id: ann\nto_entry_id: mill\ntype: owns\nscore: 1\ncreated_at: '2026-01-01T00:00:00.000Z'\nupdated_at: '2026-01-01T00:00:00.000Z'\n",
  });

  const open = (page: Page, id: string) =>
    page.evaluate((entry) => (location.hash = `#/entries/${entry}`), id);
  const text = ".editing-body [contenteditable=true]";
  // The block ends the first run before the second one opens the same world.
  {
    await using before = await launchTavro(home);
    await open(before.page, "ann");
    await before.page.getByTestId("entry-mode-edit").click();
    await before.page.locator(text).click();
    await before.page.keyboard.press("Control+End");
    await before.page.keyboard.type(" And she left.");
    // Gives the unsaved words time to be put aside, as the kill leaves no chance for it.
    await before.page.waitForTimeout(1500);
    await before.kill();
  }

  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await open(page, "mill");
  await page.getByTestId("entry-mode-edit").click();
  await page.getByTestId("file-name-change").click();
  await expect.poll(() => page.getByTestId("rename-name").inputValue()).toBe("old-mill");
  // Ann's `home` and the link in her text.
  await page.getByTestId("rename-preview").getByText("2 links follow in 1 entry").waitFor();
  await page.getByTestId("rename-apply").click();

  // The two of Ann's, the mill's link to itself and the relationship's `to_entry_id` make 4.
  await page.getByTestId("file-name-notice").getByText("4 links follow it").waitFor();
  expect(page.url()).toContain("#/entries/old-mill");
  expect(await readdir(join(home.world, "places"))).toEqual(["old-mill.md"]);
  expect(await home.read("places/old-mill.md")).toContain("Nobody lives in [[old-mill]].");
  // `[^]` also matches line breaks, and the label "the mill" has to stay as it was.
  expect(await home.read("characters/ann.md")).toMatch(
    /home: .*\[\[old-mill\]\][^]*\[\[old-mill\|the mill\]\]/,
  );
  expect(await home.read("relationships/e1.yaml")).toContain("to_entry_id: old-mill");

  await open(page, "ann");
  await page.getByRole("button", { name: "Restore changes" }).click();
  await page.locator(text).getByText("And she left.").waitFor();
  await page.keyboard.press("Control+s");
  // The words were put aside while the link still said `mill`; saving them must not bring the old
  // name back.
  await expect.poll(() => home.read("characters/ann.md")).toContain("[[old-mill|the mill]]. And she left.");
});
