/*
 * Tests the settings store against real files in a temporary folder, made anew for each test. Most
 * tests put a file in place, go through `launch` as the application would, and then compare the
 * record in memory with what lies on the disk. The folder is listed as well, because a leftover
 * temporary file or a missing kept copy shows only there. The last test runs the store in
 * processes of its own and kills them while they write.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { build } from "esbuild";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { AppSettings } from "../../common/settings.ts";
import { createSettingsStore, newInstallSettings } from "./settings.ts";
import type { SettingsStore } from "./settings.ts";

let dataFolder: string;
let file: string;
let openWorld: string | null;
let settings: SettingsStore;

beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "settings-"));
  file = join(dataFolder, "halvek-settings.json");
  openWorld = null;
  // The store asks for the open world on each call, so a test can set `openWorld` later and the
  // next write carries it.
  settings = createSettingsStore({ dataFolder, activeWorldRoot: () => openWorld });
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  vi.spyOn(console, "log").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(dataFolder, { recursive: true, force: true });
});

const stored = async () => JSON.parse(await readFile(file, "utf8")) as AppSettings;

/** What the start-up does. */
async function launch(): Promise<AppSettings> {
  // The order matters: the file is migrated before it is read, and what was read is then taken
  // over, so that a later change builds on it and not on the defaults.
  await settings.migrateLegacyThemeSettings();
  const read = await settings.readSettings();
  settings.hydrateSettings(read);
  return read;
}

test("a new computer starts on the light theme, and has no file until something changes", async () => {
  expect(await launch()).toEqual(newInstallSettings());
  expect(settings.current().accessibility.theme).toBe("vellum");
  expect(await readdir(dataFolder)).toEqual([]);
  openWorld = "/worlds/ardeth";
  await settings.change({ tutorialCompleted: true });
  // The text is compared, not the parsed record, so the order of the keys and the indent count
  // too. `doverodizPath` stands first although the store adds it last in memory; the write puts
  // the keys in order.
  expect(await readFile(file, "utf8")).toBe(
    JSON.stringify(
      { ...newInstallSettings(), doverodizPath: "/worlds/ardeth", tutorialCompleted: true },
      null,
      2,
    ),
  );
});

test.each(["", '{"tutorialCompleted": true, "customTh', "12"])(
  "settings that cannot be understood (%j) are kept aside before the first write",
  async (damaged) => {
    await writeFile(file, damaged);
    const read = await launch();
    // This tells a damaged file from a missing one: a new install would have got a theme here.
    expect(read.accessibility).not.toHaveProperty("theme");
    expect(await readdir(dataFolder)).toHaveLength(1);

    // Both changes enter the record before either write ends, so the second text holds both. Only
    // the first write finds the file marked unreadable, which is why exactly one copy is kept.
    await Promise.all([
      settings.change({ tutorialCompleted: true }),
      settings.change({ git: { autoCommit: false } }),
    ]);
    expect(await stored()).toMatchObject({ tutorialCompleted: true, git: { autoCommit: false } });
    const kept = (await readdir(dataFolder)).filter((name) => name !== "halvek-settings.json");
    expect(kept).toEqual([expect.stringMatching(/^halvek-settings\.json\.unreadable-\d{8}T\d{9}Z$/)]);
    expect(await readFile(join(dataFolder, kept[0] ?? ""), "utf8")).toBe(damaged);
  },
);

// Each section is judged field by field. The interval 999 is below the least accepted 1000 and
// becomes 60000, a rate of 0 is not above zero, and the text "true" is not the value true. The
// filter keeps its outer blanks, since trimming only serves to find out whether it is empty.
test("a value that no rule accepts takes its default, and the rest of the file stays", async () => {
  await writeFile(
    file,
    JSON.stringify({
      doverodizPath: 5,
      view: { spoilerThreshold: "All", worldFilter: " Ardeth " },
      git: [],
      naming: { backgroundScanEnabled: true, backgroundScanIntervalMs: 999 },
      currency: { usdToGbpRate: 0 },
      tutorialCompleted: "true",
    }),
  );
  expect(await launch()).toMatchObject({
    doverodizPath: null,
    view: { spoilerThreshold: "all", worldFilter: " Ardeth " },
    git: { autoCommit: true },
    naming: { backgroundScanEnabled: true, backgroundScanIntervalMs: 60_000 },
    currency: { usdToGbpRate: 0.79 },
    tutorialCompleted: false,
  });
});

