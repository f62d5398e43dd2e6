/** A right click on a wrong word, from the page through the core and back. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { attachSpellcheckContextMenu } from "../core/shell/spelling/spellcheck-menu.ts";
import { createWordJudge } from "../core/shell/spelling/spellcheck-suggestions.ts";
import { startTestDesktop } from "../runtime/testing/test-desktop.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * Without margin and padding the first word begins in the corner, and the large letters make it
 * easy to hit with fixed coordinates.
 */
const html = `<!doctype html><body style="margin: 0"><textarea style="font: 40px monospace; padding: 0">teh king</textarea>`;

test("the first suggestion takes the place of a wrong word", async () => {
  const desktop = await startTestDesktop({ html });
  try {
    const page = await desktop.open();
    const spelling = { words: async () => [], addWord: async () => true };
    attachSpellcheckContextMenu(page, { spelling, language: () => "en-GB", judge: createWordJudge() });

    // The click is an event made in the page, at a point inside "teh". It bubbles and can be
    // cancelled as a real one can, so that a listener further up may answer it with a menu of its
    // own.
    await desktop.run(page, () => {
      const field = document.querySelector("textarea");
      field?.focus();
      const place = { clientX: 30, clientY: 20, bubbles: true, cancelable: true, composed: true };
      field?.dispatchEvent(new MouseEvent("contextmenu", place));
    });
    // Each poll sends the keys again and then reads the field. Keys made by a script have no
    // effect of their own on a text field, so the word can change only through the menu: down to
    // the first row, then Enter.
    const text = () =>
      desktop.run(page, () => {
        // Nothing happens while the menu is not open yet.
        for (const key of ["ArrowDown", "Enter"]) window.dispatchEvent(new KeyboardEvent("keydown", { key }));
        return document.querySelector("textarea")?.value;
      });
    await expect.poll(text, { timeout: 10_000 }).toBe("the king");
  } finally {
    // The desktop is stopped after a failed expectation too, or it would outlive the test.
    await desktop.stop();
  }
});

test("the English chosen at a word is the one that the settings show and keep", async () => {
  await using home = await worldOnDisk({ "documents/sea.md": "---\nname: Sea\n---\nHarbour lights.\n" });
  // Starts from American English, so that the "en-GB" expected below has to come from the choice
  // in the menu.
  const env = { LC_ALL: "en_US.UTF-8" };
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env });
  const { page } = tavro;
  await page.getByTestId("home-grid").waitFor();
  await page.evaluate(() => void (location.hash = "/documents/sea"));
  const line = page.locator("[contenteditable=true] p", { hasText: "Harbour" });
  await line.click({ button: "right", position: { x: 10, y: 10 } });
  // The arrow keys must not be sent before the menu is there, or they would go to the text
  // instead.
  await page.locator("html > [popover]").waitFor();
  // Past cut, copy, paste and "select all", the offer stands last.
  for (let row = 0; row < 5; row++) await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");

  await page.evaluate(() => void (location.hash = "/settings?topic=writing"));
  await expect.poll(() => page.getByTestId("settings-spelling").inputValue()).toBe("en-GB");
  const kept = () => readFile(join(home.dataFolder, SETTINGS_FILE), "utf8");
  // Polled, because the settings page may show the choice before the file has been written.
  await expect.poll(kept).toContain('"spellLanguage": "en-GB"');
});

test("the checker knows the names of the open world, and those of no other", async () => {
  // The first name stands both as the name and among the aliases, and must be counted once. Two
  // names give 2 × 3 forms (plain and two genitives), doubled by the capitals: 12. One name gives
  // 6.
  const names = (...all: string[]) => `---\nname: ${all[0]}\naliases: [${all.join(", ")}]\n---\n`;
  await using home = await worldOnDisk({
    "characters/gimilz.md": names("Gimilz", "Zorbladine"),
    "../other/characters/gimilz.md": names("Gimilz"),
  });
  // Answers the folder chooser with the second world, which lies beside the first one.
  const env = { DEVADIDOV_FOLDER_CHOOSER_STUB: join(home.folder, "other") };
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env });
  const { page } = tavro;
  const known = () => page.evaluate(async () => (await globalThis.devadidov?.spellStatus())?.learnedCount);
  // Each with both apostrophes of its genitive, and all that in capitals.
  await expect.poll(known, { timeout: 20_000 }).toBe(12);
  await page.getByTestId("world-menu").click();
  await page.getByRole("menuitem", { name: "Open a world" }).click();
  // Falls from 12 to 6 only if the first world's names are forgotten. Were they kept, the count
  // would not go down.
  await expect.poll(known, { timeout: 20_000 }).toBe(6);
  await page.reload();
  // The count has to be seen at 0 first. Otherwise the 6 from before the reload could pass for
  // names learned again.
  await expect.poll(known, { timeout: 20_000 }).toBe(0);
  await expect.poll(known, { timeout: 20_000 }).toBe(6);
});

test("a long text is checked wherever somebody scrolls to", async () => {
  // Each of the 400 paragraphs has the wrong word three times, so wherever the view stops there is
  // something to mark.
  const text = Array.from({ length: 400 }, () => "The quiett harbour lay under the moon.".repeat(3)).join(
    "\n\n",
  );
  await using home = await worldOnDisk({ "documents/sea.md": `---\nname: Sea\n---\n${text}\n` });
  // In British English "harbour" is right, which leaves "quiett" as the word to be marked.
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: { LC_ALL: "en_GB.UTF-8" } });
  const { page } = tavro;
  await page.getByTestId("home-grid").waitFor();
  await page.evaluate(() => void (location.hash = "/documents/sea"));
  const lines = page.locator("[contenteditable=true] p");
  await lines.first().click();
  // The marks are drawn by the browser and are not elements of the page, so they are looked for as
  // red points in a picture of the text.
  const isMarked = async () => {
    const picture = await page.screenshot({ clip: { x: 240, y: 100, width: 640, height: 600 } });
    // The picture travels as base64, since an argument for the page has to be serialisable, and
    // the page's own canvas decodes it.
    const red = await page.evaluate(async (bytes) => {
      const image = await createImageBitmap(
        new Blob([Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0))]),
      );
      const pen = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
      pen.drawImage(image, 0, 0);
      const { data } = pen.getImageData(0, 0, image.width, image.height);
      // Four bytes make a point, and every fourth index is its red value. A point of (200, 0, 0)
      // counts, while white fails on green and blue. The filter keeps one byte for each red point,
      // so its length is their number.
      return data.filter(
        (value, at) => at % 4 === 0 && value > 130 && data[at + 1]! < 40 && data[at + 2]! < 40,
      ).length;
    }, picture.toString("base64"));
    // A few stray red points are not enough.
    return red > 100;
  };
  await expect.poll(isMarked, { timeout: 20_000 }).toBe(true);
  // Halfway down, far from the lines that were in view when the first marks appeared.
  await lines.nth(200).scrollIntoViewIfNeeded();
  await expect.poll(isMarked, { timeout: 20_000 }).toBe(true);
});
