/*
 * Drives the editor in the real window, mostly by keyboard, and checks where the focus and the
 * caret are after each interruption. Each test makes its own world on disk and launches the
 * application on it. Typed characters go to whatever has the focus, so the place where they turn
 * up in the text or the file shows whether the caret was kept.
 */
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * Day 0 to Day 199, a paragraph each, so that a test can name a place in a long text by its
 * number.
 */
const days = Array.from({ length: 200 }, (_, day) => `Day ${day} brings the tide.`).join("\n\n");
const harbour = { "places/harbour.md": `---\nid: harbour\nname: Harbour\n---\n${days}\n` };

test("an entry is made, written and filled in without the mouse", async () => {
  await using home = await worldOnDisk(harbour);
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const focused = () =>
    page.evaluate(() => {
      // The `aria-label` comes first, then the first piece of text in the field's label, without
      // whatever else the label holds. An element with neither gives undefined.
      const element = document.activeElement as HTMLInputElement;
      return element.ariaLabel ?? element.labels?.[0]?.firstChild?.textContent;
    });
  const { keyboard } = page;
  // Wherever the focus was before, a new entry waits for its text.
  await page.getByRole("link", { name: "All entries" }).click();
  await keyboard.press("Control+n");
  // With `:focus` in the selector this waits for the focus and not just for the field. Otherwise
  // the first letters of the name could go elsewhere.
  await page.locator("[data-testid=new-entry-name]:focus").waitFor();
  await keyboard.type("Ann");
  // What it is, is asked next.
  await keyboard.press("Enter");
  await page.locator("[data-testid=new-entry-type]:focus").press("c");
  await keyboard.press("Enter");
  // At once, while the entry is still being made.
  await keyboard.type("She keeps the bells.");
  // Polled, because the entry is still being made while the words are typed.
  await expect.poll(focused, { timeout: 20_000 }).toBe("Markdown body");

  // One press a field, past the buttons that hide it from readers.
  await page.getByRole("button", { name: "In brief" }).focus();
  const passed: unknown[] = [];
  for (let field = 0; field < 3; field += 1) {
    await keyboard.press("Tab");
    passed.push(await focused());
  }
  expect(passed).toEqual(["Add to Species", "Add to Cultures", "Pronouns"]);
  // Tab passes over the button that hides a field, but Shift+Tab from the field still reaches it,
  // so it can be used without a mouse.
  await page.getByLabel("Add to Species").focus();
  await keyboard.press("Shift+Tab");
  expect(await focused()).toBe("Hide “Species” from readers");
  await keyboard.press("Tab");

  // No species is there yet; the name as typed becomes one.
  await keyboard.type("Wader");
  await page.getByRole("option", { name: /Make “Wader”/ }).waitFor();
  await keyboard.press("Enter");
  await page.getByTestId("stub-create-dialog").waitFor();
  await keyboard.press("Enter");
  await page.getByRole("button", { name: "Remove Wader" }).waitFor();

  await keyboard.press("Control+s");
  const entry = () => home.read("characters/ann.md");
  // The file is written some time after the key press. Once the link is in it, the same text can
  // be checked for the rest.
  await expect.poll(entry, { timeout: 20_000 }).toContain("[[wader]]");
  expect(await entry()).toContain("She keeps the bells.");
  expect(await home.read("species/wader.md")).toContain("name: Wader");
});

test("whoever turns a long page to write goes on at the lines in sight", async () => {
  await using home = await worldOnDisk(harbour);
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await page.getByRole("link", { name: /Harbour/ }).click();
  // The distance of the line from the top of the window, or 0 if it is not laid out.
  const heightOf = async (day: string) => (await page.getByText(day).boundingBox())?.y ?? 0;
  await page.getByText("Day 40 ").evaluate((line) => line.scrollIntoView({ block: "start" }));
  const before = await heightOf("Day 41 ");
  await page.keyboard.press("Control+e");
  await page.getByTestId("generic-entry-name").waitFor();
  // The form may shift the line a little, but not scroll away from it: from 70 to 100 pixels
  // passes, from 70 to 140 does not.
  expect(Math.abs((await heightOf("Day 41 ")) - before)).toBeLessThan(60);
  // Typed without a click first, so the words show where the editor has put the caret: in one of
  // the two days at the top of the view.
  await page.keyboard.type(" At last.");
  await page.getByText(/^Day 4[01] .* At last\.$/).waitFor();
  // A new paragraph has its place in a long text too.
  await page.keyboard.press("Control+End");
  await page.keyboard.press("Enter");
  await page.keyboard.type("After all days.");
  await page.getByText("After all days.").waitFor();
  // So far up that the text in between is laid out in several pieces.
  for (let line = 0; line < 60; line += 1) await page.keyboard.press("Shift+ArrowUp");
  // Day 150 lies 50 paragraphs above the new last one, so 60 lines upwards take it in.
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toContain("Day 150 ");
});