test("an old theme is migrated once, and keys of a newer version survive that", async () => {
  await writeFile(file, JSON.stringify({ accessibility: { theme: "dark" }, newer: { kept: true } }));
  await launch();
  const migrated = await readFile(file, "utf8");
  // The migration writes back the stored record itself, without filling in defaults or dropping
  // unknown keys; an ordinary write would keep only the known ones.
  expect(JSON.parse(migrated)).toEqual({ accessibility: { theme: "hearth" }, newer: { kept: true } });
  expect(await readdir(dataFolder)).toHaveLength(1);
  await launch();
  // The second launch finds nothing to migrate, so it neither writes nor logs.
  expect(console.log).toHaveBeenCalledTimes(1);
});

test("a change whose write failed does not come true with the next one", async () => {
  // A plain file where the data folder should be makes `mkdir` fail, and with it the whole write.
  // Once it is removed, the same store can create the folder.
  const nowhere = join(dataFolder, "taken");
  await writeFile(nowhere, "");
  settings = createSettingsStore({ dataFolder: nowhere, activeWorldRoot: () => null });
  await expect(settings.change({ tutorialCompleted: true })).rejects.toThrow("EEXIST");
  expect(settings.current().tutorialCompleted).toBe(false);
  await rm(nowhere);
  await settings.change({ git: { autoCommit: false } });
  file = join(nowhere, "halvek-settings.json");
  // Had the failed change stayed in memory, this write would have stored `tutorialCompleted` as
  // true.
  expect(await stored()).toMatchObject({ tutorialCompleted: false, git: { autoCommit: false } });
});

test("a process killed at any moment leaves settings that parse", async () => {
  const program = join(dataFolder, "write-for-ever.mjs");
  // Each round writes one digit repeated to a very different length: once in round 0, 7920 times
  // in round 1. Remains of an earlier, longer text would therefore break the JSON or mix the
  // digits.
  const entry = `
    import { createSettingsStore } from "./settings.ts";
    const settings = createSettingsStore({ dataFolder: process.argv[2], activeWorldRoot: () => null });
    for (let round = 0; ; round++) {
      const worldFilter = String(round % 10).repeat(1 + ((round * 7919) % 300_000));
      await settings.change({ view: { spoilerThreshold: "all", worldFilter } });
      if (round === 0) console.log("writing");
    }`;
  // The child is started with plain Node, so the store and all it imports are bundled into one
  // module first.
  await build({
    stdin: { contents: entry, resolveDir: import.meta.dirname, loader: "ts" },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
  });
  const killAfter = async (milliseconds: number) => {
    const folder = join(dataFolder, String(milliseconds));
    const writer = spawn(process.execPath, [program, folder], { stdio: ["ignore", "pipe", "inherit"] });
    // The program prints after its first write is complete, so a settings file exists before the
    // kill, however short the delay.
    await once(writer.stdout, "data");
    await new Promise((resolve) => setTimeout(resolve, milliseconds));
    writer.kill("SIGKILL");
    await once(writer, "exit");
    const left = JSON.parse(await readFile(join(folder, "halvek-settings.json"), "utf8")) as AppSettings;
    // The back reference accepts one digit repeated to the end, so the value must come whole from
    // a single round.
    expect(left.view.worldFilter).toMatch(/^(\d)\1*$/);
  };
  await Promise.all([0, 3, 7, 12, 18, 25, 33, 42].map(killAfter));
});
