/*
 * Gives components date functions that already know their calendar, so callers pass dates and
 * leave the calendar out. `calendarMath` closes over one definition and forwards each call to the
 * shared calendar and recurrence rules with that definition filled in. `useCalendarMath` chooses
 * the definition: the caller's own first, then the store's active one, then the Gregorian one. The
 * set of functions is built again only when that choice changes.
 */
import { useEffect, useMemo, useRef } from "react";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import {
  addDays,
  addMonths,
  addYears,
  calendarDateOfDay,
  calendarDayNumber,
  compareCalendarDates,
  daysInMonth,
  formatCalendarDate,
  parseCalendarDate,
  resolveDateValue,
  weekdayOf,
  type CalendarDate,
  type DateFormat,
} from "../../store/rules/calendar.ts";
import { expandRecurrence, validateRecurrence, type RecurrenceRule } from "../../store/rules/recurrence.ts";
import { useLoaded } from "../../store/world-data.ts";

/**
 * Follows from what `calendarMath` returns, so a function added there joins the type without a
 * second edit.
 */
export type CalendarMath = ReturnType<typeof calendarMath>;

/** The arithmetic of dates, bound to one calendar. */
function calendarMath(calendar: CalendarDefinition) {
  return {
    calendar,
    parse: (text: unknown) => parseCalendarDate(text, calendar),
    resolve: (value: unknown) => resolveDateValue(value, calendar),
    format: (date: CalendarDate, format?: DateFormat) => formatCalendarDate(date, calendar, format),
    compare: (a: CalendarDate, b: CalendarDate) => compareCalendarDates(a, b, calendar),
    daysInMonth: (year: number, monthIndex: number) => daysInMonth(year, monthIndex, calendar),
    weekdayOf: (date: CalendarDate) => weekdayOf(date, calendar),
    addDays: (date: CalendarDate, count: number) => addDays(date, count, calendar),
    addMonths: (date: CalendarDate, count: number) => addMonths(date, count, calendar),
    addYears: (date: CalendarDate, count: number) => addYears(date, count, calendar),
    dayNumber: (date: CalendarDate) => calendarDayNumber(date, calendar),
    dateOfDay: (dayNumber: number) => calendarDateOfDay(dayNumber, calendar),
    expandRecurrence: (start: CalendarDate, rule: RecurrenceRule, from: CalendarDate, to: CalendarDate) =>
      expandRecurrence(start, rule, from, to, calendar),
    validateRecurrence: (rule: unknown) => validateRecurrence(rule, calendar),
  };
}

/**
 * Dates in the given calendar, or else as the open world counts them. While its own calendar is not there, the Gregorian
 * one stands in.
 */
export function useCalendarMath(given?: CalendarDefinition): CalendarMath {
  const status = useLoaded(useCalendarsStore);
  const calendars = useCalendarsStore((state) => state.calendars);
  const activeId = useCalendarsStore((state) => state.activeCalendarId);
  // While the calendars are read again, the ones from before still hold.
  const active = calendars.find(({ id }) => id === activeId);

  // Before the status is "ready" an absent calendar is expected and gives no warning.
  const isMissing = status === "ready" && !active;
  // A ref, since noting the warning must not cause a render. It holds for the life of the
  // component, so a second id that goes missing later is not reported by the same component.
  const hasWarned = useRef(false);
  useEffect(() => {
    if (!isMissing || hasWarned.current) return;
    hasWarned.current = true;
    console.warn(
      `[useCalendarMath] active calendar id '${activeId}' not found in store; falling back to bundled Gregorian`,
    );
  }, [isMissing, activeId]);

  // Compared by identity: a caller that builds `given` anew in each render also gets new functions
  // each time, which reruns effects that depend on them.
  return useMemo(() => calendarMath(given ?? active ?? GREGORIAN_DEFINITION), [given, active]);
}
