/** What becomes of a world's dates when its calendar changes: they name their month and era, as in "1204 AD, March 15". */
import { dequal } from "dequal";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { dateText, roundedDateText, sameDate } from "../../editing/dates/date-text.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import {
  datePrecision,
  formatCalendarDate,
  isValidCalendarDate,
  ownCalendarOf,
  parseCalendarDate,
  type CalendarDate,
} from "../../store/rules/calendar.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";
import { parseTimelineDate } from "../timeline/timeline-dates.ts";
import type { MonthRow } from "./calendar-form.ts";

export interface DatesAfterChange {
  /** The entries whose dates take the new names. */
  followed: LoadedEntry[];
  /** How many dates the changed calendar has no day or no words for. */
  lost: number;
}

const datesNamed = (...ids: string[]): SchemaFieldDef[] => ids.map((id) => ({ id, name: id, type: "date" }));
/** The dates that Tavro keeps in the rows of lists which no entry type describes. */
const DATES_IN_ROWS: ReadonlyMap<string, readonly SchemaFieldDef[]> = new Map([
  ["past_owners", datesNamed("held_from", "held_until")],
  ["roles", datesNamed("active_from", "active_to")],
  ["tenures", datesNamed("start", "end")],
]);

/** Where each month is now, or -1. Without the form's rows it is known by its name and, when that is gone, by its place. */
function monthsAfter(
  before: CalendarDefinition,
  after: CalendarDefinition,
  rows: readonly MonthRow[],
): number[] {
  const moved = before.months.map((month) => rows.findIndex(({ was }) => was === month));
  if (moved.some((place) => place >= 0)) return moved;
  const namesIn = ({ months }: CalendarDefinition) => months.map(({ name }) => name);
  return placesByName(namesIn(before), namesIn(after));
}

function placesByName(before: readonly string[], after: readonly string[]): number[] {
  const placeIn = (names: readonly string[], wanted: string | undefined) =>
    names.findIndex((name) => name.toLowerCase() === wanted?.toLowerCase());
  const isSameCount = before.length === after.length;
  return before.map((name, place) => {
    // Two may have the same name.
    const now = after[place] === name ? place : placeIn(after, name);
    return now < 0 && isSameCount && placeIn(before, after[place]) < 0 ? place : now;
  });
}

const weekdaysAfter = (before: CalendarDefinition, after: CalendarDefinition): number[] =>
  placesByName(before.weekdays, after.weekdays);

/** What the dates of a calendar become when it changes; null for one that the changed calendar has no day or no words for. */
export interface ChangedDates {
  /** Otherwise every day that is kept in numbers stays as it is. */
  movesMonths: boolean;
  text: (text: string) => string | null;
  /** What stays of a date that is lost. In numbers it would name another month now. */
  lostText: (text: string) => string;
  day: (date: CalendarDate) => CalendarDate | null;
  /** Of a rule such as "the third Fireday". */
  weekday: (place: number) => number | null;
}

/** Whether a date means the same under both, so that none has to follow. */
export function haveSameDates(one: CalendarDefinition, other: CalendarDefinition): boolean {
  const [before, after] = [one, other].map(({ era_markers, year_zero, months, leap_rule }) => {
    return [era_markers, year_zero, leap_rule, months.map(({ name, days }) => [name, days])];
  });
  return dequal(before, after) && weekdaysAfter(one, other).every((place, was) => place === was);
}

