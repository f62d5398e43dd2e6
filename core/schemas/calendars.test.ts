/*
 * Runs the calendar listing, saving, first-run install and active-calendar choice against a real
 * temporary world, made before each test and removed after it. Files are put in place by hand, the
 * functions under test run on them, and both their answers and what is left on disk are compared.
 * Disk failures are staged by spying on `diskIo` and the `plainFiles` namespace. Console warnings
 * are gathered in `warnings` for the tests that check them.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { CalendarDefinition } from "../../common/calendars.ts";
import * as plainFiles from "../base/plain-files.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import {
  getActiveCalendar,
  readActiveCalendarChoice,
  setActiveCalendar,
} from "../singletons/active-calendar.ts";
import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import {
  parseCalendarYaml,
  prepareCalendarBytes,
  serialiseCalendarYaml,
} from "../formats/calendar-format.ts";
import { MIGRATION_MARKER_FILENAME } from "../formats/calendar-names.ts";
import { listCalendars, upsertCalendar } from "./calendars.ts";
import { diskIo } from "./migration-io.ts";

let world: string;
let warnings: string[];
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "calendars-"));
  warnings = [];
  // Each warning becomes one string, its arguments joined by spaces, so an error logged after a
  // tag is part of the same entry.
  vi.spyOn(console, "warn").mockImplementation((...words: unknown[]) => void warnings.push(words.join(" ")));
  vi.spyOn(console, "log").mockImplementation(() => undefined);
});
afterEach(async () => {
  // Without this, a refusal staged on `diskIo` in one test would still hold in the next one.
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

const inFolder = (name: string): string => path.join(world, "calendars", name);
/**
 * Writes past the save engine, as a person with an editor would. The folder need not exist yet.
 */
async function put(name: string, text: string): Promise<void> {
  await mkdir(inFolder(""), { recursive: true });
  await writeFile(inFolder(name), text);
}

/**
 * A valid calendar that strains the format: 29.5 is no whole number of days, and leap month 99
 * points far past the two months.
 */
const TIDES: CalendarDefinition = {
  ...GREGORIAN_DEFINITION,
  id: "tides",
  name: "Tides",
  months: [
    { name: "Ebb", days: 29.5, season: "" },
    { name: "Flow", days: 30, season: "" },
  ],
  leap_rule: { kind: "every_n_years", n: 4, leap_month_index: 99, leap_days: 1 },
  moons: [],
};

test("a fresh world gets the Gregorian calendar once, however many ask", async () => {
  // Both calls start before anything is written. They share one install run, so both answers carry
  // the same generated `object_uid`.
  const answers = await Promise.all([listCalendars(world), listCalendars(world)]);
  const [calendar] = answers[0];
  expect(answers[1]).toEqual(answers[0]);
  // The install stamps both times from one `now`, so they equal each other but not the time in the
  // built-in definition.
  expect(calendar).toEqual({
    ...GREGORIAN_DEFINITION,
    object_uid: expect.stringMatching(/^[0-9a-f-]{36}$/) as string,
    created_at: calendar!.updated_at,
    updated_at: expect.not.stringMatching("2026-05-07") as string,
  });
  // The exact list also proves that no staged temporary file stays behind.
  expect((await readdir(inFolder(""))).toSorted()).toEqual([MIGRATION_MARKER_FILENAME, "gregorian.yaml"]);
  expect(Object.keys(parseCalendarYaml(await readFile(inFolder("gregorian.yaml"), "utf8"))!).join()).toBe(
    "id,object_uid,name,description,era_markers,year_zero,months,weekdays,leap_rule,moons,created_at,updated_at",
  );

  // The marker is still there, so the install doesn't run again and a deleted calendar stays
  // deleted.
  await rm(inFolder("gregorian.yaml"));
  expect(await listCalendars(world)).toEqual([]);
});

test("a world that may only be read is listed as it is", async () => {
  await put("tides.yaml", serialiseCalendarYaml(TIDES));
  const refuse = (code: string) =>
    vi.spyOn(diskIo, "writeFile").mockRejectedValue(Object.assign(new Error("no"), { code }));
  refuse("EROFS");
  expect(await listCalendars(world)).toMatchObject([{ id: "tides" }]);
  // The refused install left no marker, so this listing tries again. A full disk is no write ban,
  // and its error reaches the caller.
  refuse("ENOSPC");
  await expect(listCalendars(world)).rejects.toThrow("no");
});

