/*
 * Drives a launched Tavro through its timeline and its web of connections, over worlds written to
 * disk test by test. A hook makes a temporary folder, openWorld fills it with entry files and
 * settings and then launches, and the folder goes again after the test. The tests act by key and
 * pointer, and read the outcome from the count, the inspector, the location hash and the place of
 * a label. Within a test the steps build on one another: what is selected, filtered or saved in
 * one step is what the next starts from.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "tavro-timeline-"))));
// Node tries again after errors such as EBUSY or EPERM, waiting 50 ms longer each time, so a file
// that is still held for a moment does not fail the test.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

/** Starts Tavro over a world of these entry files. */
async function openWorld(files: Readonly<Record<string, string>>) {
  const dataFolder = join(folder, "data");
  // Not recursive, so a second call within one test would fail here: one world for each test.
  await mkdir(dataFolder);
  for (const [path, frontMatter] of Object.entries(files)) {
    const file = join(folder, "world", path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, `---\n${frontMatter}\n---\n`);
  }
  // Has to be written before the launch, which is given nothing but the data folder: the path of
  // the world reaches Tavro through this file.
  await writeFile(
    join(dataFolder, SETTINGS_FILE),
    JSON.stringify({ doverodizPath: join(folder, "world"), accessibility: { reduceMotion: true } }),
  );
  return launchTavro({ dataFolder });
}

test("the timeline is walked with the keys, filtered, and is as it was on the way back", async () => {
  // Three events carry a date, one of them as a bare number, and one has none. The faction is no
  // event, so the count below is 3 and 1.
  await using tavro = await openWorld({
    "events/war.md":
      'id: war\nname: War of the Ropes\ndate_start: "1012 AD"\ndate_end: "1031 AD"\ntype: battle',
    "events/bell.md": 'id: bell\nname: The first bell\ndate_start: "44 BC"',
    "events/ebb.md": "id: ebb\nname: The Long Ebb\ndate_start: 1047\nfactions_involved: ['[[chalk]]']",
    "events/never.md": "id: never\nname: Nobody knows when",
    "factions/chalk.md": "id: chalk\nname: The Chalk Office",
  });
  const { page } = tavro;
  const count = page.getByTestId("timeline-count");
  const inspector = page.getByTestId("canvas-inspector");
  const timeline = page.getByTestId("timeline");
  await page.emulateMedia({ forcedColors: "active" });
  await page.getByRole("link", { name: "Timeline" }).click();
  await expect.poll(() => count.textContent()).toBe("3 events, 1 without a date");
  // Text wider than its box is cut. Three times false says both that each dated event has a label
  // and that none is cut.
  const isCut = (names: Element[]) => names.map((name) => name.scrollWidth > name.clientWidth);
  await expect
    .poll(() => timeline.locator(".timeline-event .hvk-clip").evaluateAll(isCut))
    .toEqual([false, false, false]);
  await page.emulateMedia({ forcedColors: "none" });

  // The order is that of time, not of the files or the bare numbers: 44 BC comes before 1012 AD.
  await timeline.press("Home");
  await expect.poll(() => inspector.textContent()).toContain("44 BC");
  await timeline.press("ArrowRight");
  await expect.poll(() => inspector.textContent()).toContain("1012 AD to 1031 AD");
  await expect
    .poll(() => page.getByRole("option", { selected: true }).textContent())
    .toBe("War of the Ropes, 1012 AD to 1031 AD");

  await page.getByTestId("timeline-filter-open").press("Enter");
  // The war runs from 1012 to 1031. Up to 1011 only the bell is left; up to 1012 the war counts
  // too, though it ends later, and 1047 stays out.
  await page.getByLabel("To the year", { exact: true }).fill("1011");
  await expect.poll(() => count.textContent()).toContain("1 of 3 events");
  await page.getByLabel("To the year", { exact: true }).fill("1012");
  await expect.poll(() => count.textContent()).toContain("2 of 3 events");
  // Emptied first, because the one event of this faction is in 1047 and the year would rule it
  // out.
  await page.getByLabel("To the year", { exact: true }).fill("");
  await page.getByLabel("Faction", { exact: true }).fill("chalk");
  await page.getByRole("option", { name: "The Chalk Office" }).click();
  await expect.poll(() => count.textContent()).toContain("1 of 3 events");
  await page.getByRole("button", { name: "Show all events" }).click();
  await page.keyboard.press("Escape");

  for (let press = 0; press < 4; press += 1) await timeline.press("+");
  await timeline.press("End");
  // Measured after the view was changed and before the entry is opened, so going back has to bring
  // the changed view back.
  const place = await page.getByText("The Long Ebb").first().boundingBox();
  await timeline.press("Enter");
  await expect.poll(() => page.evaluate(() => location.hash)).toBe("#/entries/ebb");
  await page.goBack();
  await expect.poll(() => page.getByText("The Long Ebb").first().boundingBox()).toEqual(place);

  // Selected text covers the canvas too, and must not be dragged in its place.
  await timeline.press("Control+A");
  const { x, y } = place!;
  await page.mouse.move(x + 5, y + 5);
  await page.mouse.down();
  // From x + 5 to x - 55 is 60 pixels to the left, so the label has to end at x - 60, within half
  // a pixel.
  await page.mouse.move(x - 55, y + 5, { steps: 6 });
  await page.mouse.up();
  await expect
    .poll(async () => (await page.getByText("The Long Ebb").first().boundingBox())!.x)
    .toBeCloseTo(x - 60, 0);
});

