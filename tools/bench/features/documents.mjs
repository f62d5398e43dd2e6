/* From a key to its painted letter on the desk: in a novel with the prose checks on, and in a long screenplay. */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { benchWorld, report } from "../kit.mjs";
import { inTavro, measureTyping, timeToScreen } from "../window.mjs";

/**
 * About 16.7 ms, a single frame on a screen that draws sixty a second.
 */
const FRAME = 1000 / 60;
const { root, entries } = await benchWorld();
/**
 * Both texts link to this character, so the links lead to an entry that exists.
 */
const linked = entries.find(({ type }) => type === "character");

// Fifty words. Every tenth has a lapse, every fifth a link, and every hundredth a heading before it.
const paragraph = (number) =>
  `${number % 100 === 0 ? `# Chapter ${number / 100 + 1}\n\n` : ""}For ${number} years no tide came in. The flats were ploughed, *fenced*, sold, and then drowned in an afternoon, ` +
  `and ${number % 10 === 0 ? "the the" : "the long"} ledger of what was lost was begun that night. “Who keeps it?” asked ${number % 5 === 0 ? `[[${linked.id}]]` : "Hesper"}, ` +
  "and nobody at the Chalk Office cared to give her any answer.\n\n";
/**
 * Each scene has eight speeches, four by the linked character and four by ODO, so 217 scenes hold
 * 1,736.
 */
const scene = (number) =>
  `INT. ROOM ${number} - NIGHT\n\nEight bells hang in a row. [[${linked.id}]] touches each in passing, and counts.\n\n` +
  `${linked.name.toUpperCase()}\n(not turning)\nYou are early. The sea is not due back before the week is out.\n\nODO\nIt is the sea that is early.\n\n`.repeat(
    4,
  );

/**
 * The extra fields must end in a line break, because the closing line of the front matter follows
 * them directly. An empty string adds no line.
 */
async function write(id, fields, count, part) {
  const body = Array.from({ length: count }, (_, number) => part(number)).join("");
  await writeFile(join(root, "documents", `${id}.md`), `---\nid: ${id}\nname: ${id}\n${fields}---\n${body}`);
}
// 4,140 paragraphs of fifty words are about 207,000 words, under 42 chapter headings. Both files
// are written before the window opens.
await write("novel", "", 4140, paragraph);
await write("film", "format: screenplay\n", 217, scene);

await inTavro(root, async (page) => {
  const cases = [
    { id: "novel", ready: "[data-writing-check]", place: "p >> nth=2001" },
    { id: "film", ready: ".script-page-break", place: ".script-dialogue >> nth=800" },
  ];
  for (const measured of cases) {
    // Waits for a mark that appears only with the checks or the page breaks in place, so that
    // typing is not measured in a half-prepared text.
    await timeToScreen(page, `#/documents/${measured.id}`, `[contenteditable=true] ${measured.ready}`);
    const text = page.locator("[contenteditable=true]");
    // The click puts the caret deep in the document. Counting starts at 0, so the novel's place is
    // its 2,002nd paragraph.
    await text.locator(measured.place).click();
    await page.waitForTimeout(1500);
    const keys = await measureTyping(page);
    const size = await page.locator(".hvk-footbar .hvk-end").innerText();
    // Kept now, because the second loop throws the application's page away. The HTML is taken
    // after the typing, with the marks and classes that the editor gave it.
    Object.assign(measured, { keys, size, html: await text.innerHTML() });
    // The typed text is saved, and the save confirmed, before the next document is opened.
    await page.keyboard.press("Control+s");
    await page.getByText("Saved ✓").waitFor();
  }

  // The floors are measured in the same window, without the application's elements and listeners.
  for (const { keys, size, html, place } of cases) {
    // Replaces the whole body, which is why both documents have been measured in the application
    // by then.
    await page.evaluate(
      (content) => void (document.body.innerHTML = content),
      `<div contenteditable style="white-space: pre-wrap; width: 620px; height: 90vh; overflow: auto">${html}</div>`,
    );
    // The copied HTML still has its classes, so the same selector finds the same place and both
    // measures type at the same depth.
    await page.locator("body > div").locator(place).click();
    const floor = await measureTyping(page);
    // The only figure set against a fixed time; the others compare with the bare copy.
    report(`A key in ${size}`, { value: keys.median, floor: FRAME, floorIs: "one frame", target: 1 });
    report("  beside the browser alone", {
      value: keys.median,
      floor: floor.median,
      floorIs: "same HTML, bare editable",
    });
    report("  the slowest of twenty", {
      value: keys.slowest5Percent,
      floor: floor.slowest5Percent,
      floorIs: "same HTML, bare editable",
    });
    // Work can grow while the wait for the letter stays within the same frame, so it is reported
    // by itself.
    report("  the page's processor time for it", {
      value: keys.work,
      floor: floor.work,
      floorIs: "same HTML, bare editable",
    });
  }
});
