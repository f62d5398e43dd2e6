/** How an event repeats its start date. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import {
  addDays,
  addMonths,
  addYears,
  compareCalendarDates,
  daysInMonth,
  isValidCalendarDate,
  positiveRemainder,
  weekdayOf,
  weekLength,
} from "./calendar.ts";
import type { CalendarDate } from "./calendar.ts";

export const RECURRENCE_FREQUENCIES = [
  "weekly",
  "every_n_weeks",
  "monthly",
  "every_n_months",
  "annually",
  "every_n_years",
] as const;
export type RecurrenceFrequency = (typeof RECURRENCE_FREQUENCIES)[number];

export type MonthlyPattern =
  | { kind: "day_of_month"; day: number }
  | {
      kind: "weekday_of_month";
      /** An index into the calendar's weekdays. */
      weekday: number;
      /** 1 for the first in the month, and so on; -1 for the last. */
      occurrence: number;
    };

export type RecurrenceEnd =
  | { kind: "never" }
  | { kind: "after_count"; count: number }
  | { kind: "on_date"; date: CalendarDate };

/** An event's `recurrence`. What is left out reads as `normaliseRecurrence` fills it in. */
export interface RecurrenceRule {
  frequency: RecurrenceFrequency;
  interval?: number;
  monthly_pattern?: MonthlyPattern;
  end?: RecurrenceEnd;
}

/**
 * The most occurrences one expansion looks at, and the most months one search for a weekday walks. A weekly market that
 * opened 19,000 years ago still shows.
 */
export const RECURRENCE_ITERATION_CAP = 1_000_000;

function isMonthly(frequency: unknown): boolean {
  return frequency === "monthly" || frequency === "every_n_months";
}

/** The n-th such weekday of a month, or the last for -1; null when the month has none. */
export function nthWeekdayOfMonth(
  year: number,
  monthIndex: number,
  weekday: number,
  occurrence: number,
  calendar: CalendarDefinition,
): CalendarDate | null {
  const week = weekLength(calendar);
  if (!Number.isInteger(weekday) || weekday < 0 || weekday >= week) return null;
  const days = daysInMonth(year, monthIndex, calendar);
  const first = 1 + positiveRemainder(weekday - weekdayOf({ year, monthIndex, day: 1 }, calendar), week);
  const day =
    occurrence === -1 ? first + Math.floor((days - first) / week) * week : first + (occurrence - 1) * week;
  return day >= first && day <= days ? { year, monthIndex, day } : null;
}

/** A copy of the rule with its defaults filled in. */
export function normaliseRecurrence(rule: RecurrenceRule, start: CalendarDate): RecurrenceRule {
  const filled: RecurrenceRule = { ...rule, end: rule.end ?? { kind: "never" } };
  if (isMonthly(rule.frequency)) {
    filled.monthly_pattern = rule.monthly_pattern ?? { kind: "day_of_month", day: start.day };
  }
  if (rule.frequency.startsWith("every_n_")) filled.interval = rule.interval ?? 1;
  return filled;
}

export type RecurrenceValidity = { valid: true } | { valid: false; reason: string };

/** Checks a rule as an entry's file holds it. */
export function validateRecurrence(rule: unknown, calendar: CalendarDefinition): RecurrenceValidity {
  const reason = recurrenceProblem(isMapping(rule) ? rule : {}, calendar);
  return reason === null ? { valid: true } : { valid: false, reason };
}

function recurrenceProblem(rule: Record<string, unknown>, calendar: CalendarDefinition): string | null {
  const { frequency, interval, monthly_pattern: pattern, end } = rule;
  const known = RECURRENCE_FREQUENCIES.find((name) => name === frequency);
  if (!known) return "frequency is required";
  if (known.startsWith("every_n_") && !isWholeFromOne(interval)) return `${known} requires interval >= 1`;
  if (isMapping(pattern)) {
    if (!isMonthly(known)) return "monthly_pattern only valid for monthly / every_n_months";
    if (pattern["kind"] === "day_of_month" && !isWholeFromOne(pattern["day"]))
      return "day_of_month must be >= 1";
    if (pattern["kind"] === "weekday_of_month") {
      const { weekday, occurrence } = pattern;
      const last = calendar.weekdays.length - 1;
      if (typeof weekday !== "number" || !Number.isInteger(weekday) || weekday < 0 || weekday > last) {
        return `weekday must be in 0..${last}`;
      }
      if (occurrence !== -1 && !isWholeFromOne(occurrence)) {
        return "occurrence must be -1 (the last) or a whole number above 0";
      }
    }
  }
  if (isMapping(end) && end["kind"] === "after_count" && !isWholeFromOne(end["count"])) {
    return "end.after_count.count must be >= 1";
  }
  return null;
}

function isWholeFromOne(value: unknown): boolean {
  return typeof value === "number" && Number.isInteger(value) && value >= 1;
}

/** The n-th occurrence of a rule that has its defaults, or null; occurrence 0 is the start itself. */
export function recurrenceOccurrence(
  start: CalendarDate,
  rule: RecurrenceRule,
  n: number,
  calendar: CalendarDefinition,
): CalendarDate | null {
  return occurrencesOf(start, rule, calendar).at(n);
}

interface Occurrences {
  at(n: number): CalendarDate | null;
  /** Whether any occurrence costs the same, so that a search may jump about in them. */
  direct: boolean;
}

