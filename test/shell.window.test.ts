/*
 * Checks what Tavro does around its page: starting, closing, crashing, logging and passing on
 * links. Each test gets an empty data folder of its own through `dataFolder`, and whatever has to
 * outlast a start is looked for there. Tests that need the window use `launchTavro`; where an exit
 * code or the output is enough, `startCore` does. One test spawns the core itself, because it has
 * to control where the output goes.
 */
import { execFileSync, spawn } from "node:child_process";
import { closeSync, existsSync, openSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";

import "../ui/bridge/devadidov.ts";
import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { FROZEN_WORLD_FILE } from "../core/shell/first-screen.ts";
import { launchTavro, startCore } from "./launch-tavro.ts";

let dataFolder: string;
beforeEach(async () => void (dataFolder = await mkdtemp(join(tmpdir(), "tavro-e2e-"))));
// Runs after a failed test too. Processes that are just ending may still hold or write files,
// hence the retries.
afterEach(() => rm(dataFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

const settingsOf = (page: Page) => page.evaluate(() => globalThis.devadidov?.getSettings());

test("the first start opens the window with the settings of a new install, and the next one with the person's", async () => {
  const world = join(dataFolder, "world");
  // An empty folder would count as a drive that is not connected.
  await mkdir(join(world, "characters"), { recursive: true });
  // The first Tavro has to be gone before the second starts on the same folder, and the end of
  // this block sees to that.
  {
    await using tavro = await launchTavro({ dataFolder, env: { DEVADIDOV_FOLDER_CHOOSER_STUB: world } });
    const { page } = tavro;
    expect(await page.title()).toBe("Tavro");
    expect(await settingsOf(page)).toMatchObject({ doverodizPath: null, tutorialCompleted: false });
    await page.evaluate(async () => {
      const folder = await globalThis.devadidov?.chooseDoverodizFolder();
      return globalThis.devadidov?.setDoverodizFolder(folder!);
    });
    await page.evaluate(() => globalThis.devadidov?.setTutorialCompleted(true));
    // A start that found it would ask about the world. Nothing has frozen here: its window can still be closed.
    const mark = () => readFile(join(dataFolder, FROZEN_WORLD_FILE), "utf8").catch(() => null);
    // The mark names the world while it is in use. An orderly close has to remove it, which is why
    // it is read again after the exit; a file that is not there reads as null.
    await expect.poll(mark).toBe(world);
    await tavro.pressClose();
    expect(await tavro.ended).toBe(0);
    expect(await mark()).toBeNull();
  }
  await using again = await launchTavro({ dataFolder });
  expect(await settingsOf(again.page)).toMatchObject({ doverodizPath: world, tutorialCompleted: true });
});

/** An editor with unsaved changes that no save gets rid of. It remembers what it was asked to do. */
async function editSomething(page: Page): Promise<void> {
  // The page agrees to close only for "discard". Any other choice is answered with false, as if
  // saving had failed. The choice goes into `localStorage`, where the test can read it from
  // outside.
  await page.evaluate(async () => {
    const core = globalThis.devadidov;
    core?.onCloseRequest(({ id, choice }) => {
      localStorage.setItem("asked", choice);
      void core.answerCloseRequest(id, choice === "discard");
    });
    await core?.setHasUnsavedChanges(true, true);
  });
}

test("closing with unsaved changes asks, and closes only when nothing is lost", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const { page, pressClose } = tavro;
  await editSomething(page);

  await pressClose();
  expect(await tavro.answerBox("Keep editing")).toContain("You have changes that are not saved yet.");
  // "Keep editing" is settled without the page: its handler was never called, so nothing was
  // noted.
  expect(await page.evaluate(() => localStorage.getItem("asked"))).toBeNull();

  await pressClose();
  await tavro.answerBox("Save");
  await expect.poll(() => page.evaluate(() => localStorage.getItem("asked"))).toBe("save");
  // The save failed, so the window is still there to say so.
  expect(await page.evaluate(() => globalThis.devadidov?.getHasUnsavedChanges())).toBe(true);

  // The third round shows that a refused close does not block the next one. Now the page agrees,
  // and Tavro ends normally.
  await pressClose();
  await tavro.answerBox("Discard");
  expect(await tavro.ended).toBe(0);
});

test("a page that crashed is offered a reload, and starts without what it had not saved", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  await editSomething(page);
  const session = await page.context().newCDPSession(page);
  // The page that should reply is the one that dies, so the command is not awaited and its failure
  // is ignored.
  void session.send("Page.crash").catch(() => undefined);
  expect(await tavro.answerBox("Reload Tavro")).toContain("Tavro's window stopped working.");
  // The test goes on with the page that this returns, as `page` belongs to the crashed one. The
  // flag set by `editSomething` must not carry over.
  const next = await tavro.pageAfterCrash();
  expect(await next.evaluate(() => globalThis.devadidov?.getHasUnsavedChanges())).toBe(false);
});

test("the log says what Tavro runs on and what went wrong in the window", async () => {
  await using tavro = await launchTavro({ dataFolder });
  const recent = () => tavro.page.evaluate(() => globalThis.devadidov?.appLogRecent());
  await tavro.page.evaluate(() => console.error("the map could not be drawn"));
  // Polled, because the message has to get from the window into the log first. The newest line
  // comes last, and the start of this run must be the first.
  await expect.poll(async () => (await recent())?.lines.at(-1)).toMatch(/ERROR window the map could not/);
  expect((await recent())?.lines[0]).toMatch(
    /started: version [\d.]+, \w+ \w+, Node\.js [\d.]+, run from source$/,
  );
  expect((await recent())?.system).toMatch(/^\w+ \w+, Chromium [\d.]+$/);
});

test("a second start hands its link to the first, and ends", async () => {
  await using tavro = await launchTavro({ dataFolder });
  // Not awaited here: it resolves only when the link arrives, and that takes the second start
  // below.
  const opened = tavro.page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        // The listener is in place before the page reports that it is ready, so a link sent at
        // once is not missed.
        globalThis.devadidov?.onOpenEntryLink(resolve);
        void globalThis.devadidov?.openEntryLinkReady();
      }),
  );
  // The second start must exit with 0 by itself. Of the whole link, the first one's page gets only
  // the entry's name, `dragon-lair`.
  await using second = await startCore({ dataFolder, args: ["halvek://open/entry/dragon-lair"] });
  expect(await second.ended).toBe(0);
  expect(await opened).toBe("dragon-lair");
});

