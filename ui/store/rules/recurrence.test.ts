/*
 * Runs recurrence rules against two calendars and compares the dates they give with written-out
 * lists. Most cases go through expandRecurrence, which fills in defaults, checks the rule and then
 * looks for the dates in a range; others call the weekday search and the validation directly. The
 * last test takes rules through collectDatedItems, together with other dated fields of entries.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { CalendarDate } from "./calendar.ts";
import { collectDatedItems } from "./dated-items.ts";
import {
  expandRecurrence,
  nthWeekdayOfMonth,
  normaliseRecurrence,
  RECURRENCE_ITERATION_CAP,
  recurrenceOccurrence,
  validateRecurrence,
} from "./recurrence.ts";
import type { RecurrenceRule } from "./recurrence.ts";
import { GREGORIAN, HARVEST } from "./testing/calendars.ts";

/**
 * Months are written from 1 here, while a CalendarDate counts them from 0.
 */
const on = (year: number, month: number, day: number): CalendarDate => ({ year, monthIndex: month - 1, day });

/**
 * Gives the dates as unpadded text with months from 1 again, so that expected lists read like the
 * dates passed to `on`.
 */
function expand(
  start: CalendarDate,
  rule: RecurrenceRule,
  from: CalendarDate,
  to: CalendarDate,
  calendar: CalendarDefinition = GREGORIAN,
): string[] {
  return expandRecurrence(start, rule, from, to, calendar).map(
    ({ year, monthIndex, day }) => `${year}-${monthIndex + 1}-${day}`,
  );
}

afterEach(() => vi.restoreAllMocks());

test("each frequency repeats at its own step, near the start and long after it", () => {
  // An index into the calendar's weekdays, where Sunday is 0.
  const friday = { kind: "weekday_of_month", weekday: 5 } as const;
  // Each case holds the rule, the start, both ends of the range and the dates expected. Monthly
  // dates are counted from the start and not from the one before, so 31 January gives 28 February
  // and then 31 March again. Two years after -1 comes 2, as there is no year 0. The start counts
  // as an occurrence even where it does not fit the pattern: 1 January 2024 is a Monday, yet it is
  // listed for a rule about Fridays.
  const cases: [RecurrenceRule, CalendarDate, CalendarDate, CalendarDate, string[]][] = [
    [
      { frequency: "weekly" },
      on(2024, 3, 1),
      on(2024, 3, 1),
      on(2024, 3, 15),
      ["2024-3-1", "2024-3-8", "2024-3-15"],
    ],
    [{ frequency: "every_n_weeks" }, on(2024, 3, 1), on(2024, 3, 2), on(2024, 3, 9), ["2024-3-8"]],
    [{ frequency: "weekly" }, on(1, 1, 5), on(2024, 3, 1), on(2024, 3, 9), ["2024-3-1", "2024-3-8"]],
    [
      { frequency: "every_n_weeks", interval: 2 },
      on(2024, 3, 1),
      on(2024, 3, 2),
      on(2024, 3, 30),
      ["2024-3-15", "2024-3-29"],
    ],
    [
      { frequency: "monthly" },
      on(2023, 1, 31),
      on(2023, 1, 1),
      on(2023, 4, 30),
      ["2023-1-31", "2023-2-28", "2023-3-31", "2023-4-30"],
    ],
    [
      { frequency: "every_n_years", interval: 2 },
      on(-3, 2, 28),
      on(-3, 1, 1),
      on(4, 1, 1),
      ["-3-2-28", "-1-2-28", "2-2-28"],
    ],
    [
      { frequency: "annually" },
      on(2024, 2, 29),
      on(2027, 1, 1),
      on(2028, 12, 31),
      ["2027-2-28", "2028-2-29"],
    ],
    [
      { frequency: "monthly", monthly_pattern: { ...friday, occurrence: -1 } },
      on(2024, 1, 1),
      on(2024, 2, 1),
      on(2024, 3, 31),
      ["2024-2-23", "2024-3-29"],
    ],
    // Months without a fifth Friday are passed over.
    [
      { frequency: "monthly", monthly_pattern: { ...friday, occurrence: 5 } },
      on(2024, 1, 1),
      on(2024, 1, 1),
      on(2024, 6, 30),
      ["2024-1-1", "2024-3-29", "2024-5-31"],
    ],
  ];
  for (const [rule, start, from, to, expected] of cases) {
    expect(expand(start, rule, from, to)).toEqual(expected);
  }
  // A week is as long as the calendar says, here ten days, so the dates step from 1 to 11 to 21.
  expect(expand(on(1, 1, 1), { frequency: "weekly" }, on(1, 1, 1), on(1, 1, 30), HARVEST)).toEqual([
    "1-1-1",
    "1-1-11",
    "1-1-21",
  ]);
});

test("an end counts from the start date, also when the range begins later", () => {
  const start = on(2024, 3, 1);
  // The `& {}` takes undefined out of the optional member's type, so each call has to give an end.
  const weekly = (end: RecurrenceRule["end"] & {}, from = start) =>
    expand(start, { frequency: "weekly", end }, from, on(2024, 12, 31));
  expect(weekly({ kind: "after_count", count: 3 })).toEqual(["2024-3-1", "2024-3-8", "2024-3-15"]);
  // The expansion starts at 8 March, the last occurrence before the range, with n = 1. So 15 March
  // has n = 2 and is the third and last.
  expect(weekly({ kind: "after_count", count: 3 }, on(2024, 3, 9))).toEqual(["2024-3-15"]);
  // Here it starts at 31 May with n = 13, which is already past the count of 3.
  expect(weekly({ kind: "after_count", count: 3 }, on(2024, 6, 1))).toEqual([]);
  expect(weekly({ kind: "on_date", date: on(2024, 3, 8) })).toEqual(["2024-3-1", "2024-3-8"]);
  // An end date between two occurrences: 15 March is the first not before it, which stops the rule
  // without being listed.
  expect(weekly({ kind: "on_date", date: on(2024, 3, 9) })).toEqual(["2024-3-1", "2024-3-8"]);
  expect(weekly({ kind: "on_date", date: on(2024, 3, 8) }, on(2024, 6, 1))).toEqual([]);
});

