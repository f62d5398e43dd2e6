// The text of one calendar, `calendars/<id>.yaml`: the test that decides what is a calendar, its reader and writer, and
// what a save makes of the text on disk. Touches no disk.

import type { CalendarDefinition } from "../../common/calendars.ts";
import { canonicalLeapRule } from "../../common/calendars.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import { existingRecordIdentity, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { loadWithTexts, yamlCompat } from "../../common/yaml.ts";
import { CALENDAR_ANCHORS, DUMP_OPTIONS, preserveUnknownContent } from "./preserve-unknown-content.ts";

/** A fault of the text is mended in another way than a fault of its content, so the two are told apart. */
export type CalendarReading =
  | { ok: true; calendar: CalendarDefinition }
  | { ok: false; fault: "yaml"; error: unknown }
  | { ok: false; fault: "shape" };

export function readCalendarYaml(text: string): CalendarReading {
  let parsed: unknown;
  try {
    parsed = loadWithTexts(text, CALENDAR_TEXT_KEYS);
  } catch (error) {
    return { ok: false, fault: "yaml", error };
  }
  // Whoever empties the line by hand has no description, and still a calendar.
  if (isMapping(parsed) && parsed["description"] === null) delete parsed["description"];
  return isCalendarDefinition(parsed) ? { ok: true, calendar: parsed } : { ok: false, fault: "shape" };
}

export const CALENDAR_TEXT_KEYS: ReadonlySet<string> = new Set(
  "id name description positive negative season weekdays new full first_quarter last_quarter created_at updated_at".split(
    " ",
  ),
);

/** The calendar with every key of the file, known or not; null when the text is no calendar. */
export function parseCalendarYaml(text: string): CalendarDefinition | null {
  const reading = readCalendarYaml(text);
  return reading.ok ? reading.calendar : null;
}

/** Writes the known keys only. A save puts the others back from the disk. */
export function serialiseCalendarYaml(calendar: CalendarDefinition): string {
  const { object_uid, description, era_markers } = calendar;
  const record = {
    id: calendar.id,
    ...(object_uid !== undefined && object_uid !== null && { object_uid }),
    name: calendar.name,
    ...(description !== undefined && { description }),
    era_markers: { positive: era_markers.positive, negative: era_markers.negative },
    year_zero: calendar.year_zero,
    months: calendar.months.map(({ name, days, season }) => ({ name, days, season })),
    weekdays: [...calendar.weekdays],
    leap_rule: canonicalLeapRule(calendar.leap_rule),
    moons: calendar.moons.map(({ name, cycle_days, phase_symbols: symbols }) => ({
      name,
      cycle_days,
      ...(symbols && {
        phase_symbols: {
          new: symbols.new,
          full: symbols.full,
          first_quarter: symbols.first_quarter,
          last_quarter: symbols.last_quarter,
        },
      }),
    })),
    created_at: calendar.created_at,
    updated_at: calendar.updated_at,
  };
  return yamlCompat.dump(record, DUMP_OPTIONS);
}

/** The text a save lands, made from the calendar and the text it replaces (null: there is no file). */
export function prepareCalendarBytes(calendar: CalendarDefinition, prior: string | null): string {
  const { object_uid: _incoming, ...content } = calendar;
  const stamped: CalendarDefinition = {
    ...content,
    ...resolveObjectUidForWrite(existingRecordIdentity(prior)),
    updated_at: new Date().toISOString(),
  };
  // Before it is written out, since a calendar without months has no text at all.
  if (!isCalendarDefinition(stamped)) throw unreadableResult(calendar.id);
  const candidate = serialiseCalendarYaml(stamped);
  const text = prior === null ? candidate : preserveCalendarUnknownContent(prior, candidate, calendar.id);
  // The listing hides what is no calendar, and no later save would be accepted over it.
  if (!parseCalendarYaml(text)) throw unreadableResult(calendar.id);
  return text;
}

function preserveCalendarUnknownContent(prior: string, candidate: string, id: string): string {
  const known = parseCalendarYaml(prior);
  if (!known) {
    throw new Error(
      `calendar "${id}": the existing file could not be read as a calendar, so a save cannot prove what it would overwrite; refusing to replace it`,
    );
  }
  const merged = preserveUnknownContent(prior, candidate, serialiseCalendarYaml(known), CALENDAR_ANCHORS);
  if (!merged.ok) throw new Error(`calendar "${id}": ${merged.reason}`);
  return merged.bytes;
}

function unreadableResult(id: string): Error {
  return new Error(
    `calendar "${id}": a name, a length or another part that every calendar needs is missing or wrong. Nothing was saved.`,
  );
}

function isCalendarDefinition(value: unknown): value is CalendarDefinition {
  if (!isMapping(value)) return false;
  const { id, name, description, era_markers: eras, year_zero, months, weekdays, moons } = value;
  return (
    isFilledText(id) &&
    isFilledText(name) &&
    (description === undefined || typeof description === "string") &&
    isMapping(eras) &&
    isFilledText(eras["positive"]) &&
    isFilledText(eras["negative"]) &&
    typeof year_zero === "boolean" &&
    isFilledList(months) &&
    months.every(isMonth) &&
    isFilledList(weekdays) &&
    weekdays.every((weekday) => typeof weekday === "string") &&
    isLeapRule(value["leap_rule"]) &&
    Array.isArray(moons) &&
    moons.every(isMoon) &&
    isStamp(value["created_at"]) &&
    isStamp(value["updated_at"])
  );
}

function isMonth(value: unknown): boolean {
  return (
    isMapping(value) &&
    isFilledText(value["name"]) &&
    isAboveZero(value["days"]) &&
    typeof value["season"] === "string"
  );
}

function isLeapRule(value: unknown): boolean {
  if (!isMapping(value)) return false;
  const { kind, n, leap_month_index: month, leap_days } = value;
  if (kind === "none" || kind === "gregorian") return true;
  const isMonthIndex = month === 0 || isAboveZero(month);
  return kind === "every_n_years" && isAboveZero(n) && isMonthIndex && isAboveZero(leap_days);
}

function isMoon(value: unknown): boolean {
  if (!isMapping(value) || !isFilledText(value["name"]) || !isAboveZero(value["cycle_days"])) return false;
  const symbols = value["phase_symbols"];
  if (symbols === undefined) return true;
  return (
    isMapping(symbols) &&
    ["new", "full", "first_quarter", "last_quarter"].every((phase) => typeof symbols[phase] === "string")
  );
}

function isStamp(value: unknown): boolean {
  return isFilledText(value) && !Number.isNaN(Date.parse(value));
}

function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}

function isAboveZero(value: unknown): boolean {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}