test("Ctrl+Z shows words again that were hidden in a field without formatting", async () => {
  // JSON is valid YAML too, so the schema file can be written with `JSON.stringify`.
  const type = { id: "ledger", name: "Ledger", plural_name: "Ledgers", folder: "ledgers", icon: "L" };
  const field = { id: "loss", name: "Loss", type: "long_text", allow_markdown: false };
  await using home = await worldOnDisk({
    "_schemas/ledger.yaml": JSON.stringify({ ...type, sort_order: 200, custom: true, fields: [field] }),
    "ledgers/tide.md": "---\nid: tide\nname: Tide\nloss: One boat\n---\n",
  });
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await page.getByRole("link", { name: /Tide/ }).click();
  await page.getByTestId("entry-mode-edit").click();
  const loss = page.getByRole("textbox", { name: /^Loss/ });
  await loss.press("Control+a");
  await page.getByRole("button", { name: "Hide selected text" }).click();
  // The field has no formatting, so hiding shows as a plain marker before the words. One undo has
  // to take away the whole marker.
  expect(await loss.inputValue()).toBe("> [spoiler:hidden] One boat");
  await page.keyboard.press("Control+z");
  expect(await loss.inputValue()).toBe("One boat");
});

test("whoever looks away from a text writes on where they were", async () => {
  await using home = await worldOnDisk({
    ...harbour,
    "documents/sea.md": "---\nid: sea\nname: Sea\n---\nA gale rose by [[harbour]] at night.\n\nIt fell.\n",
  });
  await using tavro = await launchTavro(home);
  const { page } = tavro;
  const { keyboard } = page;
  await page.getByTestId("home-grid").waitFor();
  // Changes the route without a click and without loading the page again.
  const go = (route: string) => page.evaluate((to) => void (location.hash = to), route);
  await go("/documents/sea");
  const text = page.locator(".hvk-desk__page [contenteditable=true]");
  await text.press("Control+Home");
  // Seven steps to the right put the caret just before "rose".
  for (let letter = 0; letter < "A gale ".length; letter += 1) await keyboard.press("ArrowRight");

  // The two spaces are marked as soon as the person pauses.
  await keyboard.type(" dark ");
  // The search takes the focus from the text, and Escape gives it back. The "1" then has to land
  // behind "dark ", where the typing stopped.
  await keyboard.press("Control+f");
  await text.locator("[data-writing-check]").waitFor();
  await keyboard.press("Escape");
  await keyboard.type("1");
  await expect.poll(() => text.innerText()).toContain("A gale  dark 1rose");

  await keyboard.type(" old  ");
  await page.getByRole("link", { name: "All entries" }).click();
  // One mark for the two spaces before "dark" and one for those after "old".
  await expect.poll(() => text.locator("[data-writing-check]").count()).toBe(2);
  await page.getByRole("alertdialog").getByRole("button", { name: "Keep editing" }).click();
  // Closing the dialog has to bring the focus back by itself, as nothing clicks into the text
  // before the "2".
  await expect.poll(() => text.evaluate((one) => one === document.activeElement)).toBe(true);
  await keyboard.type("2");
  await expect.poll(() => text.innerText()).toContain("A gale  dark 1 old  2rose");

  await keyboard.press("Control+s");
  // The file has its new text sooner, but what is written into it before the save has looked at it closes the world.
  await page.getByText("Saved ✓").waitFor();
  const written = await home.read("documents/sea.md");
  expect(written).toContain("old  2rose");
  // One change before the caret and one after it. The first makes the text in front of the caret
  // five characters longer, so a caret kept as a mere number would end up in the wrong place.
  await home.write("documents/sea.md", written.replace("A gale", "Then a gale").replace("It", "New.\n\nIt"));
  // As when the person comes back from another program; the page then takes in the changed file.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await text.getByText("New.").waitFor();
  // Has to stand right behind the "2", although the text around it was replaced.
  await keyboard.type("3");
  await expect.poll(() => text.innerText()).toContain("Then a gale  dark 1 old  23rose");

  // On an entry's page too, what a button beside the text took back can come again.
  await go("/entries/harbour");
  await page.getByTestId("entry-mode-edit").click();
  await keyboard.type(" At last.");
  const day = page.getByText("Day 0 brings the tide. At last.");
  await day.waitFor();
  await page.locator(".editing-form button").first().focus();
  await keyboard.press("Control+z");
  await day.waitFor({ state: "detached" });
  await keyboard.press("Control+Shift+Z");
  await day.waitFor();

  // What is pasted above the first words of a text leaves the caret with them, also where nothing was written before.
  await keyboard.press("Control+s");
  await page.getByText("Saved ✓").waitFor();
  const body = page.getByTestId("generic-entry-body");
  await body.press("Control+Home");
  // Selects from the start of the text down one line, which takes in Day 0, and copies it.
  for (const keys of ["Shift+ArrowDown", "Control+c"]) await keyboard.press(keys);
  // Leaves the entry and opens it again, so that the paste is the first change made there.
  await go("/browser");
  await page.getByTestId("home-grid").waitFor();
  await go("/entries/harbour");
  // A click at the very left of the first line puts the caret before its first letter.
  await body
    .locator("p")
    .first()
    .click({ position: { x: 1, y: 8 } });
  await keyboard.press("Control+v");
  await keyboard.type("4");
  // The pasted Day 0 stands above, and the "4" directly before the old one. Had the caret gone to
  // the top, the "4" would come first.
  await expect.poll(() => body.innerText()).toMatch(/^Day 0 .*\n+4Day 0 /);
});
