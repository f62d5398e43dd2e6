import fs from "node:fs";
import { mkdtemp, rm, utimes, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { readPlainText } from "./plain-files.ts";
import { setSaveNoticeListener } from "./save-notices.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "held-files-"))));
afterEach(async () => {
  vi.useRealTimers();
  setSaveNoticeListener(null);
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  await rm(folder, { recursive: true });
});

function holdAll(): void {
  vi.spyOn(fs, "openSync").mockImplementation(() => {
    throw Object.assign(new Error("held"), { code: "EBUSY" });
  });
  syncBuiltinESMExports();
}

test("the person hears once of what stays held, and a version that nobody knows is no old one", async () => {
  const [tides, moons] = ["tides.yaml", "moons.yaml"].map((name) => join(folder, name)) as [string, string];
  for (const file of [tides, moons]) await writeFile(file, "old");
  const read = () => Promise.all([tides, moons].map(readPlainText));
  await read();

  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const told = vi.fn<(message: string) => void>();
  setSaveNoticeListener(told);
  holdAll();
  for (let time = 0; time < 2; time++) {
    expect(await read()).toEqual(["old", "old"]);
    vi.advanceTimersByTime(10_000);
  }
  expect(told).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/tides.yaml and 1 other file at/));

  fs.appendFileSync(moons, "er");
  await expect(readPlainText(moons)).rejects.toThrow("held");
  vi.advanceTimersByTime(9000);
  fs.appendFileSync(tides, "er");
  await expect(readPlainText(tides)).rejects.toThrow("held");
  vi.advanceTimersByTime(1000);
  // The other one has only just been written.
  expect(told).toHaveBeenLastCalledWith(expect.stringMatching(/moons.yaml at/));
  vi.advanceTimersByTime(10_000);
  expect(told).toHaveBeenLastCalledWith(expect.stringMatching(/tides.yaml at/));
});

test("of two versions that a coarse clock cannot tell apart, the later one is answered", async () => {
  const file = join(folder, "tides.yaml");
  for (const text of ["old", "new"]) {
    await writeFile(file, text);
    await utimes(file, 1, 1);
    await readPlainText(file);
  }
  holdAll();
  expect(await readPlainText(file)).toBe("new");
});
