import fs from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, expect, test, vi } from "vitest";

import { readPlainText } from "./plain-files.ts";
import { setSaveNoticeListener } from "./save-notices.ts";

afterEach(() => {
  vi.useRealTimers();
  setSaveNoticeListener(null);
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

test("the person hears once of what stays held, and a version that nobody knows is no old one", async () => {
  const folder = await mkdtemp(join(tmpdir(), "held-files-"));
  const [tides, moons] = ["tides.yaml", "moons.yaml"].map((name) => join(folder, name)) as [string, string];
  for (const file of [tides, moons]) await writeFile(file, "old");
  const read = () => Promise.all([tides, moons].map(readPlainText));
  await read();

  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const told = vi.fn<(message: string) => void>();
  setSaveNoticeListener(told);
  vi.spyOn(fs, "openSync").mockImplementation(() => {
    throw Object.assign(new Error("held"), { code: "EBUSY" });
  });
  syncBuiltinESMExports();
  for (let time = 0; time < 2; time++) {
    expect(await read()).toEqual(["old", "old"]);
    vi.advanceTimersByTime(10_000);
  }
  expect(told).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/tides.yaml and 1 other file at/));

  fs.appendFileSync(moons, "er");
  await expect(readPlainText(moons)).rejects.toThrow("held");
  vi.advanceTimersByTime(10_000);
  expect(told).toHaveBeenLastCalledWith(expect.stringMatching(/moons.yaml at/));
  await rm(folder, { recursive: true });
});
