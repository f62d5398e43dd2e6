/*
 * Puts one entry on disk twice with the same object_uid and checks that the copy, not the first
 * file, gets a new one. Without any history the settings page has to ask which file is the
 * original; once git holds the original, a reload settles a second copy and tells so in a notice.
 * The results are read from the files themselves.
 */
import { execFileSync } from "node:child_process";
import { copyFile, readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a file copied outside Tavro becomes an entry of its own, by the person's answer or by its history", async () => {
  const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
  const hero = `---\nid: hero\nname: Hero\nobject_uid: ${uid}\n---\nOnce upon a time.\n`;
  await using home = await worldOnDisk({ "characters/hero.md": hero, "characters/hero copy.md": hero });
  const file = (name: string) => join(home.world, "characters", name);

  await using tavro = await launchTavro(home);
  const { page } = tavro;
  await page.goto(`${page.url().split("#")[0]}#/settings?topic=world`);
  const question = page.getByTestId("identity-settings-asks");
  await question.getByRole("button", { name: "characters/hero", exact: true }).click();
  await question.waitFor({ state: "detached" });
  expect(await readFile(file("hero.md"), "utf8")).toBe(hero);
  const copy = await readFile(file("hero copy.md"), "utf8");
  expect(copy).not.toContain(uid);
  // A uid has 36 characters, so the pattern puts the old one back whatever the new one is.
  // Equality then shows that nothing else in the copy was touched.
  expect(copy.replace(/object_uid: .{36}/, `object_uid: ${uid}`)).toBe(hero);

  // Both are there, and each can be written in.
  await page.getByTestId("sidebar-browser").click();
  await page.locator('[data-key="character|hero"]').waitFor();
  await page.locator('[data-key="character|hero copy"]').waitFor();

  // Passing a name and an email here lets the commit work where git has no user set up.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: home.world });
  git("init", "-q");
  git("add", "--all");
  git("commit", "-q", "-m", "All");
  // Copied after the commit, so the history knows hero.md but not this file.
  await copyFile(file("hero.md"), file("another hero.md"));
  await page.reload();
  await page
    .getByTestId("identity-notice")
    .filter({ hasText: "characters/another hero.md was a copy of characters/hero.md" })
    .waitFor();
  expect(await readFile(file("another hero.md"), "utf8")).not.toContain(uid);
});