test("the install leaves a calendar of the person's own alone", async () => {
  const own = serialiseCalendarYaml({ ...TIDES, id: "gregorian" });
  await put("gregorian.yaml", own);
  // The file name is taken, so the install skips this calendar but still writes its marker.
  expect(await listCalendars(world)).toMatchObject([{ name: "Tides" }]);
  expect(await readFile(inFolder("gregorian.yaml"), "utf8")).toBe(own);
  expect((await readdir(inFolder(""))).toSorted()).toEqual([MIGRATION_MARKER_FILENAME, "gregorian.yaml"]);

  await rm(world, { recursive: true });
  // With the world's folder gone the install must stop before its `mkdir`, which could bring the
  // world back as an empty one.
  await expect(listCalendars(world)).rejects.toThrow("is not there");
  await expect(readdir(world)).rejects.toThrow("ENOENT");
});

test("a save keeps what a newer version wrote, with the month it belongs to", async () => {
  const newer = serialiseCalendarYaml({ ...TIDES, object_uid: "mine" })
    .replace("  - name: Ebb\n", "  - name: Ebb\n    festival: Low Water\n")
    .concat("zodiac: crab\n");
  await put("tides.yaml", newer);
  // Ebb moves from first to second place, so `festival` can't be carried over by position. The
  // file's own `object_uid` must win over the copied one.
  const reordered = { ...TIDES, object_uid: "copied", months: TIDES.months.toReversed() };
  await upsertCalendar(world, reordered, entryByteHash(newer));

  const saved = await readFile(inFolder("tides.yaml"), "utf8");
  expect(parseCalendarYaml(saved)).toMatchObject({
    object_uid: "mine",
    months: [{ name: "Flow" }, { name: "Ebb", festival: "Low Water" }],
    zodiac: "crab",
  });
  // Neither old month is left, so `festival` has no month to go to. The save refuses instead of
  // dropping it.
  const renamed = { ...TIDES, months: [{ name: "Neap", days: 1, season: "" }] };
  await expect(upsertCalendar(world, renamed)).rejects.toThrow('calendar "tides": this file carries content');
  await expect(upsertCalendar(world, TIDES, "absent")).rejects.toMatchObject({ status: "target-exists" });
  expect(await readFile(inFolder("tides.yaml"), "utf8")).toBe(saved);
});

test("a calendar that the next reader would refuse is never written", async () => {
  const broken: object[] = [
    { months: [{ name: "", days: 1, season: "" }] },
    { months: undefined },
    { weekdays: [null] },
    { moons: [{ name: "Luna", cycle_days: 0 }] },
    { moons: [{ name: "Luna", cycle_days: 1, phase_symbols: null }] },
    { leap_rule: { kind: "every_n_years", n: 4 } },
    { created_at: "long ago" },
  ];
  for (const changes of broken) {
    const save = upsertCalendar(world, { ...TIDES, ...changes } as CalendarDefinition);
    await expect(save).rejects.toThrow('calendar "tides": a name, a length');
  }
  // The refusal comes so early that not even the folder has been made.
  await expect(readdir(inFolder(""))).rejects.toThrow("ENOENT");
  // The unchanged calendar passes, so each refusal above is due to the one field that was spoilt.
  expect(parseCalendarYaml(prepareCalendarBytes(TIDES, null))).toMatchObject({ months: TIDES.months });
  expect(() => prepareCalendarBytes(TIDES, "id: tides\n")).toThrow("refusing to replace it");
});

test("the listing tells a damaged text from a damaged calendar", async () => {
  // The bracket is never closed, so this isn't YAML at all. The next file parses, but has a list
  // where a time belongs; an empty description, as in the third, is accepted.
  await put("a.yaml", "id: [");
  await put("b.yaml", serialiseCalendarYaml(TIDES).replace(/created_at: .*/, "created_at: [soon]"));
  await put("tides.yaml", serialiseCalendarYaml(TIDES).replace(/description: .*/, "description:"));
  expect(await listCalendars(world)).toMatchObject([{ id: "gregorian" }, { id: "tides" }]);
  // The files are read side by side.
  expect(warnings.toSorted()).toEqual([
    expect.stringContaining("[devadidov] calendars: YAML parse failed; skipping (a.yaml):"),
    "[devadidov] calendars: wrong shape; skipping (b.yaml)",
  ]);
});

