/*
 * Tests the calendar rules from text to date, date to day number and back, and stored value to
 * span or warning. Dates are compared as plain objects, and day numbers mostly through a round
 * trip, so few expected numbers are written out. The cases gather around the edges: the missing
 * year 0, leap years, ends of months, and values too large to be real.
 */
import { expect, test } from "vitest";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import {
  addDays,
  addMonths,
  addYears,
  calendarDateOfDay,
  calendarDayNumber,
  checkDateField,
  compareCalendarDates,
  daysInMonth,
  formatCalendarDate,
  parseCalendarDate,
  resolveDateValue,
  weekdayOf,
} from "./calendar.ts";
import type { CalendarDate } from "./calendar.ts";
import type { EntryWarning } from "./entry-warning.ts";
import { GREGORIAN, HARVEST } from "./testing/calendars.ts";

/**
 * Takes the month as people count it, from 1, while `monthIndex` counts from 0: March is 3 here
 * and 2 in the date.
 */
const on = (year: number, month: number, day: number): CalendarDate => ({ year, monthIndex: month - 1, day });

test("reads the date texts people write, and nothing else", () => {
  // A missing month or day becomes the first. Under the negative marker the sign is dropped before
  // it is set, so "44 BC" and "-44 BC" agree, while "-5 AD" keeps its own sign. The forty nines
  // fail on the limit for years.
  const cases: [string, CalendarDate | null][] = [
    ["1204-3-15", on(1204, 3, 15)],
    [" 1204 ad,march  15 ", on(1204, 3, 15)],
    ["1204 AD , March", on(1204, 3, 1)],
    ["44 BC", on(-44, 1, 1)],
    ["-44 BC", on(-44, 1, 1)],
    ["-5 AD", on(-5, 1, 1)],
    ["-44-3-15", on(-44, 3, 15)],
    ["876", null],
    ["0 AD", null],
    ["876 AD March 14", null],
    ["876 AD,", null],
    ["876 AD, Marchember", null],
    ["1204-0-5", null],
    ["1204-13-1", null],
    ["1203-2-29", null],
    [`${"9".repeat(40)}-1-1`, null],
  ];
  // The text stands on both sides so that a failure shows which case it was.
  for (const [text, date] of cases) expect([text, parseCalendarDate(text, GREGORIAN)]).toEqual([text, date]);
});

test("what is formatted reads back, and an era may begin like the other", () => {
  // In "12 AB, March 4" the marker "A" matches first but leaves "B, March 4", which does not fit,
  // so the reader must go on to "AB".
  const calendar: CalendarDefinition = { ...GREGORIAN, era_markers: { positive: "A", negative: "AB" } };
  for (const date of [on(12, 3, 4), on(-12, 3, 4)]) {
    expect(parseCalendarDate(formatCalendarDate(date, calendar), calendar)).toEqual(date);
  }
  expect(formatCalendarDate(on(1204, 3, 15), GREGORIAN)).toBe("1204 AD, March 15");
  expect(formatCalendarDate(on(-44, 3, 15), GREGORIAN, { month_format: "short" })).toBe("44 BC, Mar 15");
  expect(formatCalendarDate(on(-44, 3, 15), GREGORIAN, { include_era: false, month_format: "numeric" })).toBe(
    "-44, 3 15",
  );
});

test("the Gregorian calendar has the days of the week and the leap years it had", () => {
  // The yardstick is the platform's own calendar, which counts the year before year 1 as 0.
  for (const [year, month, day] of [
    [2024, 3, 1],
    [1900, 3, 1],
    [2000, 2, 29],
    [1, 1, 1],
    [-1, 2, 29],
    [-45, 3, 15],
  ] as const) {
    const real = new Date(Date.UTC(2000, month - 1, day));
    // The year is set separately because `Date.UTC` takes the years 0 to 99 as 1900 to 1999.
    real.setUTCFullYear(year < 0 ? year + 1 : year, month - 1, day);
    expect(weekdayOf(on(year, month, day), GREGORIAN)).toBe(real.getUTCDay());
  }
  // Years before the era are shifted by one for the leap rule: -1 counts as 0 and -5 as -4, both
  // leap years, while -4 counts as -3.
  expect([1900, 2000, 2023, 2024, -1, -4, -5].map((year) => daysInMonth(year, 1, GREGORIAN))).toEqual([
    28, 29, 28, 29, 29, 28, 29,
  ]);
});

test("day numbers run without a gap through every calendar, in both directions", () => {
  for (const calendar of [GREGORIAN, HARVEST, { ...HARVEST, year_zero: true }]) {
    // Day 0 is the first day of year 1, so the range from -2000 to 1999 crosses the start of the
    // era.
    const days = Array.from({ length: 4000 }, (_, index) => index - 2000);
    const dates = days.map((day) => calendarDateOfDay(day, calendar));
    expect(dates.map((date) => calendarDayNumber(date, calendar))).toEqual(days);
    expect(dates.every((date, n) => n === 0 || compareCalendarDates(dates[n - 1]!, date, calendar) < 0)).toBe(
      true,
    );
  }
  expect(addDays(on(-1, 12, 31), 1, GREGORIAN)).toEqual(on(1, 1, 1));
});

