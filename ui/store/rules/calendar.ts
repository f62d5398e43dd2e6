/**
 * Dates in a world's own calendar: the arithmetic, the texts people write, and what a stored value can mean.
 *
 * Day numbers run through all years, one for each day; the first day of year 1 is 0. Where a calendar has no year 0,
 * year 1 follows year -1 directly, and the leap rule counts year -1 as 0.
 */

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { inWords } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import type { EntryWarning } from "./entry-warning.ts";
import { asText, withDateAsText } from "./stored-values.ts";

export interface CalendarDate {
  /** Negative before the era; 0 only where the calendar has a year 0. */
  year: number;
  /** Counted from 0. */
  monthIndex: number;
  /** Counted from 1. */
  day: number;
}

export type DatePrecision = "day" | "month" | "year";

/** What a stored date value means. */
export type DateResolution = { state: "absent" } | { state: "unresolved"; raw: string } | ResolvedDate;

export interface ResolvedDate {
  state: "resolved";
  precision: DatePrecision;
  /** The day numbers of the first and the last day the value can mean. */
  minDays: number;
  maxDays: number;
  date: CalendarDate;
}

/** Of a field whose dates are of this earth, whatever the world counts in; undefined for the world's calendar. */
export const ownCalendarOf = (field: SchemaFieldDef | undefined): CalendarDefinition | undefined =>
  field?.type === "date" && field.calendar_aware === false ? GREGORIAN_DEFINITION : undefined;

// Far beyond any world's history, and near enough to keep day numbers exact.
const MOST_YEARS = 1_000_000_000;
// A calendar may come from a stranger, and each day of a month is a button of the date picker.
const MOST_DAYS_IN_A_MONTH = 10_000;

/** Years on one line without a gap: year 1 is 1, and the year before it 0. */
function yearToIndex(year: number, calendar: CalendarDefinition): number {
  return year < 0 && !calendar.year_zero ? year + 1 : year;
}

function indexToYear(index: number, calendar: CalendarDefinition): number {
  const within = Math.max(-MOST_YEARS, Math.min(MOST_YEARS, index));
  return within <= 0 && !calendar.year_zero ? within - 1 : within;
}

/** What the arithmetic needs of a calendar. */
interface CalendarShape {
  /** Without leap days. */
  monthDays: number[];
  /** How many days of the year lie before each month, without leap days. */
  daysBeforeMonth: number[];
  yearDays: number;
  /** The month that takes the leap days; -1 when there are none. */
  leapMonth: number;
  leapDays: number;
  /** How many leap years there are from year index 0 up to, but without, this one; negative before it. */
  leapYearsBefore: (yearIndex: number) => number;
}

// Thousands of dates are read against one calendar. A changed calendar is a new object.
const shapes = new WeakMap<CalendarDefinition, CalendarShape>();

function shapeOf(calendar: CalendarDefinition): CalendarShape {
  let shape = shapes.get(calendar);
  if (!shape) {
    shape = measureCalendar(calendar);
    shapes.set(calendar, shape);
  }
  return shape;
}

function measureCalendar({ months, leap_rule: rule }: CalendarDefinition): CalendarShape {
  // A calendar may give a month 30.5 days; dates need whole ones.
  const whole = (days: number) => Math.min(MOST_DAYS_IN_A_MONTH, Math.floor(days));
  const monthDays = months.map((month) => Math.max(1, whole(month.days)));
  const daysBeforeMonth: number[] = [];
  let yearDays = 0;
  for (const days of monthDays) {
    daysBeforeMonth.push(yearDays);
    yearDays += days;
  }
  const common = { monthDays, daysBeforeMonth, yearDays };
  const multiplesBefore = (index: number, step: number) => Math.floor((index - 1) / step) + 1;
  if (rule.kind === "gregorian") {
    return {
      ...common,
      leapMonth: Math.min(1, months.length - 1),
      leapDays: 1,
      leapYearsBefore: (index) =>
        multiplesBefore(index, 4) - multiplesBefore(index, 100) + multiplesBefore(index, 400),
    };
  }
  if (rule.kind === "none" || !months[rule.leap_month_index]) {
    return { ...common, leapMonth: -1, leapDays: 0, leapYearsBefore: () => 0 };
  }
  const step = Math.max(1, Math.floor(rule.n));
  return {
    ...common,
    leapMonth: rule.leap_month_index,
    leapDays: whole(rule.leap_days),
    leapYearsBefore: (index) => multiplesBefore(index, step),
  };
}