const BOTH = [{ id: "gregorian" }, { id: "tides" }];
const config = (): Promise<string> => readFile(inFolder("_config.json"), "utf8");

test("a calendar that another program holds for a moment is listed all the same", async () => {
  await put("tides.yaml", serialiseCalendarYaml(TIDES));
  // Gets the install out of the way, so that the staged failures below hit the listing's own
  // reads.
  await listCalendars(world);
  const held = Object.assign(new Error("held"), { code: "EBUSY" });
  // Two reads fail, then the real function answers again. Both calendars appear only if a failed
  // read is repeated.
  vi.spyOn(plainFiles, "readPlainText").mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  expect(await listCalendars(world)).toMatchObject(BOTH);
});

test("a choice is kept with everything else in its file, and repointed when its calendar is gone", async () => {
  await mkdir(inFolder(""));
  // Without a choice on file a listed calendar is answered, and asking creates no file.
  expect(await getActiveCalendar(world, BOTH)).toBe("gregorian");
  await expect(config()).rejects.toThrow("ENOENT");

  await setActiveCalendar(world, "tides", "absent");
  expect(await config()).toBe('{\n  "active_calendar_id": "tides"\n}\n');
  await expect(setActiveCalendar(world, "gregorian", "absent")).rejects.toMatchObject({
    status: "target-exists",
  });

  await put("_config.json", '{"week.start": 1, "active_calendar_id": "tides"}');
  expect(await getActiveCalendar(world, BOTH)).toBe("tides");
  // No tides.yaml exists and the list lacks it, so the choice moves to the first one listed. The
  // unknown `week.start` survives the rewrite.
  expect(await getActiveCalendar(world, [{ id: "first" }, { id: "second" }])).toBe("first");
  expect(await config()).toBe('{\n  "active_calendar_id": "first",\n  "week.start": 1\n}\n');
  expect(await getActiveCalendar(world, [])).toBe("");
});

test("a calendar that cannot be read for now stays the chosen one", async () => {
  await setActiveCalendar(world, "tides", "absent");
  await put("tides.yaml", "a: [");
  // The file is there but unreadable, so another calendar is answered for now while the stored
  // choice stays as it was.
  expect(await getActiveCalendar(world, [{ id: "gregorian" }])).toBe("gregorian");
  expect(await config()).toContain('"tides"');
});

test("the active calendar stays so while another program holds its file", async () => {
  await setActiveCalendar(world, "tides", "absent");
  await put("tides.yaml", serialiseCalendarYaml(TIDES));
  const held = Object.assign(new Error("held"), { code: "EBUSY" });
  // One held read must not count as a missing calendar: the answer stays "tides" although the list
  // lacks it.
  vi.spyOn(plainFiles, "readPlainFile").mockRejectedValueOnce(held);
  expect(await getActiveCalendar(world, [{ id: "gregorian" }])).toBe("tides");
});

test("a damaged choice stops no reader, and nothing writes over it", async () => {
  await put("_config.json", "not json");
  expect(await getActiveCalendar(world, BOTH)).toBe("gregorian");
  expect(await getActiveCalendar(world, [{ id: "tides" }])).toBe("tides");
  expect(warnings.at(-1)).toMatch(/^\[active calendar\] file left unchanged: /);
  await expect(setActiveCalendar(world, "tides")).rejects.toThrow(
    "the existing file is not in a form this version of Tavro can safely rewrite",
  );
  expect(await config()).toBe("not json");

  await rm(inFolder("_config.json"));
  // A folder in the file's place makes reading fail for a reason other than absence, which must
  // not pass for "no choice yet".
  await mkdir(inFolder("_config.json"));
  expect(await readActiveCalendarChoice(world)).toEqual({
    ok: false,
    detail: "the active-calendar setting could not be read",
  });
  expect(await getActiveCalendar(world, [{ id: "tides" }])).toBe("tides");
  // The cast gets a number past the type checker, to reach the check made at run time.
  await expect(setActiveCalendar(world, 5 as unknown as string)).rejects.toThrow("no calendar was named");
});
