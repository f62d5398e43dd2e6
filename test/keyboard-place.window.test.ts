/*
 * Drives the application through Playwright to check where the keyboard focus lands once the
 * control that held it is gone, and whether panels stay readable in a narrow window with large
 * text. Both tests start the application on a world folder built from the same `files`, and move
 * between pages by changing the hash, so whatever the page holds in memory survives from step to
 * step. The first test is one long session whose steps lean on earlier ones, such as text saved in
 * one step and counted in the next. Focus and layout settle after rendering, so those checks poll.
 */
import { readFile } from "node:fs/promises";

import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * The fields go between the two fences as they stand, so a caller writes valid YAML itself, line
 * breaks included. Without a body the file ends in one empty line after the closing fence.
 */
const file = (fields: string, body = "") => `---\n${fields}\n---\n${body}\n`;
const files = {
  "characters/ann.md": file("name: Ann\nsummary: She rings the bell.", "First words."),
  "rules/toll.md": file("name: The Toll", "First words."),
  "factions/bell.md": file(`name: The Brotherhood of the Ninth Bell
founded: "1200-1-1"
roles:
  - { id: role_aaaaaa, title: Keeper, active_from: "1210-1-1" }
  - { id: role_bbbbbb, title: Ringer, parent_role_id: role_aaaaaa }`),
};

/**
 * Setting the hash does not reload the page. The `void` drops the value of the assignment, so
 * nothing is sent back from the page.
 */
const go = (page: Page, route: string) => page.evaluate((to) => void (location.hash = to), route);
const hasFocus = (control: Locator) =>
  expect.poll(() => control.evaluate((element) => element === document.activeElement)).toBe(true);

test("the keyboard keeps its place when the control that had it goes, and the caret begins in sight", async () => {
  await using home = await worldOnDisk(files);
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const { page } = tavro;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await page.getByTestId("home-grid").waitFor();
  await page.keyboard.press("Escape");

  const card = page.getByRole("link", { name: /Ann/ });
  await card.click({ button: "right" });
  await page.getByTestId("browser-entry-menu-copy").click();
  await page.getByTestId("browser-entry-menu").waitFor({ state: "detached" });
  // Focus has moved twice by now: from the card into the menu, and from the menu into the dialog.
  // The menu item no longer exists when the dialog closes, so Escape has to lead back to the card
  // that the right click began on.
  await hasFocus(page.getByTestId("new-entry-name"));
  await page.keyboard.press("Escape");
  await hasFocus(card);
  // A window this low leaves little room above the foot bar, so an editor that does not scroll its
  // caret into view would be found out below.
  await resizeWindow(page, { width: 1200, height: 360 });

  await go(page, "/entries/toll");
  await page.getByTestId("entry-mode-edit").press("Enter");
  const body = page.getByTestId("generic-entry-body");
  await hasFocus(body);
  // The body of this entry is a single paragraph, as this strict locator requires: a second one
  // would make it throw. Its lower edge, y plus height, has to lie above the upper edge of the
  // foot bar.
  const line = (await body.locator("p").boundingBox())!;
  expect(line.y + line.height).toBeLessThan((await page.locator(".hvk-footbar").boundingBox())!.y);
  await resizeWindow(page, { width: 1200, height: 800 });

  // Nothing is clicked before typing, so the text lands wherever opening the editor put the caret.
  // A caret at the start would give " And more.First words." and fail the next check.
  await page.keyboard.type(" And more.");
  await expect.poll(() => body.innerText()).toContain("First words. And more.");
  const save = page.getByTestId("generic-entry-save");
  await save.press("Enter");
  await page.getByText("Saved ✓").waitFor();
  // A saved entry leaves the button with nothing to do, yet it must keep the focus. The selector
  // therefore asks for `aria-disabled` without the real `disabled` attribute, since a button that
  // is really disabled cannot be focused.
  expect(await save.evaluate((element) => element.matches(":focus:not(:disabled)[aria-disabled=true]"))).toBe(
    true,
  );

  // An unsaved change is needed, or Cancel would have nothing to ask about. After discarding, the
  // caret belongs at the end of the saved text: 12 characters of "First words." and 10 of " And
  // more." make offset 22. The offset counts within one text node, which holds while the paragraph
  // is plain text.
  await body.press("End");
  await page.keyboard.type(" Or less.");
  await page.getByTestId("generic-entry-cancel").click();
  await button("Discard").click();
  await hasFocus(body);
  await expect
    .poll(() => page.evaluate(() => getSelection()!.anchorOffset))
    .toBe("First words. And more.".length);

  // One letter makes the entry unsaved again. Leaving for read mode takes the editor away, so the
  // focus is expected on the button that leads back into it.
  await body.press("x");
  await page.getByTestId("entry-mode-read").press("Enter");
  await button("Discard").press("Enter");
  await hasFocus(page.getByTestId("entry-mode-edit"));

  await go(page, "/faction-tree");
  await page.locator("[href*=faction-tree]", { hasText: "The Brotherhood" }).click();
  const addOffice = page.getByTestId("faction-add-office");
  await addOffice.press("Enter");
  await page.getByLabel("Title").press("Escape");
  await hasFocus(addOffice);

  await go(page, "/variables");
  await page.getByRole("button", { name: /Add variable/ }).press("Enter");
  // The name typed here becomes part of the test ids and button names used below.
  await page.getByLabel("Name").fill("gold");
  await page.getByTestId("variable-save").press("Enter");
  const edit = page.getByTestId("variable-edit-gold");
  await edit.press("Enter");
  await button("Cancel").press("Enter");
  await hasFocus(edit);

  await button("Move to Bin: gold").press("Enter");
  await page.getByTestId("bin-toast-undo").press("Enter");
  await edit.waitFor();
  // The row that comes back after the undo is a new element, so no particular control is asked
  // for, just a place inside `#main` or `#main` itself. Focus that had dropped to the document's
  // body would give no match, because `closest` looks upwards.
  await expect.poll(() => page.evaluate(() => Boolean(document.activeElement?.closest("#main")))).toBe(true);

  // A new quest opens on its graph, where there is no text for the caret.
  await go(page, "/browser");
  await page.getByTestId("new-entry-button").first().press("Enter");
  await page.getByTestId("new-entry-option-quest").click();
  await page.getByTestId("new-entry-name").fill("Light the lamps");
  await page.keyboard.press("Enter");
  await page.locator(".hvk-graph").waitFor();
  await hasFocus(page.locator("#main"));

  await go(page, "/data-table?type=character");
  // The row is picked with the keyboard alone, and then the bulk command opens a form whose Escape
  // must give the focus back to the command.
  await page.getByRole("grid").press("ArrowDown");
  await page.keyboard.press("Space");
  const setField = page.getByTestId("data-table-bulk-set");
  await setField.press("Enter");
  await page.getByLabel("Field", { exact: true }).press("Escape");
  await hasFocus(setField);

  await go(page, "/campaign");
  await button("New campaign").press("Enter");
  await page.getByLabel("Name").fill("The Eleven Days");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "Scene" }).waitFor();
  await hasFocus(page.locator("#main"));

  // Not at the first button in there, which the next key would press.
  for (const [keys, sheet] of [
    ["Control+k", "command-palette"],
    ["Control+n", "new-entry-dialog"],
  ] as const) {
    await page.keyboard.press(keys);
    // Finding `:focus` inside the sheet proves that opening it moved the focus there. The second
    // round starts from the focus that the first one gave back to `#main`.
    await page.getByTestId(sheet).locator(":focus").press("Escape");
    await page.getByTestId(sheet).waitFor({ state: "detached" });
    await hasFocus(page.locator("#main"));
  }
});

