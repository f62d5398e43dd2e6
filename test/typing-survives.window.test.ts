/*
 * Checks that unfinished input is there again at the next launch, after all processes were killed
 * and after the window was closed. Within a test the launches share one home, so what a later one
 * shows must have come from the disk. Each launch has to be over before the next begins, which is
 * why the tests await its end first.
 */
import { execFileSync } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/** Ends the core and every process of its browser in the same moment, as a power cut does. */
function killEverythingOf(dataFolder: string): void {
  // The equals signs leave the column titles empty, so each line is a process id followed by its
  // full command line.
  const processes = execFileSync("ps", ["-A", "-o", "pid=,args="], { encoding: "utf8" }).split("\n");
  // A process belongs to this test if its command line mentions the data folder. parseInt skips
  // leading spaces and stops after the digits: " 4312 node app" gives 4312.
  const ours = processes.filter((line) => line.includes(dataFolder)).map((line) => Number.parseInt(line, 10));
  // Guards the test itself: with too few matches, part of the application would live on and could
  // still save.
  expect(ours.length).toBeGreaterThan(2);
  for (const pid of ours) {
    try {
      // SIGKILL cannot be caught, so no process gets to save anything on its way out.
      process.kill(pid, "SIGKILL");
    } catch {
      // It has gone together with one that was killed before it.
    }
  }
}

async function openForEditing(page: Page, id: string): Promise<void> {
  await page.waitForSelector(".hvk-main");
  await page.evaluate((entry) => void (location.hash = `#/entries/${entry}`), id);
}

test("ten seconds of typing survive the death of all processes", async () => {
  const file = "places/harbour.md";
  // Long enough that only what was changed is kept.
  const chapter = `${"The tide turned. ".repeat(18)}\n\n`.repeat(200);
  // The chapter comes to 200 paragraphs of 308 characters, 61,600 in all. The last sentence marks
  // the place where the typing begins.
  const before = `---\nid: harbour\nname: Harbour\n---\n${chapter}The sea was in.\n`;
  await using home = await worldOnDisk({ [file]: before });

  const typed: string[] = [];
  // The block ends the first launch's scope before the second one starts on the same home.
  {
    await using tavro = await launchTavro(home);
    const { page } = tavro;
    await openForEditing(page, "harbour");
    await page.getByTestId("entry-mode-edit").click();
    await page.getByTestId("generic-entry-name").fill("Harbour of the Ninth Bell");
    const body = page.getByRole("textbox", { name: "Body" });
    await body.click();
    await page.keyboard.press("Control+End");
    // The end is set once, and the loop runs until the clock passes it. A word is noted before it
    // is typed, and the space in front of each makes the text equal to the list joined by spaces,
    // "word0 word1" and so on.
    for (const end = Date.now() + 10_000; Date.now() < end;) {
      typed.push(`word${typed.length}`);
      await page.keyboard.type(` ${typed.at(-1)}`, { delay: 25 });
    }
    // What was typed in the very last second may be lost.
    await wait(1200);
    killEverythingOf(home.dataFolder);
    await tavro.ended;
  }
  // The kept changes must lie outside the entry's own file, which is still as it was before the
  // typing.
  expect(await home.read(file)).toBe(before);
  // Another program writes to the file before Tavro is back.
  await writeFile(join(home.world, file), before.replace("id: harbour", "id: harbour\ndepth: 9"));

  await using again = await launchTavro(home);
  const { page } = again;
  // The name is matched as a part, so the link is found under the old name as well as under the
  // new one.
  await page.getByTestId("kept-drafts").getByRole("link", { name: "Harbour" }).click();
  await expect.poll(() => page.getByTestId("entry-recovery").innerText()).toContain("Tavro kept changes");
  await page.getByRole("button", { name: "Restore changes" }).click();
  await expect
    .poll(() => page.getByRole("textbox", { name: "Body" }).innerText())
    .toContain(`The sea was in. ${typed.join(" ")}`);

  await page.keyboard.press("Control+s");
  // The file is read only after the page reports the save. It must then hold both sides: the name
  // and the words from the draft, and the depth that the other program added.
  await expect.poll(() => page.getByTestId("generic-entry-status").innerText()).toBe("Saved ✓");
  const saved = await home.read(file);
  expect(saved).toContain("name: Harbour of the Ninth Bell");
  expect(saved).toContain("depth: 9");
  expect(saved).toContain(`The sea was in. ${typed.join(" ")}`);

  // A proposal to somebody else's world is typed too.
  const openProposal = (window: Page) =>
    window.evaluate(() => void (location.hash = "#/vodeziz-eviz?tab=propose"));
  await openProposal(page);
  await page.getByTestId("propose-intent").fill("Say when the ferry runs");
  // The same pause as after the first typing, so that the proposal has time to be kept before the
  // processes are killed.
  await wait(1200);
  killEverythingOf(home.dataFolder);
  await again.ended;
  await using third = await launchTavro(home);
  await third.page.waitForSelector(".hvk-main");
  await openProposal(third.page);
  await expect
    .poll(() => third.page.getByTestId("propose-intent").inputValue())
    .toBe("Say when the ferry runs");
});

test("a question, a passage and a translation changed by hand are there again after the window was closed", async () => {
  await using home = await worldOnDisk({
    "languages/tide.md": "---\nname: Tidespeech\ntranslator_enabled: true\n---\n",
  });
  const made = {
    id: "one",
    timestamp: new Date().toISOString(),
    input: "The sea is in.",
    translation: "Sel.",
  };
  const history = [{ ...made, source_language: "english", target_language: "tide" }];
  // Has to be in place before the launch, since the test opens this translation from the history
  // instead of making one.
  await writeFile(join(home.dataFolder, "halvek-translator-history.json"), JSON.stringify(history));
  const go = async (page: Page, route: string) => {
    await page.waitForSelector(".hvk-main");
    await page.evaluate((hash) => void (location.hash = hash), route);
  };
  {
    await using tavro = await launchTavro(home);
    const { page } = tavro;
    await go(page, "#/halvek");
    // Breaks off in the middle of a word, so that a text restored only in part, or completed,
    // would be noticed.
    await page.getByTestId("halvek-input").fill("Who keeps the li");
    await go(page, "#/translator");
    await page.getByTitle(/Sel\./).click();
    await page.getByRole("button", { name: "More ▾" }).click();
    await page.getByRole("menuitem", { name: /Edit text/ }).click();
    // Without exact, the name would also match longer labels that contain the word.
    await page.getByRole("textbox", { name: "Translation", exact: true }).fill("Sel anu.");
    await page.getByTestId("translator-input").fill("The sea is in. And ou");
    // Nothing is asked.
    await tavro.pressClose();
    // The application has to end by itself with code 0. A question on closing would keep it
    // waiting here.
    expect(await tavro.ended).toBe(0);
  }
  await using again = await launchTavro(home);
  const { page } = again;
  await go(page, "#/translator");
  await expect.poll(() => page.getByTestId("translator-input").inputValue()).toBe("The sea is in. And ou");
  const translation = page.getByRole("textbox", { name: "Translation", exact: true });
  // Read once, without polling: when the typed input is back, the translation changed by hand must
  // be there too, and not the "Sel." from the history.
  expect(await translation.inputValue()).toBe("Sel anu.");
  await go(page, "#/halvek");
  await expect.poll(() => page.getByTestId("halvek-input").inputValue()).toBe("Who keeps the li");
});