test("the web of connections leads from entry to entry, and takes new relationships", async () => {
  await using tavro = await openWorld({
    "characters/ann.md": "id: ann\nname: Ann\nhome: '[[inn]]'",
    "characters/bo.md": "id: bo\nname: Bo\nhome: '[[inn]]'",
    "places/inn.md": "id: inn\nname: The inn",
    "places/moor.md": "id: moor\nname: The moor",
  });
  const { page } = tavro;
  const inspector = page.getByTestId("canvas-inspector");
  const web = page.getByTestId("relationship-web");
  await page.getByRole("link", { name: "Connections" }).click();
  // Nothing connects the moor.
  await page.getByText("3 entries.").waitFor();
  await web.press("ArrowRight");
  await inspector.getByRole("heading", { name: "The inn" }).waitFor();
  await web.press("PageUp");
  await inspector.getByRole("heading", { name: "Bo" }).waitFor();

  // The inspector is at Bo, so the new relationship runs from Bo to the moor.
  await inspector.getByTestId("add-relationship-open").click();
  await page.getByTestId("add-relationship-target").fill("moor");
  await page.getByRole("option", { name: "The moor" }).click();
  await page.getByTestId("add-relationship-type").selectOption("allied");
  await page.getByTestId("add-relationship-save").click();
  await page.getByLabel("Toggle Relationships layer").click();
  await page.getByText("4 entries.").waitFor();

  // Ann and the inn hang on "home" links alone, so only Bo and the moor remain.
  await page.getByRole("radio", { name: "Relationships" }).click();
  await page.getByText("2 entries.").waitFor();
  // The picture itself: where the pointer turns into a hand, there is an entry to open.
  const findNode = () =>
    web.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      for (let clientY = top + 20; clientY < top + height; clientY += 12) {
        for (let clientX = left + 250; clientX < left + width; clientX += 12) {
          // The attribute is read straight after the dispatch, so the canvas has to set it while
          // it handles the event.
          element.dispatchEvent(new PointerEvent("pointermove", { clientX, clientY, bubbles: true }));
          if (element.hasAttribute("data-over")) return { x: clientX, y: clientY };
        }
      }
      return null;
    });
  await expect.poll(findNode).not.toBeNull();
  // Searched once more, as the poll above only asserts and does not hand out the point.
  const { x, y } = (await findNode())!;
  await page.mouse.dblclick(x, y);
  // The scan stops at the first node it meets, row by row, and that may be either of the two.
  await expect.poll(() => page.evaluate(() => location.hash)).toMatch(/^#\/entries\/(bo|moor)$/);
});