function leapDaysIn(yearIndex: number, { leapDays, leapYearsBefore }: CalendarShape): number {
  return leapDays * (leapYearsBefore(yearIndex + 1) - leapYearsBefore(yearIndex));
}

export function daysInMonth(year: number, monthIndex: number, calendar: CalendarDefinition): number {
  const shape = shapeOf(calendar);
  const days = shape.monthDays[monthIndex] ?? 0;
  return monthIndex === shape.leapMonth ? days + leapDaysIn(yearToIndex(year, calendar), shape) : days;
}

export function isValidCalendarDate(
  year: number,
  monthIndex: number,
  day: number,
  calendar: CalendarDefinition,
): boolean {
  return (
    Number.isInteger(year) &&
    Math.abs(year) < MOST_YEARS &&
    (year !== 0 || calendar.year_zero) &&
    Number.isInteger(day) &&
    day >= 1 &&
    day <= daysInMonth(year, monthIndex, calendar)
  );
}

function daysBeforeYear(index: number, shape: CalendarShape): number {
  const leapYears = shape.leapYearsBefore(index) - shape.leapYearsBefore(1);
  return (index - 1) * shape.yearDays + leapYears * shape.leapDays;
}

export function calendarDayNumber(date: CalendarDate, calendar: CalendarDefinition): number {
  const shape = shapeOf(calendar);
  const index = yearToIndex(date.year, calendar);
  const leapDays = date.monthIndex > shape.leapMonth && shape.leapMonth >= 0 ? leapDaysIn(index, shape) : 0;
  return daysBeforeYear(index, shape) + shape.daysBeforeMonth[date.monthIndex]! + leapDays + date.day - 1;
}

export function calendarDateOfDay(dayNumber: number, calendar: CalendarDefinition): CalendarDate {
  const shape = shapeOf(calendar);
  const last = MOST_YEARS - 1;
  const wanted = Math.max(
    daysBeforeYear(-last, shape),
    Math.min(daysBeforeYear(last, shape), Math.floor(dayNumber)),
  );
  // The mean length of a year over a long time gives the year, or one close to it.
  const span = 1_000_000;
  let index = 1 + Math.floor((wanted * span) / daysBeforeYear(1 + span, shape));
  while (daysBeforeYear(index, shape) > wanted) index -= 1;
  while (daysBeforeYear(index + 1, shape) <= wanted) index += 1;

  const year = indexToYear(index, calendar);
  let day = wanted - daysBeforeYear(index, shape) + 1;
  let monthIndex = 0;
  for (
    let days = daysInMonth(year, 0, calendar);
    day > days;
    days = daysInMonth(year, monthIndex, calendar)
  ) {
    day -= days;
    monthIndex += 1;
  }
  return { year, monthIndex, day };
}

/** Negative, 0 or positive as the first date lies before, on or after the second. */
export function compareCalendarDates(a: CalendarDate, b: CalendarDate, calendar: CalendarDefinition): number {
  return (
    yearToIndex(a.year, calendar) - yearToIndex(b.year, calendar) ||
    a.monthIndex - b.monthIndex ||
    a.day - b.day
  );
}

/**
 * The day of the week, as an index into the calendar's weekdays. The first day of year 1 is the first of a week, so that
 * months of whole weeks begin with it; under the Gregorian rule it is the Monday it was.
 */
export function weekdayOf(date: CalendarDate, calendar: CalendarDefinition): number {
  const week = weekLength(calendar);
  const first = calendar.leap_rule.kind === "gregorian" && week === 7 ? 1 : 0;
  return positiveRemainder(calendarDayNumber(date, calendar) + first, week);
}

