/**
 * Dates as the timeline reads them: more forgiving than a date field, so that an event with a rough date still has its
 * place. The axis counts the calendar's days.
 */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { calendarDayNumber, daysInMonth, type CalendarDate } from "../../store/rules/calendar.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";

export interface TimelineDate {
  /** Never negative; the era says on which side of the first year it lies. */
  year: number;
  /** One of the calendar's two era markers. */
  era: string;
  /** Counted from 1. */
  monthIndex?: number;
  day?: number;
}

// The calendar's arithmetic keeps its exactness up to here.
const YEARS_END = 1_000_000_000;

/** Undefined for what names no date. A year without an era is one of the positive era. */
export function parseTimelineDate(stored: unknown, calendar: CalendarDefinition): TimelineDate | undefined {
  const value = withDateAsText(stored);
  const { positive, negative } = calendar.era_markers;
  if (typeof value === "number") {
    return Number.isInteger(value) && value >= 0 ? { year: value, era: positive } : undefined;
  }
  if (typeof value !== "string") return undefined;
  const text = value.trim();
  const numeric = /^(-?)(\d+)-(\d{1,2})-(\d{1,2})$/.exec(text);
  if (numeric) {
    const era = numeric[1] ? negative : positive;
    const [year, monthIndex, day] = [Number(numeric[2]), Number(numeric[3]), Number(numeric[4])];
    return hasDay({ year, era, monthIndex }, day, calendar) ? { year, era, monthIndex, day } : undefined;
  }

  const [first = "", second] = text.split(",").map((piece) => piece.trim());
  const [, digits, marker] = /^(\d+)\s*(.*)$/s.exec(first) ?? [];
  if (digits === undefined || marker === undefined) return undefined;
  const era = marker ? [positive, negative].find((one) => isSameWord(one, marker)) : positive;
  if (era === undefined) return undefined;
  const date = { year: Number(digits), era };
  return second ? { ...date, ...readMonthAndDay(second, date, calendar) } : date;
}

/** "March" or "March 15". What the calendar does not have is left out. */
function readMonthAndDay(
  text: string,
  { year, era }: TimelineDate,
  calendar: CalendarDefinition,
): Pick<TimelineDate, "monthIndex" | "day"> {
  const monthCalled = (word: string) => calendar.months.findIndex(({ name }) => isSameWord(name, word)) + 1;
  // The whole first: a month may be called "Tide 2".
  const alone = monthCalled(text);
  if (alone) return { monthIndex: alone };
  const [, word = "", digits] = /^(.*?)\s*(\d+)$/s.exec(text) ?? [];
  const monthIndex = monthCalled(word);
  if (!monthIndex) return {};
  const day = Number(digits);
  return hasDay({ year, era, monthIndex }, day, calendar) ? { monthIndex, day } : { monthIndex };
}

/** Leap days count: an event of the 29th of February happened. */
function hasDay(month: TimelineDate, day: number, calendar: CalendarDefinition): boolean {
  const { year, monthIndex } = calendarDateOf(month, calendar);
  return day >= 1 && day <= daysInMonth(year, monthIndex, calendar);
}

function isSameWord(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase();
}

function calendarDateOf(date: TimelineDate, { era_markers }: CalendarDefinition): CalendarDate {
  const { year, era, monthIndex = 1, day = 1 } = date;
  // Adding 0 turns the −0 of "0 BC" into 0.
  return {
    year: (era === era_markers.positive ? year : -year) + 0,
    monthIndex: monthIndex - 1,
    day,
  };
}

/** The axis value of the first day that a date can mean; undefined beyond all calendars. */
export function firstDayOf(date: TimelineDate, calendar: CalendarDefinition): number | undefined {
  return date.year < YEARS_END ? calendarDayNumber(calendarDateOf(date, calendar), calendar) : undefined;
}

/** The axis value of the last day that a date can mean. */
export function lastDayOf(date: TimelineDate, calendar: CalendarDefinition): number | undefined {
  if (date.day !== undefined) return firstDayOf(date, calendar);
  const monthIndex = date.monthIndex ?? calendar.months.length;
  const { year } = calendarDateOf(date, calendar);
  return firstDayOf({ ...date, monthIndex, day: daysInMonth(year, monthIndex - 1, calendar) }, calendar);
}

/** "1047 AD", "1047 AD, March" or "1047 AD, March 15". */
export function timelineDateText(date: TimelineDate, { months }: CalendarDefinition): string {
  const { year, era, monthIndex, day } = date;
  const month = monthIndex === undefined ? undefined : months[monthIndex - 1]?.name;
  return [`${year} ${era}`, [month, day].filter(Boolean).join(" ")].filter(Boolean).join(", ");
}
