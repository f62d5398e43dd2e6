/*
 * Exercises the start scan on real temporary folders: reopening the remembered world, the recovery
 * switches and the look ahead. `start` plays one start of the application with a new settings
 * store, so settings pass from one start to the next through the disk alone. The active world is
 * module state shared by all tests, which is why it is reset after each of them.
 */
import { mkdir, mkdtemp, readdir, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { activeWorldRoot, onWorldChanged, setActiveWorld } from "../world/world-lease.ts";
import { createSettingsStore } from "../shell/settings.ts";
import { logInitialScan, lookAheadAtWorld, readSettingsAtStart } from "./start-scan.ts";
import type { StartScanServices } from "./start-scan.ts";
import { BUNDLED_SCHEMAS } from "../formats/entry-types/built-in-schemas.ts";
import { occupancyForProof, occupancyIndexStats } from "../world/occupancy/occupancy-index.ts";

let folder: string;
let world: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-scan-"));
  world = join(folder, "world");
  await mkdir(join(world, "characters"), { recursive: true });
  await writeFile(join(world, "characters", "mira.md"), "");
  // Silences the console and records its calls, which the tests below read as the scan's output.
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});

afterEach(async () => {
  vi.restoreAllMocks();
  // Without this the next test would begin with a world whose folder is already gone.
  setActiveWorld(null);
  await rm(folder, { recursive: true, force: true });
});

/** One start of the application over the same data folder. */
async function start(services: Partial<StartScanServices> = {}) {
  const settings = createSettingsStore({ dataFolder: folder, activeWorldRoot });
  const addRecentFolder = vi.fn<(folder: string) => Promise<[]>>(async () => []);
  await logInitialScan({
    remembered: await readSettingsAtStart(settings),
    recentFolders: {
      addRecentFolder,
      // The world is listed as opened before, so an empty folder at its path counts as the
      // leftover of a drive and not as a new world.
      listRecentFolders: async () => [{ path: world, opened_at: "2026-01-01T00:00:00.000Z" }],
    },
    firstScreen: { mayOpen: async () => true },
    argv: [],
    restoreTools: {},
    ...services,
  });
  return { settings, addRecentFolder };
}

/**
 * The store takes the path from `activeWorldRoot`, so the world is made active while an unrelated
 * setting is changed and saved. Setting it back to null leaves only the file to remember it.
 */
async function rememberWorld() {
  const { settings } = await start();
  setActiveWorld(world);
  await settings.change({ tutorialCompleted: true });
  setActiveWorld(null);
}

test("the world of the last time opens again, also after a start without its drive", async () => {
  await rememberWorld();
  await rename(world, join(folder, "unplugged"));
  // As the place of a drive that is not connected.
  await mkdir(world);
  const noticed = vi.fn<() => void>();
  const stopListening = onWorldChanged(noticed);
  const without = await start();
  // The path is null only in the current settings. The file keeps it, as the last start of this
  // test shows.
  expect(without.settings.current()).toMatchObject({ doverodizPath: null, tutorialCompleted: true });
  expect(without.addRecentFolder).not.toHaveBeenCalled();
  // The world was null before and stays null, yet listeners are told once that the start has
  // decided.
  expect(noticed).toHaveBeenCalledOnce();
  stopListening();

  expect(await readdir(world)).toEqual([]);
  // The empty folder goes first, because not every platform renames onto a folder that exists.
  await rm(world, { recursive: true });
  await rename(join(folder, "unplugged"), world);
  const { settings, addRecentFolder } = await start();
  expect(settings.current().doverodizPath).toBe(world);
  expect(addRecentFolder).toHaveBeenCalledWith(world);
});

test("recovery switches run in their own order, and one that fails stops neither the next nor the start", async () => {
  await rememberWorld();
  const ran: string[] = [];
  await start({
    argv: [
      "--restore-pre-master-store-registry",
      "--restore-pre-stage32-schemas",
      "--restore-pre-stage6-2a-calendars=1",
    ],
    restoreTools: {
      "--restore-pre-stage32-schemas": async (root) => {
        // Noted before the throw, so that the failed attempt still shows in the order.
        ran.push(`schemas of ${root}`);
        throw new Error("the disk is full");
      },
      "--restore-pre-stage6-2a-calendars": async () => {
        ran.push("calendars");
        return { applied: false, backupPath: null };
      },
      "--restore-pre-master-store-registry": async () => {
        ran.push("registry");
        return { applied: true, backupPath: "_packs.backup" };
      },
    },
  });
  // The registry switch came first in `argv` but runs after the schemas. Calendars are absent
  // because switches are compared as whole arguments, and `=1` makes that one a different string.
  expect(ran).toEqual([`schemas of ${world}`, "registry"]);
  expect(vi.mocked(console.error).mock.calls.flat().join(" ")).toContain("the disk is full");
  // The failed schemas switch reports through `console.error`, so the two lines of the registry
  // switch are all the warnings there are.
  expect(vi.mocked(console.warn).mock.calls.flat()).toEqual([
    "[devadidov] --restore-pre-master-store-registry: renamed _packs/ to _packs.backup",
    "[devadidov] next pack-registry:list IPC will re-run the registry migration",
  ]);
});

test("looking ahead while the browser starts spares the opening its scan, lists the files and writes nothing", async () => {
  await mkdir(join(world, "_schemas"));
  // The world needs at least one type, or the look ahead would skip the occupancy scan this test
  // is about.
  await writeFile(
    join(world, "_schemas/character.yaml"),
    BUNDLED_SCHEMAS.find(({ id }) => id === "character")!.yaml,
  );
  const files = await readdir(world, { recursive: true });
  setActiveWorld(world);
  // Only `setTimeout` is faked: the ten seconds before the listing pass at once, while reading the
  // disk goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  await lookAheadAtWorld();
  vi.runAllTimers();
  vi.useRealTimers();
  const { builds } = occupancyIndexStats();

  // Asks for the same folders and types as the look ahead did. An unchanged build count means its
  // index was used again.
  await occupancyForProof(world, { characters: "character" });
  expect(occupancyIndexStats().builds).toBe(builds);
  const list = `[devadidov] found 1 markdown file(s):\n  - ${join("characters", "mira.md")}`;
  // The timer does not wait for the listing it starts, so the test has to.
  await vi.waitFor(() => expect(console.log).toHaveBeenCalledWith(list));
  expect(await readdir(world, { recursive: true })).toEqual(files);
});
