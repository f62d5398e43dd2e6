/*
 * Runs the settings actions against real files in a throwaway world directory. One table checks
 * that planning an action gives the same text as the family's own save leaves on disk. The other
 * tests damage a file or an action by hand and check that the damage is listed, or that the change
 * is refused with a message a person can act on. The tests share nothing but constants and the
 * variable that holds the directory, which is set anew before each test.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { SingletonAction } from "../../common/cross-family.ts";
import { DEFAULT_EVENT_TYPES } from "../../common/world-settings.ts";
import type { Variable } from "../../common/world-settings.ts";
import { setActiveCalendar } from "./active-calendar.ts";
import { listDamagedSettings } from "./damaged-settings.ts";
import { writeEventTypes } from "./event-types.ts";
import { namingIgnores } from "./ignore-lists.ts";
import { setNamePattern } from "./name-patterns.ts";
import { upsertPreset } from "./sim-presets.ts";
import { planSingletonAction } from "./settings-files.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { writeAnchors } from "./timeline-anchors.ts";
import { upsertVariable } from "./variables.ts";
import { setWorldProfile } from "./world-profile.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "actions-"));
});
afterEach(() => rm(world, { recursive: true, force: true }));

/**
 * Claims that no file is there yet, which holds for the first write into a fresh world.
 */
const noFile = { kind: "absent" } as const;
const gold: Variable = { name: "gold", type: "integer", scope: "global" };
const noValues = { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} };
const start = { id: "start", name: "Start", values: noValues, relationships: {} };
const anchors = [{ id: "a", year: 1, era: "AE", label: "Founding" }];
const steps = [{ kind: "text", text: "of" }] as const;
const profile = { world_type: "rpg", genre: null, genre_name: null };

// Each row pairs an action as data with the direct save of the same change. Both sides of a row
// must carry the same values, or the comparison says nothing.
test.each<[SingletonAction, () => Promise<unknown>]>([
  [{ family: "variables", action: { kind: "upsert", variable: gold } }, () => upsertVariable(world, gold)],
  [{ family: "sim-presets", action: { kind: "upsert", preset: start } }, () => upsertPreset(world, start)],
  [
    { family: "event-types", types: DEFAULT_EVENT_TYPES.slice(1) },
    () => writeEventTypes(world, DEFAULT_EVENT_TYPES.slice(1), noFile),
  ],
  [{ family: "timeline-anchors", anchors }, () => writeAnchors(world, anchors, noFile)],
  [{ family: "active-calendar", id: "elven" }, () => setActiveCalendar(world, "elven")],
  [{ family: "name-patterns", culture: "elves", steps }, () => setNamePattern(world, "elves", [...steps])],
  [{ family: "world-profile", profile }, () => setWorldProfile(world, profile)],
])("%o lands the bytes of the family's own save", async (action, saveByItself) => {
  // Null stands for the missing file, so the plan starts from the same state that the save finds
  // in the empty world.
  const planned = await planSingletonAction(world, action)(null);
  await saveByItself();
  expect(planned).toBe(await readFile(path.join(world, singletonPath(action.family)), "utf8"));
});

test("a list with an element that no save can place counts as damaged", async () => {
  const [battle] = DEFAULT_EVENT_TYPES;
  await writeEventTypes(world, [battle!], noFile);
  expect(await listDamagedSettings(world)).toEqual([]);
  const place = singletonPath("event-types");
  // The duel has an id and a name and nothing else. The battle beside it is the one that passed
  // just before, so the duel alone makes the difference.
  await writeFile(path.join(world, place), JSON.stringify([battle, { id: "duel", name: "Duel" }]));
  expect(await listDamagedSettings(world)).toEqual([place]);
});

test("one ignored name that cannot be read blocks the others, and the refusal says where and what to do", async () => {
  const place = path.join(world, singletonPath("ignores:naming"));
  await mkdir(path.dirname(place));
  // Without quotes, YAML reads the value as a date and not as text, so it could not be written
  // back as it stood.
  await writeFile(place, "version: 1\nignores:\n  - phrase: Ash\n    ignored_at: 2026-01-01\n");
  await expect(namingIgnores.upsertIgnore(world, { phrase: "Elm" })).rejects.toThrow(
    /“_config\/naming-ignores\.yaml” .* date without quotes.* mend it\./,
  );
});

test("what is no change of its family is refused instead of written", () => {
  // The refusal is thrown while planning, not through a promise, so the call is wrapped in a
  // function.
  expect(() => planSingletonAction(world, { family: "event-types", types: "all" })(null)).toThrow("new list");
  expect(() => planSingletonAction(world, { family: "pack-registry" })(null)).toThrow(
    "unknown registry action",
  );
});
