import type { CalendarDefinition } from "../../../common/calendars.ts";
import { daysInMonth, weekdayOf } from "../../store/rules/calendar.ts";

export interface MonthLayout {
  /** Days in a row. */
  columns: number;
  /** Above the columns; empty where a week is too long or too short to be a row. */
  weekdays: readonly string[];
  /** Empty places before the first day, and after the last one. */
  lead: number;
  tail: number;
  days: number;
}

const FEWEST_COLUMNS = 2;
const MOST_COLUMNS = 12;

/** A month as rows of days: one week a row, where a week makes a sensible row. */
export function layOutMonth(year: number, monthIndex: number, calendar: CalendarDefinition): MonthLayout {
  const { weekdays } = calendar;
  const days = daysInMonth(year, monthIndex, calendar);
  if (weekdays.length < FEWEST_COLUMNS || weekdays.length > MOST_COLUMNS) {
    return { columns: 7, weekdays: [], lead: 0, tail: rest(days, 7), days };
  }
  const columns = weekdays.length;
  const lead = weekdayOf({ year, monthIndex, day: 1 }, calendar);
  return { columns, weekdays, lead, tail: rest(lead + days, columns), days };
}

/** How many places are left in the last row. */
function rest(places: number, columns: number): number {
  return (columns - (places % columns)) % columns;
}