test("months and years step over the missing year 0 and never past a month's end", () => {
  // December has index 11, and 11 + 2 = 13 is one year and month index 1. Year -1 has index 0, so
  // the result is February of year 1, where day 31 is cut to 28.
  expect(addMonths(on(-1, 12, 31), 2, GREGORIAN)).toEqual(on(1, 2, 28));
  expect(addMonths(on(1, 1, 31), -1, GREGORIAN)).toEqual(on(-1, 12, 31));
  expect(addYears(on(2024, 2, 29), 1, GREGORIAN)).toEqual(on(2025, 2, 28));
  expect(addYears(on(-1, 1, 1), 1, GREGORIAN)).toEqual(on(1, 1, 1));
  expect(addYears(on(-1, 1, 1), 1, { ...GREGORIAN, year_zero: true })).toEqual(on(0, 1, 1));
  // However large a hand-written step, there is an answer.
  expect(addDays(on(1, 1, 1), 1e300, GREGORIAN).year).toBeGreaterThan(1e8);
});

test("months longer than any picker could show do not hang whoever reads a date", () => {
  // Each month is held to 10,000 days when the calendar is measured, which bounds both the day
  // numbers and the search for a date.
  const endless = { ...HARVEST, months: HARVEST.months.map((month) => ({ ...month, days: 1e300 })) };
  const first = calendarDayNumber(on(1204, 2, 1), endless);
  expect(calendarDateOfDay(first - 1, endless)).toEqual(on(1204, 1, daysInMonth(1204, 0, endless)));
});

test("a stored value spans all the days it can mean", () => {
  // Turns the two day numbers back into dates, so that the expected spans can be read; an absent
  // or unresolved value passes through as it is.
  const spanOf = (value: unknown) => {
    const resolution = resolveDateValue(value, GREGORIAN);
    if (resolution.state !== "resolved") return resolution;
    const [first, last] = [resolution.minDays, resolution.maxDays].map((day) =>
      calendarDateOfDay(day, GREGORIAN),
    );
    return [resolution.precision, first, last];
  };
  // 1204 is divisible by 4 and is no century, so its February ends on the 29th.
  expect(spanOf("1204 AD, February")).toEqual(["month", on(1204, 2, 1), on(1204, 2, 29)]);
  // A whole number, or a text of digits alone, is first rewritten with its era: "0876" becomes 876
  // and then "876 AD".
  for (const year of [876, "0876", "876 AD"])
    expect(spanOf(year)).toEqual(["year", on(876, 1, 1), on(876, 12, 31)]);
  expect(spanOf("-44")).toEqual(["year", on(-44, 1, 1), on(-44, 12, 31)]);
  expect(spanOf("1204-3-15")).toEqual(["day", on(1204, 3, 15), on(1204, 3, 15)]);
  for (const nothing of [undefined, null, "  "]) expect(spanOf(nothing)).toEqual({ state: "absent" });
  // Without a year 0 in the calendar, 0 names no year. It is unresolved rather than absent, since
  // something was stored.
  expect(spanOf(0)).toEqual({ state: "unresolved", raw: "0" });
  expect(spanOf(" soon")).toEqual({ state: "unresolved", raw: " soon" });
  expect(spanOf(new Date("0987-03-15"))).toEqual(["day", on(987, 3, 15), on(987, 3, 15)]);
  expect(spanOf({ year: 3 })).toEqual({ state: "unresolved", raw: '{"year":3}' });
});

test("a date field that cannot be read is reported once, a bare year included", () => {
  const warnings: EntryWarning[] = [];
  const entry = { id: "mira", entry_type: "character" };
  // A list is neither text nor number, so the check passes over it without a warning.
  for (const fine of [undefined, "", "1204 AD", ["x"]])
    checkDateField(entry, "born", fine, GREGORIAN, warnings);
  // Without a calendar there is nothing to read the value against, so even 876 goes unreported.
  checkDateField(entry, "born", 876, undefined, warnings);
  expect(warnings).toEqual([]);
  // Unlike `resolveDateValue`, this check does not add an era to a bare year, so 876 is reported
  // here although it resolves there.
  checkDateField(entry, "born", 876, GREGORIAN, warnings);
  checkDateField(entry, "died", "  ", GREGORIAN, warnings);
  expect(warnings).toEqual([
    {
      entryId: "mira",
      entryType: "character",
      field: "born",
      severity: "warning",
      rule: "date-format",
      message:
        'the date "876" cannot be read with the active calendar "Gregorian". Switch to a calendar with matching era markers and month names, or re-enter the date in the current calendar\'s format.',
    },
    expect.objectContaining({ field: "died" }),
  ]);
});
