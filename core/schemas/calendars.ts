// The calendars of one world, one file each. Nothing is cached, since the files may change at any time.

import { rm } from "node:fs/promises";
import path from "node:path";

import type { CalendarDefinition } from "../../common/calendars.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { CREATE_CLAIMED_CODE, publishExclusively } from "../disk/landing.ts";
import { stagedTempPathFor } from "../disk/staged-temp-names.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { generateObjectUid } from "../disk/object-uid.ts";
import { presentObjects, readObjectFiles } from "../formats/one-file-folder.ts";
import type { ObjectFileText } from "../formats/one-file-folder.ts";
import { saveOneFileObject } from "../entries/one-file-saves.ts";
import { BUNDLED_CALENDARS } from "../../common/built-in-calendars.ts";
import { readCalendarYaml, serialiseCalendarYaml } from "../formats/calendar-format.ts";
import { CALENDAR_MIGRATION_MARKER_PATH, CALENDARS_DIRNAME } from "../formats/calendar-names.ts";
import { installOnFirstRun } from "./first-run-install.ts";
import { diskIo } from "./migration-io.ts";

/** Installs the built-in calendars first where that has not happened. Never call it while holding the world lock. */
export async function listCalendars(root: string): Promise<CalendarDefinition[]> {
  await runFirstFireMigrationIfNeeded(root);
  return readCalendars(root);
}

/** Every valid calendar, by name. Never fails: a bad file is logged and passed over. */
async function readCalendars(root: string): Promise<CalendarDefinition[]> {
  const files = await readObjectFiles(path.join(root, CALENDARS_DIRNAME), "calendars");
  const { compare } = new Intl.Collator();
  const read = files.map((file) => ({ name: file.name, object: calendarIn(file) }));
  return (await presentObjects(root, "calendar", read)).sort((a, b) => compare(a.name, b.name));
}

function calendarIn({ name, text }: ObjectFileText): CalendarDefinition | null {
  const reading = readCalendarYaml(text);
  if (reading.ok) return reading.calendar;
  if (reading.fault === "yaml") {
    console.warn(`[devadidov] calendars: YAML parse failed; skipping (${name}):`, reading.error);
  } else {
    console.warn(`[devadidov] calendars: wrong shape; skipping (${name})`);
  }
  return null;
}

/**
 * Saves one calendar and answers them all. Throws on any refusal. Without `expected` the save does not notice that the
 * file changed since it was read.
 */
export async function upsertCalendar(
  root: string,
  calendar: CalendarDefinition,
  expected?: ByteToken,
): Promise<CalendarDefinition[]> {
  await saveOneFileObject(root, {
    intent: `Save calendar ${calendar.id}`,
    subsystem: "calendars:save",
    writer: "calendar",
    address: { kind: "calendar", id: calendar.id },
    data: calendar,
    expected,
  });
  return readCalendars(root);
}

export interface CalendarInstall {
  applied: boolean;
  /** Ids, in the order of writing. */
  calendarsWritten: string[];
}

/** Never call it while holding the world lock. */
export async function runFirstFireMigrationIfNeeded(root: string): Promise<CalendarInstall> {
  const written = await installOnFirstRun(
    root,
    {
      writer: "calendars:defaults-migration",
      marker: CALENDAR_MIGRATION_MARKER_PATH,
      logTag: "[calendars]",
    },
    () => installCalendars(root),
  );
  return { applied: written !== null, calendarsWritten: written ?? [] };
}

async function installCalendars(root: string): Promise<string[]> {
  const folder = path.join(root, CALENDARS_DIRNAME);
  await diskIo.mkdir(folder);
  const now = new Date().toISOString();
  const written: string[] = [];
  for (const calendar of BUNDLED_CALENDARS) {
    const copy = { ...calendar, object_uid: generateObjectUid(), created_at: now, updated_at: now };
    const file = path.join(folder, `${calendar.id}.yaml`);
    if (await createIfAbsent(file, serialiseCalendarYaml(copy))) written.push(calendar.id);
  }
  if (written.length > 0) signalIdentityFilesWritten(root, "bundled calendars were installed");

  const marker = `# Phase A item 6-2a calendar migration applied at ${now}\n`;
  await diskIo.writeFile(path.join(root, CALENDAR_MIGRATION_MARKER_PATH), marker);
  const plural = written.length === 1 ? "" : "s";
  console.log(`[calendars] First-fire migration: wrote ${written.length} bundled calendar${plural}`);
  return written;
}

/** The file appears whole, and never in the place of another: that one would be the person's own calendar. */
async function createIfAbsent(file: string, text: string): Promise<boolean> {
  const temporary = stagedTempPathFor(file);
  try {
    await diskIo.writeFile(temporary, text);
    await publishExclusively(temporary, file);
    return true;
  } catch (error) {
    await rm(temporary, { force: true });
    if ((error as NodeJS.ErrnoException).code === CREATE_CLAIMED_CODE) return false;
    throw error;
  }
}
