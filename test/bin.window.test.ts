/*
 * Sends one entry to the Bin three times: it comes back by Undo, then by Restore, and the third
 * time it is deleted for good. The file on disk is read along the way, so the window's word alone
 * is not enough. All rounds share one window, and each begins where the last one ended.
 */
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("an entry goes to the Bin from the library and from its page, comes back by Undo and from the Bin, and is gone only when told so", async () => {
  // The odd extra field must survive too: the file is compared with this text as a whole, so one
  // rebuilt from known fields alone would fail.
  const text = "---\nid: old-mill\nname: Old Mill\nmade_by_hand: yes, quite\n---\nIt turns.\n";
  const other = "---\nid: quay\nname: Quay\n---\n";
  await using home = await worldOnDisk({ "places/old-mill.md": text, "places/quay.md": other });
  // A missing file reads as null, so that its absence can be asserted like a value.
  const content = () => home.read("places/old-mill.md").catch(() => null);

  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const card = page.locator('[data-key="place|old-mill"]');
  const removeInLibrary = async () => {
    await card.press("Delete");
    await page.getByRole("button", { name: "Move to Bin" }).click();
  };

  // Focus moves only after the dialog has closed, so callers poll this. Keeping the entry gives
  // focus back to its card; removing it passes focus to the next card, `quay`.
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset["key"]);
  await card.press("Delete");
  await page.getByRole("button", { name: "Keep" }).press("Enter");
  await expect.poll(focused).toBe("place|old-mill");

  await removeInLibrary();
  await page.getByText("“Old Mill” is in the Bin.").waitFor();
  await expect.poll(focused).toBe("place|quay");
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
  await page.getByTestId("app-dialog-ok").click();
  await page.getByRole("link", { name: "Bin", exact: true }).click();
  await page.getByTestId("bin-purge").click();
  await page.getByRole("button", { name: "Delete permanently", exact: true }).click();
  await page.getByTestId("bin-nothing").waitFor();
  expect(await content()).toBeNull();
});
