/*
 * Checks which days of a month the calendar screen fills, by running monthItems on small hand-made
 * entries under the Gregorian definition or a copy of it. The tests reduce the resulting map to
 * day numbers, titles or field names before they compare. They cover BC years, repetition, spans
 * that cross a month's end, a lost weekday and dates that do not follow the world's calendar.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { withDatesOf } from "../../store/rules/dated-items.ts";
import { calendarMonthTitle, monthItems, nearestDates } from "./month-items.ts";

const event = (id: string, fields: object) =>
  ({ type: "event", entry: { id, name: id, entry_type: "event", ...fields } }) as unknown as LoadedEntry;
const entries = [
  event("siege", { date_start: "12 BC, March 3", date_end: "12 BC, May" }),
  event("market", { date_start: "20 BC, March 1", recurrence: { frequency: "annually" } }),
  event("odd", { date_start: "the third age" }),
];

test("a month shows its dates by day, repeated ones too, and counts what it cannot read", () => {
  const month = { year: -12, monthIndex: 2 };
  const { byDay, unreadable } = monthItems(entries, month, GREGORIAN_DEFINITION);
  expect([...byDay].map(([day, items]) => [day, items.map(({ title }) => title)])).toEqual([
    [1, ["market"]],
    [3, ["siege"]],
  ]);
  // Only "the third age" counts: "12 BC, May" has no day but can still be read.
  expect(unreadable).toBe(1);
  expect(calendarMonthTitle(month, GREGORIAN_DEFINITION)).toBe("March 12 BC");
  // The market also returns in 13 BC, but repetitions do not count, so the nearest day before
  // stays in 20 BC. "12 BC, May" stands on the last day of its month, hence 31.
  expect(nearestDates(entries, month, GREGORIAN_DEFINITION)).toEqual({
    before: { year: -20, monthIndex: 2, day: 1 },
    after: { year: -12, monthIndex: 4, day: 31 },
  });
  // An end that is known to the month only is no beginning of it.
  const may = monthItems(entries, { year: -12, monthIndex: 4 }, GREGORIAN_DEFINITION);
  expect([...may.byDay.keys()]).toEqual([31]);
});

test("an event stands on each of its days, every time it comes again", () => {
  const fair = event("fair", {
    date_start: "12 AD, March 29",
    date_end: "12 AD, April 2",
    recurrence: { frequency: "annually" },
  });
  const days = (year: number, monthIndex: number, entry = fair) => {
    const { byDay } = monthItems([entry], { year, monthIndex }, GREGORIAN_DEFINITION);
    // A day that the event only passes through has an item without a field, which joins to an
    // empty string; a day without items has no key at all.
    return Object.fromEntries(
      [...byDay].map(([day, items]) => [day, items.map(({ field }) => field).join()]),
    );
  };
  for (const year of [12, 13]) {
    expect(days(year, 2)).toEqual({ 29: "date_start", 30: "", 31: "" });
    expect(days(year, 3)).toEqual({ 1: "", 2: "date_end" });
  }
  expect(days(11, 2)).toEqual({});
  const arc = { ...fair, type: "story-arc", entry: { ...fair.entry, recurrence: undefined } };
  expect(days(12, 2, arc)).toEqual({ 29: "date_start", 30: "", 31: "" });

  // Its end is that of the last market, so the days between two markets stay free.
  const markets = event("markets", {
    ...fair.entry,
    date_end: "12 AD, April 30",
    recurrence: { frequency: "weekly" },
  });
  // The next market falls on April 5, so March keeps the 29th alone.
  expect(days(12, 2, markets)).toEqual({ 29: "date_start" });
});

test("an event whose weekday is gone from the calendar keeps its own day", () => {
  // datesAfterChange writes -1 when the weekday of such a rule is gone.
  const monthly_pattern = { kind: "weekday_of_month", weekday: -1, occurrence: 3 };
  const moot = event("moot", {
    date_start: "12 AD, March 9",
    recurrence: { frequency: "monthly", monthly_pattern },
  });
  const daysOf = (monthIndex: number) => [
    ...monthItems([moot], { year: 12, monthIndex }, GREGORIAN_DEFINITION).byDay.keys(),
  ];
  expect([1, 2, 3].map(daysOf)).toEqual([[], [9], []]);
});

test("a date of this earth has no day in a world's own calendar", () => {
  const schema = {
    id: "event",
    fields: [{ id: "date_start", type: "date", calendar_aware: false }],
  } as never;
  const row = event("session", { date_start: "2026-3-3", date_end: "2026-3-4" });
  const shown = (calendar: typeof GREGORIAN_DEFINITION) => {
    const { byDay, unreadable } = monthItems(
      withDatesOf(calendar, [row], [schema]),
      { year: 2026, monthIndex: 2 },
      calendar,
    );
    return [[...byDay.keys()], unreadable];
  };
  expect(shown(GREGORIAN_DEFINITION)).toEqual([[3, 4], 0]);
  // Only the id differs, and that alone drops date_start, without counting it as unreadable. The
  // schema does not describe date_end, so its 4th stays.
  expect(shown({ ...GREGORIAN_DEFINITION, id: "harptos" })).toEqual([[4], 0]);
});