/** `rows` are the months of the form that `after` was made from. */
export function changedDates(
  before: CalendarDefinition,
  after: CalendarDefinition,
  rows: readonly MonthRow[] = [],
): ChangedDates {
  const months = monthsAfter(before, after, rows);
  const weekdays = weekdaysAfter(before, after);
  const isDay = ({ year, monthIndex, day }: CalendarDate) =>
    isValidCalendarDate(year, monthIndex, day, after);
  const moved = (date: CalendarDate) => ({ ...date, monthIndex: months[date.monthIndex] ?? -1 });
  /** "1204, March 15" has its place on the timeline all the same. Only the words for the era and the month change. */
  function roughText(text: string): string | null {
    const date = parseTimelineDate(text, before);
    if (!date) return text;
    const side = date.era === before.era_markers.positive ? "positive" : "negative";
    const [year = "", ...rest] = text.split(",");
    const yearAfter = withWord(year, before.era_markers[side], after.era_markers[side]);
    if (date.monthIndex === undefined) return [yearAfter, ...rest].join(",");

    const place = months[date.monthIndex - 1] ?? -1;
    const monthAfter = after.months[place]?.name;
    if (monthAfter === undefined) return null;
    const month = withWord(rest[0]!, before.months[date.monthIndex - 1]!.name, monthAfter);
    const followed = [yearAfter, month, ...rest.slice(1)].join(",");
    const wanted = { ...date, era: after.era_markers[side], monthIndex: place + 1 };
    return dequal(parseTimelineDate(followed, after), wanted) ? followed : null;
  }
  return {
    movesMonths: months.some((place, before) => place !== before),
    text(text) {
      const read = parseCalendarDate(text, before);
      const precision = datePrecision(text, before);
      if (!read || !precision) return roughText(text);
      const date = precision === "year" ? read : moved(read);
      if (sameDate(parseCalendarDate(text, after), date)) return text;
      if (!isDay(date)) return null;
      return precision === "day" ? dateText(date, after) : roundedDateText(date, precision, after);
    },
    lostText(text) {
      const date = parseCalendarDate(text, before);
      return date && parseCalendarDate(text, after) ? formatCalendarDate(date, before) : text;
    },
    weekday(place) {
      const now = weekdays[place] ?? place;
      // One that was gone before is not lost again.
      return now < 0 && place >= 0 ? null : now;
    },
    day(date) {
      // One that the calendar did not have before is not lost now.
      const monthIndex = months[date.monthIndex] ?? date.monthIndex;
      if (monthIndex === date.monthIndex) return date;
      const next = { ...date, monthIndex };
      return isDay(next) ? next : null;
    },
  };
}

function withWord(text: string, before: string, after: string): string {
  const word = before.trim().toLowerCase();
  const at = text.toLowerCase().indexOf(word);
  if (before === after || word === "" || at < 0) return text;
  return text.slice(0, at) + after + text.slice(at + word.length);
}

export function datesAfterChange(
  entries: readonly LoadedEntry[],
  schemas: readonly Schema[],
  before: CalendarDefinition,
  dates: ChangedDates,
): DatesAfterChange {
  let lost = 0;
  let isChanged = false;
  const change = (old: unknown, followed: unknown, whenLost = old): unknown => {
    if (followed === null) lost += 1;
    const next = followed ?? whenLost;
    if (next !== old) isChanged = true;
    return next;
  };
  const followIn = (value: unknown, key: string, fields: readonly SchemaFieldDef[]): unknown => {
    const field = fields.find(({ id }) => id === key);
    if (ownCalendarOf(field)) return value;
    if (Array.isArray(value)) return value.map((item) => followIn(item, key, fields));
    if (isMapping(value)) {
      // The last day on which an event comes again is kept in numbers.
      const day = value as unknown as CalendarDate;
      if (isValidCalendarDate(day.year, day.monthIndex, day.day, before))
        return change(value, dates.day(day));
      if (value["kind"] === "weekday_of_month" && typeof value["weekday"] === "number") {
        // No other weekday takes the place of one that is gone. The event's form asks for a new one.
        return { ...value, weekday: change(value["weekday"], dates.weekday(value["weekday"]), -1) };
      }
      const columns = field?.type === "data_table" ? field.columns : (DATES_IN_ROWS.get(key) ?? []);
      return Object.fromEntries(
        Object.entries(value).map(([part, inner]) => [part, followIn(inner, part, columns)]),
      );
    }
    const text = withDateAsText(value);
    // A month that has no place for its name in a date goes by its number. Elsewhere such numbers may mean anything.
    if (typeof text !== "string") return value;
    const isDate = /^\s*-?\d+\s/.test(text) && parseCalendarDate(text, before) !== null;
    if (field?.type !== "date" && !isDate) return value;
    const followed = dates.text(text);
    return followed === text ? value : change(text, followed, dates.lostText(text));
  };
  const followed = entries.flatMap((row) => {
    const fields = schemaOf(schemas, row.type)?.fields ?? [];
    isChanged = false;
    const entry = Object.entries(row.entry).map(([key, value]) => {
      return [key, key === "name" ? value : followIn(value, key, fields)];
    });
    return isChanged ? { ...row, entry: Object.fromEntries(entry) as LoadedEntry["entry"] } : [];
  });
  return { followed, lost };
}
