/* From a key to its painted letter, in the two entries that are hardest on the editor. */
import { benchWorld, report } from "../kit.mjs";
import { writeLargeForm, writeLongText } from "../large-entries.mjs";
import { CARD, inTavro, measureTyping } from "../window.mjs";

const { root } = await benchWorld();
await writeLongText(root);
await writeLargeForm(root);

await inTavro(root, async (page) => {
  await edit(page, "long-text");
  const body = page.getByRole("textbox", { name: "Body" });
  await body.locator("p").nth(3).click();
  const longText = await measureTyping(page);
  const html = await body.innerHTML();
  await save(page);

  await edit(page, "large-form");
  await page.getByLabel(/^Field 50(?!\d)/).click();
  const largeForm = await measureTyping(page);
  await save(page);

  // The floors are measured in the same window, without the application's elements and listeners.
  await showAlone(
    page,
    `<div contenteditable style="white-space: pre-wrap; height: 90vh; overflow: auto">${html}</div>`,
  );
  await page.locator("[contenteditable] p").nth(3).click();
  reportKeys(
    "A key in a text of 200 KB",
    longText,
    await measureTyping(page),
    "same HTML, bare editable",
    1.6,
  );

  await showAlone(page, "<input>");
  await page.focus("input");
  reportKeys("A key in a form of 100 fields", largeForm, await measureTyping(page), "a bare field", 4.5);
});

async function edit(page, id) {
  await page.evaluate(() => void (location.hash = "#/"));
  await page.getByRole("link", { name: "All entries" }).click();
  await page.waitForSelector(CARD);
  await page.evaluate((entry) => void (location.hash = `#/entries/${entry}`), id);
  const button = page.getByTestId("entry-mode-edit");
  await button.or(page.getByTestId("entry-mode-read")).waitFor();
  // An entry without a text is open for writing at once.
  if (await button.isVisible()) await button.click();
}

/** Unsaved work would keep the window on this entry. */
async function save(page) {
  await page.keyboard.press("Control+s");
  await page.getByRole("status").filter({ hasText: "Saved" }).last().waitFor();
}

function showAlone(page, html) {
  return page.evaluate((content) => void (document.body.innerHTML = content), html);
}

function reportKeys(title, keys, floor, floorIs, target) {
  report(title, { value: keys.median, floor: floor.median, floorIs, target });
  report("  the slowest of twenty", { value: keys.slowest5Percent, floor: floor.slowest5Percent, floorIs });
  report("  the page's processor time for it", { value: keys.work, floor: floor.work, floorIs });
}