export function weekLength(calendar: CalendarDefinition): number {
  return Math.max(1, calendar.weekdays.length);
}

export function positiveRemainder(value: number, divisor: number): number {
  return ((value % divisor) + divisor) % divisor;
}

export function addDays(date: CalendarDate, count: number, calendar: CalendarDefinition): CalendarDate {
  return calendarDateOfDay(calendarDayNumber(date, calendar) + count, calendar);
}

/** The same day of a later month, or that month's last when it is shorter. */
export function addMonths(date: CalendarDate, count: number, calendar: CalendarDefinition): CalendarDate {
  const perYear = calendar.months.length;
  const months = date.monthIndex + count;
  const year = indexToYear(yearToIndex(date.year, calendar) + Math.floor(months / perYear), calendar);
  return withinMonth({ year, monthIndex: positiveRemainder(months, perYear), day: date.day }, calendar);
}

/** The same day of a later year, or the last of its month when that year has no such day. */
export function addYears(date: CalendarDate, count: number, calendar: CalendarDefinition): CalendarDate {
  const year = indexToYear(yearToIndex(date.year, calendar) + count, calendar);
  return withinMonth({ ...date, year }, calendar);
}

function withinMonth(date: CalendarDate, calendar: CalendarDefinition): CalendarDate {
  return { ...date, day: Math.min(date.day, daysInMonth(date.year, date.monthIndex, calendar)) };
}

interface ReadDate {
  date: CalendarDate;
  precision: DatePrecision;
}

function readDateText(text: unknown, calendar: CalendarDefinition): ReadDate | null {
  if (typeof text !== "string") return null;
  const trimmed = text.trim();
  const numeric = /^(-?\d+)-(\d+)-(\d+)$/.exec(trimmed);
  const read = numeric
    ? dateOf("day", Number(numeric[1]), Number(numeric[2]) - 1, Number(numeric[3]))
    : readEraForm(trimmed, calendar);
  if (!read) return null;
  const { year, monthIndex, day } = read.date;
  return isValidCalendarDate(year, monthIndex, day, calendar) ? read : null;
}

function dateOf(precision: DatePrecision, year: number, monthIndex = 0, day = 1): ReadDate {
  // Adding 0 turns the −0 of "0 BC" into 0.
  return { precision, date: { year: year + 0, monthIndex, day } };
}

/** "1204 AD", "1204 AD, March" or "1204 AD, March 15". */
function readEraForm(text: string, calendar: CalendarDefinition): ReadDate | null {
  const [, digits, rest] = /^(-?\d+)\s+(.+)$/s.exec(text) ?? [];
  if (digits === undefined || rest === undefined) return null;
  const { positive, negative } = calendar.era_markers;
  for (const marker of [positive.trim(), negative.trim()]) {
    if (!sameWord(rest.slice(0, marker.length), marker)) continue;
    // One marker may begin with the other ("A" and "AB"), so a rest that does not fit is no answer yet.
    const after = /^(?:\s*,\s*(\S+)(?:\s+(\d+))?)?$/.exec(rest.slice(marker.length));
    if (!after) continue;
    const year = marker === positive.trim() ? Number(digits) : -Math.abs(Number(digits));
    const [, monthName, day] = after;
    if (monthName === undefined) return dateOf("year", year);
    const monthIndex = calendar.months.findIndex((month) => sameWord(month.name, monthName));
    if (monthIndex < 0) return null;
    return day === undefined
      ? dateOf("month", year, monthIndex)
      : dateOf("day", year, monthIndex, Number(day));
  }
  return null;
}