test("a rule that repeats too often before the range stops with a warning", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const far = on(100_000, 1, 1);
  // A million weeks reach only some 19,000 years, so the search ends at occurrence 999,999, still
  // before the range, and the next step meets the cap.
  expect(expand(on(1, 1, 1), { frequency: "weekly" }, far, on(100_001, 1, 1))).toEqual([]);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    `[recurrence] expandRecurrence hit iteration cap (${RECURRENCE_ITERATION_CAP}) — pathological rule?`,
  );
  expect(
    expand(on(1, 1, 1), { frequency: "weekly", end: { kind: "after_count", count: 9 } }, far, far),
  ).toEqual([]);
  // Still the one call from above: a count of 9 is long used up at occurrence 999,999, so the
  // second expansion returns before it can warn.
  expect(warn).toHaveBeenCalledOnce();
});

test("a weekday no month has is never found", () => {
  // February 2024 begins on a Thursday, so the fifth is day 1 + 4 * 7 = 29. In 2023 the first is
  // day 2, and 2 + 28 = 30 lies past the month's end.
  expect(nthWeekdayOfMonth(2024, 1, 4, 5, GREGORIAN)).toEqual(on(2024, 2, 29));
  expect(nthWeekdayOfMonth(2023, 1, 4, 5, GREGORIAN)).toBeNull();
  const sixth = { kind: "weekday_of_month", weekday: 0, occurrence: 6 } as const;
  const rule = normaliseRecurrence({ frequency: "every_n_months", monthly_pattern: sixth }, on(2024, 1, 1));
  expect(rule).toMatchObject({ interval: 1, end: { kind: "never" } });
  // A sixth weekday needs a month of more than 35 days. No month has that many, so the answer is
  // null without walking through months.
  expect(recurrenceOccurrence(on(2024, 1, 1), rule, 1, GREGORIAN)).toBeNull();
});

test("an invalid rule gives the first reason", () => {
  const weekday = { kind: "weekday_of_month", weekday: 0, occurrence: -1 };
  // What is no mapping is read as an empty rule, hence the same reason for "weekly" as for an
  // unknown frequency. A missing interval is refused here, whereas expandRecurrence fills it in
  // before it validates.
  const cases: [unknown, string][] = [
    ["weekly", "frequency is required"],
    [{ frequency: "daily" }, "frequency is required"],
    [{ frequency: "every_n_weeks" }, "every_n_weeks requires interval >= 1"],
    [
      { frequency: "weekly", monthly_pattern: weekday },
      "monthly_pattern only valid for monthly / every_n_months",
    ],
    [
      { frequency: "monthly", monthly_pattern: { kind: "day_of_month", day: 0 } },
      "day_of_month must be >= 1",
    ],
    [{ frequency: "monthly", monthly_pattern: { ...weekday, weekday: 7 } }, "weekday must be in 0..6"],
    [
      { frequency: "monthly", monthly_pattern: { ...weekday, occurrence: 0 } },
      "occurrence must be -1 (the last) or a whole number above 0",
    ],
    [{ frequency: "weekly", end: { kind: "after_count", count: 0 } }, "end.after_count.count must be >= 1"],
  ];
  for (const [rule, reason] of cases)
    expect(validateRecurrence(rule, GREGORIAN)).toEqual({ valid: false, reason });
  expect(validateRecurrence({ frequency: "monthly", monthly_pattern: weekday }, GREGORIAN)).toEqual({
    valid: true,
  });
});

test("the calendar shows every date of the range in order, and says which it could not read", () => {
  const unreadable: string[] = [];
  const entries = [
    { type: "character", entry: { id: "mira", name: "Mira", born: "1204-3-8", died: "soon" } },
    { type: "place", entry: { id: "abbey", founded: "1204 AD, March", name: "", destroyed: 1300 } },
    {
      type: "event",
      entry: {
        id: "market",
        name: "Market",
        type: "trade",
        date_start: "1204-3-1",
        recurrence: { frequency: "weekly" },
      },
    },
    {
      type: "event",
      entry: { id: "broken", name: "x", date_start: "1204-3-1", recurrence: { frequency: "often" } },
    },
    { type: "artifact", entry: { id: "ring", name: "Ring", past_owners: [null, { held_from: "1204-3-8" }] } },
    { type: "spell", entry: { id: "spell", born: "1204-3-8" } },
  ];
  const items = collectDatedItems(entries, on(1204, 3, 1), on(1204, 3, 10), GREGORIAN, (id, field) =>
    unreadable.push(`${id}.${field}`),
  );
  // An empty name gives way to the id, and a date without a day falls on the first. The index in
  // past_owners counts the null before it. On the 8th, Market stands before Mira although its
  // entry comes later.
  expect(items.map((item) => [item.date.day, item.title, item.field, item.event_type_id])).toEqual([
    [1, "abbey", "founded", undefined],
    [1, "Market", "date_start", "trade"],
    [8, "Market", "date_start", "trade"],
    [8, "Mira", "born", undefined],
    [8, "Ring", "past_owners[1].held_from", undefined],
  ]);
  // Only "soon" is reported: the unknown frequency, the null owner and the entry of type "spell"
  // are passed over silently.
  expect(unreadable).toEqual(["mira.died"]);
});