/** What is cut off or lies over something else, and what a screen reader would stumble on. */
async function faultsOf(page: Page): Promise<string[]> {
  // Passed as a string because `axe` is a global of the page which TypeScript does not know. The
  // caller must have run the axe source in this page beforehand. Each broken rule is reported with
  // its first element only, so mending one may bring up the next.
  const broken = await page.evaluate<string[]>(
    `axe.run({ runOnly: ["label-content-name-mismatch", "nested-interactive", "color-contrast"] })
      .then(({ violations }) => violations.map(({ id, nodes }) => id + ": " + nodes[0].html))`,
  );
  const cut = await page.evaluate(() => {
    const panels = [...document.querySelectorAll(".hvk-canvas__panel")];
    // The comparisons are strict, so panels that merely touch do not count: if one ends at 300 and
    // the other begins at 300, 300 < 300 is false. An overlapping pair is listed twice, once from
    // each side.
    const overlaps = (one: DOMRect, other: DOMRect) =>
      one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
    const covered = panels.filter((one) =>
      panels.some(
        (other) => other !== one && overlaps(one.getBoundingClientRect(), other.getBoundingClientRect()),
      ),
    );
    // A `scrollWidth` above the `clientWidth` means that the content is wider than the box that
    // shows it.
    const narrow = [...panels, ...document.querySelectorAll(".hvk-colour > .hvk-input")].filter(
      (one) => one.scrollWidth > one.clientWidth,
    );
    return [...covered, ...narrow].map(({ className }) => className);
  });
  return [...broken, ...cut];
}

test("canvases and tables hold together in a narrow window with large text", async () => {
  await using home = await worldOnDisk({
    ...files,
    "characters/bo.md": file('name: Bo\nrelationships: [{ person: "[[ann]]", type: parent }]', "[[ann]]"),
  });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const { page } = tavro;
  await resizeWindow(page, { width: 1024, height: 800 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.getByTestId("home-grid").waitFor();
  await page.keyboard.press("Escape");
  // The path is relative to the working directory, so the tests have to be started from the folder
  // that holds `node_modules`. Both this script and the text scale set below last as long as the
  // page is not reloaded.
  await page.evaluate(await readFile("node_modules/axe-core/axe.min.js", "utf8"));
  await page.evaluate(() => document.documentElement.style.setProperty("--devadidov-text-scale", "1.5"));

  await go(page, "/faction-tree");
  await page.locator("[href*=faction-tree]", { hasText: "The Brotherhood" }).click();
  // A page that has drawn nothing has no faults either, so the check would pass at once on an
  // empty tree. The wait for a visible sign on each route below serves the same end.
  await page.getByText("Ringer").waitFor();
  await expect.poll(() => faultsOf(page)).toEqual([]);
  for (const [route, sign] of [
    ["/family-tree", ".tree-legend"],
    ["/connections", ".web-layers"],
    ["/event-types", ".hvk-colour"],
  ] as const) {
    await go(page, route);
    await page.locator(sign).first().waitFor();
    await expect.poll(() => faultsOf(page), { message: route }).toEqual([]);
  }
});
