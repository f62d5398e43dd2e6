/** How the fields of Tavro write a date, so that it is read back as the same date. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import {
  datePrecision,
  formatCalendarDate,
  normaliseDateValue,
  parseCalendarDate,
  type CalendarDate,
  type DatePrecision,
} from "../../store/rules/calendar.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";

/** As a person would write it, where that can be read back; a month called "High Sun" has to go by its number. */
export function dateText(date: CalendarDate, calendar: CalendarDefinition): string {
  const text = formatCalendarDate(date, calendar);
  return sameDate(parseCalendarDate(text, calendar), date)
    ? text
    : `${date.year}-${date.monthIndex + 1}-${date.day}`;
}

/** The same for a reader, who gets the words also where a field has to keep numbers. */
export function dateWords(stored: unknown, calendar: CalendarDefinition): string {
  const text = shownDateValue(stored);
  const date = parseCalendarDate(text, calendar);
  return date && text === dateText(date, calendar) ? formatCalendarDate(date, calendar) : text;
}

/** Only the year, or the year and the month; null where the calendar's names cannot be read back so. */
export function roundedDateText(
  date: CalendarDate,
  precision: Exclude<DatePrecision, "day">,
  calendar: CalendarDefinition,
): string | null {
  const year = normaliseDateValue(date.year, calendar) ?? "";
  const text = precision === "year" ? year : `${year}, ${calendar.months[date.monthIndex]?.name}`;
  const wanted = { year: date.year, monthIndex: precision === "year" ? 0 : date.monthIndex, day: 1 };
  return datePrecision(text, calendar) === precision && sameDate(parseCalendarDate(text, calendar), wanted)
    ? text
    : null;
}

/** What a stored value looks like in a text field. */
export function shownDateValue(stored: unknown): string {
  const value = withDateAsText(stored);
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

export function sameDate(read: CalendarDate | null, date: CalendarDate): boolean {
  return read?.year === date.year && read.monthIndex === date.monthIndex && read.day === date.day;
}