function occurrencesOf(start: CalendarDate, rule: RecurrenceRule, calendar: CalendarDefinition): Occurrences {
  const step = rule.frequency.startsWith("every_n_") ? (rule.interval ?? 1) : 1;
  const direct = (at: (n: number) => CalendarDate): Occurrences => ({
    direct: true,
    at: (n) => (n === 0 ? start : at(n)),
  });
  switch (rule.frequency) {
    case "weekly":
    case "every_n_weeks":
      return direct((n) => addDays(start, weekLength(calendar) * step * n, calendar));
    case "annually":
    case "every_n_years":
      return direct((n) => addYears(start, step * n, calendar));
    case "monthly":
    case "every_n_months": {
      const firstOfMonth = { ...start, day: 1 };
      const monthAfter = (n: number) => addMonths(firstOfMonth, step * n, calendar);
      const pattern = rule.monthly_pattern;
      if (pattern && pattern.kind !== "day_of_month") {
        return weekdayOccurrences(start, monthAfter, pattern, calendar);
      }
      return direct((n) => {
        const month = monthAfter(n);
        const day = Math.min(pattern?.day ?? start.day, daysInMonth(month.year, month.monthIndex, calendar));
        return { ...month, day };
      });
    }
  }
}

/** Not every month has a fifth Friday, so these are found by walking on from the last one found. */
function weekdayOccurrences(
  start: CalendarDate,
  monthAfter: (n: number) => CalendarDate,
  pattern: Extract<MonthlyPattern, { kind: "weekday_of_month" }>,
  calendar: CalendarDefinition,
): Occurrences {
  const inMonth = (walked: number) => {
    const { year, monthIndex } = monthAfter(walked);
    return nthWeekdayOfMonth(year, monthIndex, pattern.weekday, pattern.occurrence, calendar);
  };
  const week = weekLength(calendar);
  const { leap_rule: leap, months } = calendar;
  const leapDays = leap.kind === "every_n_years" ? leap.leap_days : 1;
  const weeksBefore = Math.max(1, pattern.occurrence) - 1;
  const always = months.every((month) => month.days >= (weeksBefore + 1) * week);
  const ever = months.some((month) => month.days + leapDays > weeksBefore * week);
  if (always || !ever) {
    return { direct: always, at: (n) => (n === 0 ? start : always ? inMonth(n) : null) };
  }
  let found = 0;
  let walked = 0;
  let last: CalendarDate | null = start;
  return {
    direct: false,
    at(n) {
      if (n < found) [found, walked, last] = [0, 0, start];
      while (found < n && walked < RECURRENCE_ITERATION_CAP) {
        walked += 1;
        const date = inMonth(walked);
        if (!date) continue;
        found += 1;
        last = date;
      }
      return found === n ? last : null;
    },
  };
}

/** The occurrences from `from` to `to`, both included; none for a rule that is not valid. */
export function expandRecurrence(
  start: CalendarDate,
  rule: RecurrenceRule,
  from: CalendarDate,
  to: CalendarDate,
  calendar: CalendarDefinition,
): CalendarDate[] {
  // As its form shows it: what is left out is filled in.
  const filled = RECURRENCE_FREQUENCIES.includes(rule?.frequency) ? normaliseRecurrence(rule, start) : rule;
  if (!validateRecurrence(filled, calendar).valid) return [];
  const end = readableEnd(filled.end, calendar);
  const isBefore = (a: CalendarDate, b: CalendarDate) => compareCalendarDates(a, b, calendar) < 0;
  const isLast = (date: CalendarDate, n: number) =>
    (end.kind === "after_count" && n + 1 >= end.count) ||
    (end.kind === "on_date" && !isBefore(date, end.date));

  const occurrences = occurrencesOf(start, filled, calendar);
  const listed: CalendarDate[] = [];
  for (
    let n = firstToLookAt(occurrences, (date) => isBefore(date, from));
    n < RECURRENCE_ITERATION_CAP;
    n += 1
  ) {
    const date = occurrences.at(n);
    if (!date || isBefore(to, date)) return listed;
    if (end.kind === "after_count" && n >= end.count) return listed;
    if (!isBefore(date, from) && !(end.kind === "on_date" && isBefore(end.date, date))) listed.push(date);
    if (isLast(date, n)) return listed;
  }
  console.warn(
    `[recurrence] expandRecurrence hit iteration cap (${RECURRENCE_ITERATION_CAP}) — pathological rule?`,
  );
  return listed;
}

/** An end whose date means nothing in this calendar ends nothing. */
function readableEnd(end: RecurrenceEnd | undefined, calendar: CalendarDefinition): RecurrenceEnd {
  if (end?.kind !== "on_date") return end ?? { kind: "never" };
  const { year, monthIndex, day } = isMapping(end.date) ? end.date : { year: 0, monthIndex: -1, day: 0 };
  return isValidCalendarDate(year, monthIndex, day, calendar) ? end : { kind: "never" };
}

/**
 * Where an expansion begins: at the last occurrence that lies before the range, as that one can still end the rule. An
 * event may have repeated for thousands of years before the month on the screen.
 */
function firstToLookAt(occurrences: Occurrences, isEarly: (date: CalendarDate) => boolean): number {
  if (!occurrences.direct) return 0;
  let early = 0;
  let late = RECURRENCE_ITERATION_CAP;
  while (late - early > 1) {
    const middle = Math.floor((early + late) / 2);
    const date = occurrences.at(middle);
    if (date && isEarly(date)) early = middle;
    else late = middle;
  }
  return early;
}