test("a reader of its output that goes away does not stop it", async () => {
  const pipe = join(dataFolder, "output");
  // A named pipe lets the test choose a reader that leaves: `head` ends after one line, and later
  // writes to the pipe fail.
  execFileSync("mkfifo", [pipe]);
  spawn("head", ["-n", "1", pipe], { stdio: "ignore" });
  // Opening a pipe for writing waits until somebody reads it, so `head` has to be started before
  // this line.
  const output = openSync(pipe, "w");
  const args = [
    `${process.env["TAVRO_BUILD"] ?? "build"}/core/main.js`,
    "--headless",
    `--user-data-dir=${dataFolder}`,
  ];
  // Keeps the core's data and configuration inside the test's folder and away from those of
  // whoever runs the test.
  const env = { ...process.env, XDG_DATA_HOME: dataFolder, XDG_CONFIG_HOME: dataFolder };
  const core = spawn(process.execPath, args, { env, stdio: ["ignore", output, output] });
  // The core has its own copies of the descriptor, so the test can give up the one it opened.
  closeSync(output);
  try {
    await expect.poll(() => existsSync(join(dataFolder, "window"))).toBe(true);
    const log = () => readFile(join(dataFolder, "logs/halvek.log"), "utf8");
    // Each round makes the core log one more warning, and the second shows that it outlived the
    // first. Splitting at the phrase gives one part more than there are warnings, hence the `- 1`.
    for (const times of [1, 2]) {
      await using second = await startCore({ dataFolder, args: ["halvek://nowhere"] });
      expect(await second.ended).toBe(0);
      // Each of these warnings is printed too, where nobody reads any more.
      await expect.poll(async () => (await log()).split("unknown namespace").length - 1).toBe(times);
    }
  } finally {
    // This process was spawned directly, so nothing else would end it when the test is over or has
    // failed.
    core.kill("SIGKILL");
  }
});

test("settings that are being written survive a power cut", async () => {
  await using tavro = await launchTavro({ dataFolder });
  // Writes the settings without a pause, so that the kill is likely to fall into a write. The loop
  // never finishes; it breaks off when the window dies.
  const writing = tavro.page.evaluate(async () => {
    for (;;) await globalThis.devadidov?.setTutorialCompleted(true);
  });
  // Without this, the broken call would surface as an unhandled rejection and fail the run.
  writing.catch(() => undefined);
  const read = () => readFile(join(dataFolder, SETTINGS_FILE), "utf8");
  // Waits for the first write, since a kill before it would leave no file to check.
  await expect.poll(() => read().catch(() => "")).not.toBe("");
  await tavro.kill();
  // Parsing is half of the check: a file that was cut off in the middle would throw here.
  expect(JSON.parse(await read())).toMatchObject({ tutorialCompleted: true });
});

test("a start that fails says so and lets go of its data folder", async () => {
  // The lock of a data folder that is a file can never be had.
  const file = join(dataFolder, "no-folder");
  await writeFile(file, "");
  // Without a browser nobody has to close the box that says so.
  await using core = await startCore({ dataFolder: file, env: { TAVRO_BROWSER: "/no/browser" } });
  // The start has to end by itself with code 1 instead of waiting for a lock it cannot get, and
  // the reason must be in its output.
  expect(await core.ended).toBe(1);
  expect(core.output()).toContain("Tavro could not start");
});
