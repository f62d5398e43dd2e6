/** What the calendar screen shows of one month. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import {
  calendarDateOfDay,
  calendarDayNumber,
  daysInMonth,
  resolveDateValue,
  type CalendarDate,
} from "../../store/rules/calendar.ts";
import {
  collectDatedItems,
  collectDaysUnderWay,
  dateFieldsOf,
  standingDay,
  type DatedItem,
} from "../../store/rules/dated-items.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { ShownMonth } from "../../editing/dates/month-chooser.tsx";

export interface MonthItems {
  byDay: ReadonlyMap<number, readonly DatedItem[]>;
  /** Dates of any entry that this calendar cannot read. */
  unreadable: number;
}

/** "March 12 BC": the month on the screen. */
export function calendarMonthTitle({ year, monthIndex }: ShownMonth, calendar: CalendarDefinition): string {
  const { positive, negative } = calendar.era_markers;
  const month = calendar.months[monthIndex]?.name ?? "";
  return `${month} ${Math.abs(year)} ${year < 0 ? negative : positive}`;
}

export function monthItems(
  entries: readonly AnyEntry[],
  { year, monthIndex }: ShownMonth,
  calendar: CalendarDefinition,
): MonthItems {
  const first = { year, monthIndex, day: 1 };
  const last = { year, monthIndex, day: daysInMonth(year, monthIndex, calendar) };
  let unreadable = 0;
  const byDay = new Map<number, DatedItem[]>();
  const dated = collectDatedItems(entries, first, last, calendar, () => (unreadable += 1));
  // What only goes on comes after what is new that day.
  for (const item of [...dated, ...collectDaysUnderWay(entries, first, last, calendar)]) {
    const { day } = item.date;
    byDay.set(day, [...(byDay.get(day) ?? []), item]);
  }
  return { byDay, unreadable };
}

/** The nearest days before and after the month on which an entry has a date; repetitions are not counted. */
export function nearestDates(
  entries: readonly AnyEntry[],
  { year, monthIndex }: ShownMonth,
  calendar: CalendarDefinition,
): { before: CalendarDate | null; after: CalendarDate | null } {
  const first = calendarDayNumber({ year, monthIndex, day: 1 }, calendar);
  const last = first + daysInMonth(year, monthIndex, calendar) - 1;
  let before = Number.NEGATIVE_INFINITY;
  let after = Number.POSITIVE_INFINITY;
  for (const { type, entry } of entries) {
    for (const { field, value } of dateFieldsOf(type, entry)) {
      const resolution = resolveDateValue(value, calendar);
      if (resolution.state !== "resolved") continue;
      const day = standingDay(field, resolution);
      if (day < first) before = Math.max(before, day);
      if (day > last) after = Math.min(after, day);
    }
  }
  const dateOf = (day: number) => (Number.isFinite(day) ? calendarDateOfDay(day, calendar) : null);
  return { before: dateOf(before), after: dateOf(after) };
}
