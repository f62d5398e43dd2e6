/*
 * Uses real files in a fresh folder to check that work on one path runs in turn, that a file is
 * replaced whole and that a damaged one is kept. Listing the folder shows whether a temporary file
 * was left over.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { keepUnreadableAside, withStateFile, writeFileAtomically } from "./state-files.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "state-files-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("writes to one file land in the order of the calls, and leave nothing else behind", async () => {
  const path = join(folder, "state.json");
  // The first text takes longest to write, so without the queue it could land after the others.
  const contents = ["x".repeat(5_000_000), "second", "last"];
  await Promise.all(contents.map((content) => writeFileAtomically(path, content)));
  expect(await readFile(path, "utf8")).toBe("last");
  expect(await readdir(folder)).toEqual(["state.json"]);
});

test("concurrent changes of one file lose nothing, even when one of them fails", async () => {
  const path = join(folder, "counter");
  await writeFile(path, "0");
  // The count is read inside the queued work; read earlier, two calls could both see 0 and one
  // addition would be lost.
  const add = () =>
    withStateFile(path, async (file) => file.write(String(Number(await readFile(path, "utf8")) + 1)));
  const failing = withStateFile(path, () => Promise.reject(new Error("no")));
  await Promise.all([add(), expect(failing).rejects.toThrow("no"), add(), add()]);
  expect(await readFile(path, "utf8")).toBe("3");
});

test("a failed write keeps the old file and removes its temporary file", async () => {
  const path = join(folder, "taken");
  // A folder under the target's name lets the temporary file be written and makes the rename fail.
  await mkdir(path);
  await expect(writeFileAtomically(path, "new")).rejects.toThrow("EISDIR");
  expect(await readdir(folder)).toEqual(["taken"]);
});

test("a file for this user only is never readable by others", async () => {
  const path = join(folder, "secret");
  await writeFileAtomically(path, "token", { mode: 0o600 });
  expect((await stat(path)).mode & 0o777).toBe(0o600);
});

test("every unreadable file is kept under its own name, and stays in place until it is replaced", async () => {
  const path = join(folder, "state.json");
  // One fixed time gives both kept files the same stamp, so the second needs the ending -2.
  const now = new Date("2026-01-05T10:20:30.456Z");
  expect(await keepUnreadableAside(path, now)).toBeNull();
  for (const damaged of ["{first", "{second"]) {
    await writeFileAtomically(path, damaged);
    // This adds a second name for the same file. The next write renames a new file into place, so
    // the kept name still leads to the old text.
    await keepUnreadableAside(path, now);
    expect(await readFile(path, "utf8")).toBe(damaged);
  }
  await writeFileAtomically(path, "{}");
  expect(await readFile(`${path}.unreadable-20260105T102030456Z`, "utf8")).toBe("{first");
  expect(await readFile(`${path}.unreadable-20260105T102030456Z-2`, "utf8")).toBe("{second");
});
