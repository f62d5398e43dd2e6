/*
 * One long session in the window: a chapter is edited and exported, then its whole book, then a
 * screenplay, and the saved files are read back with command line tools. The exports land in the
 * same temporary folder as the world. The steps build on each other, so each waits for its effect
 * on the page or on disk before the next begins.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { LACKS_READERS, readWith } from "./outside-readers.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const entry = (id: string, fields: string, body = "") => `---\nid: ${id}\n${fields}\n---\n${body}`;
/**
 * The lengths vary so that page breaks fall both inside blocks and between them. Scene 4 has 3 + 4
 * = 7 sentences of action and 2 + 20 % 17 = 5 of speech before its closing word, Speech4, which no
 * other scene has.
 */
const scene = (number: number) =>
  `INT. ROOM ${number} - DAY\n\n${"[[odo]] counts the bells. ".repeat(3 + (number % 7))}\n\nHESPER\n${"It is late. ".repeat(2 + ((number * 5) % 17))}Speech${number}.\n\n`;
// Percent-encoded as an address, this would be more than a browser takes.
const LONG_CHAPTER = `${"Море ушло в десять минут пятого, не спеша, как гость. ".repeat(8)}\n\n`.repeat(1000);

/**
 * The last match is taken because the button that opens the export dialog and the one that
 * confirms it have the same name.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();

async function exportAs(page: Page, ...choices: string[]): Promise<void> {
  await press(page, "Export…");
  for (const name of choices) await page.getByRole("radio", { name }).click();
  await press(page, "Export…");
  await page.getByText("Saved as").waitFor({ timeout: 60_000 });
  await press(page, "Done");
}

test.skipIf(LACKS_READERS)("a book and a screenplay are written and handed in", async () => {
  await using home = await worldOnDisk({
    "characters/odo.md": entry("odo", "name: Odo Pell of the Chalk Office"),
    "documents/sea.md": entry("sea", "name: Draft 1.5"),
    "documents/chalk.md": entry(
      "chalk",
      'name: Chalk\npart_of: "[[sea]]"\nchapter_order: 1',
      "* kept as typed\n\n[Guard]: Halt![^1]\n\n[^1]: Ibid.\n\nFirst.\n",
    ),
    "documents/long.md": entry(
      "long",
      'name: Long\npart_of: "[[sea]]"',
      `${LONG_CHAPTER}> [spoiler:hidden] Odo did it.\n\nThe last line.\n`,
    ),
    "documents/water.md": entry(
      "water",
      "name: Low Water\nformat: screenplay",
      `Zażółć *gęślą* jaźń. Příliš. İğne.\n\n${Array.from({ length: 40 }, (_, number) => scene(number)).join("")}`,
    ),
  });
  await using tavro = await launchTavro({
    dataFolder: home.dataFolder,
    env: { DEVADIDOV_MANUSCRIPT_EXPORT_DIR: home.folder },
  });
  const { page } = tavro;
  // A part that is wholly the name of a key is pressed, and anything else is typed as text, so the
  // word Enter cannot be typed with this.
  const type = async (...parts: string[]) => {
    for (const part of parts)
      await (/^(Enter|Tab|Alt\+\d|Control\+\w+)$/.test(part)
        ? page.keyboard.press(part)
        : page.keyboard.type(part));
  };
  const open = async (name: string) => {
    await page.getByRole("link", { name: /^Documents/ }).click();
    await page.getByRole("link", { name, exact: true }).click();
  };

  await open("Chalk");
  await page.locator("[contenteditable=true]").getByText("First.").click();
  await type("Control+End", " Then the the wind.");
  await expect.poll(() => page.locator("[data-writing-check]").allTextContents()).toEqual(["the the"]);
  await press(page, "Fix");
  // Saving before the mark has gone could still write the doubled word.
  await expect.poll(() => page.locator("[data-writing-check]").count()).toBe(0);
  await press(page, "Save");
  await page.getByText("Saved ✓").waitFor();
  await page.getByRole("button", { name: "Today 3" }).waitFor();
  expect(await home.read("documents/chalk.md")).toContain("[^1]: Ibid.\n\nFirst. Then the wind.");

  await exportAs(page, "Word document");
  expect(readWith("unzip", ["-p", join(home.folder, "Chalk.docx"), "word/document.xml"])).toContain(
    "Then the wind.",
  );
  const book = join(home.folder, "Draft 1.5.pdf");
  await press(page, "Export…");
  for (const name of ["PDF", "The whole book"]) await page.getByRole("radio", { name }).click();
  await press(page, "Export…");
  await page.getByText("Setting the pages").waitFor();
  await press(page, "Stop");
  await page.getByText("The export was stopped").waitFor();
  // This has to be looked at before the next export, which writes to the very same path.
  expect(existsSync(book)).toBe(false);
  await press(page, "Not now");
  await exportAs(page, "PDF", "The whole book");
  expect(readWith("pdfinfo", [book])).toContain("(A4)");
  const bookText = readWith("pdftotext", [book, "-"]);
  // The note's text must come after "First.", although the Markdown defines it before that line.
  // The class [^] also matches line breaks.
  expect(bookText.slice(0, 500)).toMatch(/\[Guard\]: Halt!\s*1\s[^]*First\.[^]*\s1\s+Ibid\./);
  expect(bookText).toContain("The last line.");
  expect(bookText).not.toContain("Odo did it");

  await open("Low Water");
  await page.locator("[contenteditable=true]").getByText("Speech39.").click();
  // Tab completes what was begun: "ext. ro" becomes EXT. ROOM 39, "ni" becomes NIGHT, and "odo"
  // the full name in capitals. On the empty line after "Rain." it makes a character cue instead.
  await type(
    "Control+End",
    "Enter",
    "ext. ro",
    "Tab",
    "ni",
    "Tab",
    "Enter",
    "Rain.",
    "Enter",
    "Tab",
    "odo",
    "Tab",
    "Enter",
    "(low)",
    "Enter",
    "Ask [[odo",
  );
  // Enter picks the link only once the suggestion is there.
  await page.getByRole("option", { name: /Odo Pell/ }).waitFor();
  await type("Enter", ".", "Control+s");
  await expect
    .poll(() => home.read("documents/water.md"))
    .toContain(
      "Speech39.\n\nEXT. ROOM 39 - NIGHT\n\nRain.\n\nODO PELL OF THE CHALK OFFICE\n(low)\nAsk [[odo]].",
    );
  await page.getByRole("button", { name: /^Open ODO PELL/ }).click();
  // Left open, this panel would satisfy the wait for the one that the link opens below.
  await page.getByRole("region", { name: "Beside the page" }).getByRole("button", { name: "Close" }).click();
  // A link that is looked up is not selected, and so outlives the next letter.
  await page.locator("[contenteditable=true]").getByText("Rain.").click();
  await type("Control+End");
  await page.locator("[data-wiki-link]").last().click();
  await page.getByRole("region", { name: "Beside the page" }).waitFor();
  await type(" Now.", "Control+s");
  await expect.poll(() => home.read("documents/water.md")).toContain("Ask [[odo]]. Now.");

  await exportAs(page, "PDF");
  const script = join(home.folder, "Low Water.pdf");
  expect(readWith("pdfinfo", [script])).toContain("(letter)");
  const fonts = readWith("pdffonts", [script]);
  expect(fonts).toMatch(/CourierPrime-Regular.* yes +yes/);
  // An embedded subset is listed with a tag and a plus sign before its name. No match means that
  // the Polish, Czech and Turkish letters at the top of the script brought in no subset of another
  // font.
  expect(fonts.match(/^\w+\+(?!CourierPrime).*/gm)).toBeNull();
  // Before the pages stands the title page, and after the last form feed nothing.
  const pages = readWith("pdftotext", ["-layout", script, "-"])
    .split("\f")
    .slice(1, -1)
    .map((text) => text.replace(/\s+/g, " ").trim());
  const markers = await page.locator(".script-page-break").evaluateAll((found) =>
    found.map((marker) => ({
      number: marker.textContent,
      isInside: marker.getAttribute("title")!.includes("inside"),
      above: marker.previousElementSibling!.textContent,
      below: marker.nextElementSibling?.textContent ?? "",
    })),
  );
  expect(markers).toHaveLength(pages.length - 1);
  // Both kinds of break must occur, or one branch of the loop below would go untested.
  expect(new Set(markers.map(({ isInside }) => isInside)).size).toBe(2);
  // No marker stands before the first page, so marker 0 is compared with pages[1].
  for (const [index, { number, isInside, above, below }] of markers.entries()) {
    // A page that begins inside a block has its end; any other begins with the block under the marker.
    expect(pages[index + 1]).toContain(
      isInside ? `${above.slice(-9).trim()} ${below.slice(0, 12)}` : `${number} ${below.slice(0, 12)}`,
    );
  }
});