function sameWord(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

/** The date a text names under a calendar, or null. A bare year is no date; see `resolveDateValue`. */
export function parseCalendarDate(text: unknown, calendar: CalendarDefinition): CalendarDate | null {
  return readDateText(text, calendar)?.date ?? null;
}

/** How much of a date a text names; null when it names none. */
export function datePrecision(text: unknown, calendar: CalendarDefinition): DatePrecision | null {
  return readDateText(text, calendar)?.precision ?? null;
}

export interface DateFormat {
  include_era?: boolean;
  month_format?: "full" | "short" | "numeric";
}

export function formatCalendarDate(
  date: CalendarDate,
  calendar: CalendarDefinition,
  { include_era = true, month_format = "full" }: DateFormat = {},
): string {
  const year = include_era ? yearWithEra(date.year, calendar) : String(date.year);
  const name = calendar.months[date.monthIndex]?.name ?? "";
  const month = { full: name, short: name.slice(0, 3), numeric: String(date.monthIndex + 1) }[month_format];
  return `${year}, ${month} ${date.day}`;
}

export function yearWithEra(year: number, { era_markers }: CalendarDefinition): string {
  return year < 0 ? `${-year} ${era_markers.negative}` : `${year} ${era_markers.positive}`;
}

/** A stored value as the date text it stands for: a whole number is a year. Null when it stands for none. */
export function normaliseDateValue(stored: unknown, calendar: CalendarDefinition): string | null {
  const value = withDateAsText(stored);
  if (typeof value === "string") {
    const text = value.trim();
    return /^-?\d+$/.test(text) ? normaliseDateValue(Number(text), calendar) : text || null;
  }
  if (typeof value !== "number" || !Number.isInteger(value)) return null;
  return value === 0 && !calendar.year_zero ? null : yearWithEra(value, calendar);
}

export function resolveDateValue(value: unknown, calendar: CalendarDefinition): DateResolution {
  if (value === undefined || value === null) return { state: "absent" };
  if (typeof value === "string" && value.trim() === "") return { state: "absent" };
  const read = readDateText(normaliseDateValue(value, calendar), calendar);
  if (!read) return { state: "unresolved", raw: asText(value) };

  const { date, precision } = read;
  const last = { ...date };
  if (precision === "year") last.monthIndex = calendar.months.length - 1;
  if (precision !== "day") last.day = daysInMonth(last.year, last.monthIndex, calendar);
  const minDays = calendarDayNumber(date, calendar);
  const maxDays = calendarDayNumber(last, calendar);
  return { state: "resolved", precision, minDays, maxDays, date };
}

export function unreadableDateMessage(text: string, calendar: CalendarDefinition): string {
  return `the date "${text}" cannot be read with the active calendar "${calendar.name}". Switch to a calendar with matching era markers and month names, or re-enter the date in the current calendar's format.`;
}

/** Of a field that keeps to its own calendar, which no other choice for the world would change. */
export const unreadableOwnDateMessage = (text: string, { name }: CalendarDefinition): string =>
  `the date "${text}" cannot be read. This field counts in the calendar "${name}", whatever calendar the world has.`;

const UNREADABLE_DATE = /^the date (".*") (cannot be read with the active calendar .*)$/s;

/** Whether another calendar for the world could mend the date that the message is about. */
export const isForActiveCalendar = (message: string): boolean => UNREADABLE_DATE.test(message);

/** One sentence in place of several from `unreadableDateMessage` that were made under one calendar. */
export function joinUnreadableDates(messages: readonly string[]): string {
  const parts = messages.map((message) => UNREADABLE_DATE.exec(message));
  const dates = [...new Set(parts.map((part) => part?.[1] ?? ""))];
  const [first = ""] = messages;
  if (dates.length < 2) return first;
  return `the dates ${inWords(dates)} ${parts[0]?.[2] ?? ""}`;
}

/** Adds a warning when a date field holds what the calendar cannot read; here a bare year is such a text. */
export function checkDateField(
  entry: FrontMatter,
  field: string,
  stored: unknown,
  calendar: CalendarDefinition | undefined,
  warnings: EntryWarning[],
  messageFor = unreadableDateMessage,
): void {
  const value = withDateAsText(stored);
  if (!calendar || value === "" || (typeof value !== "string" && typeof value !== "number")) return;
  const text = String(value);
  if (parseCalendarDate(text, calendar)) return;
  warnings.push({
    entryId: typeof entry["id"] === "string" ? entry["id"] : "",
    entryType: typeof entry["entry_type"] === "string" ? entry["entry_type"] : "",
    field,
    message: messageFor(text, calendar),
    severity: "warning",
    rule: "date-format",
  });
}
