/**
 * Dates of a world's calendar as day numbers. They serve only to order dates and to see whether they overlap, so every
 * year has the same length and day 0 means nothing.
 */
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { asciiFold } from "./name-folding.ts";

interface CalendarDateAtoms {
  year: number;
  /** In the era that counts backwards. */
  negative: boolean;
  /** From 1. */
  monthIndex?: number;
  day?: number;
}

type MonthAndDay = Pick<CalendarDateAtoms, "monthIndex" | "day">;

/** Both days belong to it. */
export interface DayRange {
  startDay: number;
  endDay: number;
}

/** The days that a date covers: one, a month or a year. Null for what is no date. */
export function dateRangeOfString(value: unknown, calendar = GREGORIAN_DEFINITION): DayRange | null {
  const atoms = parseCalendarDateAtoms(value, calendar);
  if (!atoms) return null;
  const startDay = dateToDayNumber(atoms, calendar);
  if (atoms.day !== undefined) return { startDay, endDay: startDay };
  const month = atoms.monthIndex === undefined ? undefined : calendar.months[atoms.monthIndex - 1];
  return { startDay, endDay: startDay + (month?.days ?? daysOf(calendar.months)) - 1 };
}

function dateToDayNumber(atoms: CalendarDateAtoms, { months }: CalendarDefinition): number {
  const { year, negative, monthIndex = 1, day = 1 } = atoms;
  return (negative ? -(year + 1) : year) * daysOf(months) + daysOf(months.slice(0, monthIndex - 1)) + day - 1;
}

const daysOf = (months: readonly { days: number }[]): number =>
  months.reduce((sum, { days }) => sum + days, 0);

function parseCalendarDateAtoms(value: unknown, calendar: CalendarDefinition): CalendarDateAtoms | null {
  if (typeof value === "number") {
    return Number.isFinite(value) && value >= 0 ? { year: Math.trunc(value), negative: false } : null;
  }
  // A day that was written without quotes.
  if (value instanceof Date) {
    return Number.isNaN(value.getTime())
      ? null
      : parseCalendarDateAtoms(value.toISOString().slice(0, 10), calendar);
  }
  if (typeof value !== "string") return null;
  // Tavro itself writes a day so whose month has several words.
  const [, minus, digits, month, day] = /^(-?)(\d+)-(\d+)-(\d+)$/.exec(value.trim()) ?? [];
  if (digits !== undefined) {
    return {
      year: Number(digits),
      negative: minus === "-",
      ...monthAndDay(Number(month) - 1, day, calendar),
    };
  }
  const [yearPart = "", monthPart = ""] = value.split(",", 2).map((part) => part.trim());
  const year = parseYear(yearPart, calendar);
  return year && { ...year, ...parseMonthAndDay(monthPart, calendar) };
}

function parseYear(text: string, { era_markers }: CalendarDefinition): CalendarDateAtoms | null {
  const written = text.toLowerCase();
  const negativeMarker = era_markers.negative.toLowerCase();
  for (const marker of ["", negativeMarker, era_markers.positive.toLowerCase()]) {
    const digits = written.endsWith(marker) ? written.slice(0, written.length - marker.length).trimEnd() : "";
    if (!/^-?\d+$/.test(digits)) continue;
    return Number(digits) < 0
      ? null
      : { year: Math.abs(Number(digits)), negative: marker === negativeMarker };
  }
  return null;
}

function parseMonthAndDay(text: string, calendar: CalendarDefinition): MonthAndDay {
  const [, monthName, day] = /^(\S+)(?:\s+(\d+))?$/.exec(text) ?? [];
  if (monthName === undefined) return {};
  const wanted = asciiFold(monthName);
  return monthAndDay(
    calendar.months.findIndex(({ name }) => asciiFold(name) === wanted),
    day,
    calendar,
  );
}

/** What the calendar does not have is left out. */
function monthAndDay(place: number, digits: string | undefined, { months }: CalendarDefinition): MonthAndDay {
  const month = months[place];
  if (!month) return {};
  const day = Number(digits);
  return { monthIndex: place + 1, ...(day >= 1 && day <= month.days && { day }) };
}
