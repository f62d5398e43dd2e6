import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { SETTINGS_FILE } from "../core/base/data-folder.ts";
import { launchTavro } from "./launch-tavro.ts";

let folder: string;
let world: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-history-"));
  world = join(folder, "world");
});
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));

const writer = {
  GIT_AUTHOR_NAME: "Writer",
  GIT_AUTHOR_EMAIL: "writer@example.test",
  GIT_COMMITTER_NAME: "Writer",
  GIT_COMMITTER_EMAIL: "writer@example.test",
};
const git = (...args: string[]): string =>
  execFileSync("git", args, { cwd: world, encoding: "utf8", env: { ...process.env, ...writer } }).trim();

const harbour = (people: string, text: string): string =>
  `---\nid: harbour\nname: Old Harbour\npopulation: ${people}\n---\n${text}\n\nSee [[quay]].\n`;

/** A world with a history, and an entry of which two versions are in it and a third is not. */
async function makeWorld(): Promise<{ file: string; dataFolder: string }> {
  const dataFolder = join(folder, "data");
  const file = join(world, "places/harbour.md");
  await mkdir(join(world, "places"), { recursive: true });
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  git("init", "--quiet");
  for (const [people, text, message] of [
    ["40", "The sea is cold here.", "Create harbour"],
    ["50", "The sea is warm here.", "Update harbour"],
  ] as const) {
    await writeFile(file, harbour(people, text));
    git("add", ".");
    git("commit", "--quiet", "-m", message);
  }
  await writeFile(file, harbour("60", "The sea is gone."));
  return { file, dataFolder };
}

test("an earlier version is compared, brought back, undone and named, by keyboard alone", async () => {
  const { file, dataFolder } = await makeWorld();
  await using tavro = await launchTavro({ dataFolder, env: writer });
  const { page } = tavro;
  const read = () => readFile(file, "utf8");
  await page.waitForSelector(".hvk-main");
  await page.evaluate(() => void (location.hash = "#/entries/harbour"));
  await page.getByTestId("entry-history-open").press("Enter");

  const versions = page.getByTestId("history-versions");
  await versions.getByRole("radio", { name: "Created" }).waitFor();
  const comparison = page.getByTestId("history-comparison");
  await expect.poll(() => comparison.locator("del").allTextContents()).toContain("cold here");
  await expect.poll(() => comparison.locator("ins").allTextContents()).toContain("60");

  await versions.getByRole("radio", { checked: true }).focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(() => comparison.locator("del").allTextContents()).toContain("warm here");

  await page.getByTestId("history-bring-back").focus();
  await page.keyboard.press("Enter");
  await expect.poll(read).toBe(harbour("50", "The sea is warm here."));
  await page.getByText("1 of its links leads nowhere").waitFor();
  // What was in no version yet is in one now.
  expect(git("log", "--format=%s", "-Sgone", "--", "places/harbour.md")).toContain("Kept before");

  await page.getByTestId("history-undo").focus();
  await page.keyboard.press("Enter");
  await expect.poll(read).toBe(harbour("60", "The sea is gone."));
  await page.getByTestId("history-undone").waitFor();

  await page.getByTestId("history-name-draft").focus();
  await page.keyboard.press("Enter");
  await page.getByTestId("app-dialog-input").waitFor();
  await page.keyboard.type("#1 for the editor");
  await page.keyboard.press("Enter");
  await versions.getByText("#1 for the editor").waitFor();
  expect(git("status", "--porcelain", "places")).toBe("");
});
