/*
 * Checks, on real files in a temporary folder, that a known reading is handed back until its file
 * changes, and that a change shows even where the size or the modification time does not. Each
 * test starts with one file that says "old" and an empty `known`, which `readFiles` fills from one
 * `read` to the next. The clock is set a minute ahead because a reading is only kept once its file
 * is more than two seconds old.
 */
import { mkdir, mkdtemp, rename, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { writeEntryFile } from "../disk/world-file-access.ts";
import { type KnownReadings, readFiles } from "./file-readings.ts";

const PATH = "places/harbour.md";
let root: string;
let known: KnownReadings;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-readings-"));
  known = new Map();
  await mkdir(join(root, "places"));
  await writeFile(join(root, PATH), "old");
  // No test waits until its files are old enough to be known by their times.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(root, { recursive: true, force: true });
});

const read = async () => (await readFiles(root, [PATH], known))[0];

test.each<[what: string, change: () => Promise<unknown>, text: string | undefined]>([
  ["a save of as many letters", () => writeEntryFile(root, PATH, "new"), "new"],
  [
    "another program, which puts the old time back",
    async () => {
      const { atime, mtime } = await stat(join(root, PATH));
      await writeFile(join(root, PATH), "new");
      // The size and the modification time are now as before; what still gives the change away is
      // the change time, which `utimes` cannot set back.
      await utimes(join(root, PATH), atime, mtime);
    },
    "new",
  ],
  ["a removal", () => rm(join(root, PATH)), undefined],
  [
    "a world that is put in this one's place",
    async () => {
      await rename(join(root, "places"), join(root, "elsewhere"));
      await mkdir(join(root, "places"));
      await writeFile(join(root, PATH), "new");
    },
    "new",
  ],
])("a file is read once, and again after %s", async (_, change, text) => {
  const first = await read();
  expect(first?.text).toBe("old");
  // The same object, not just an equal text, shows that the file was not opened again.
  expect(await read()).toBe(first);
  await change();
  expect((await read())?.text).toBe(text);
});

test("what a link leads to is read each time", async () => {
  await rename(join(root, PATH), join(root, "real.md"));
  await symlink("../real.md", join(root, PATH));
  expect((await read())?.text).toBe("old");
  await writeFile(join(root, "real.md"), "new");
  expect((await read())?.text).toBe("new");
});

test("a file that was written a moment ago is read again: a second change need not show in its times", async () => {
  // With the real clock back, the file is too young for its reading to be kept.
  vi.restoreAllMocks();
  const first = await read();
  expect(await read()).not.toBe(first);
});
