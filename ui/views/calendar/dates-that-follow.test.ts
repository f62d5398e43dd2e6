/*
 * Checks how dates kept in entries follow a calendar that was changed. `changedDates` compares the
 * calendar before and after, and `datesAfterChange` applies the result to loaded entries, giving
 * back the rewritten ones and a count of dates that no longer fit. The tests go through dates as
 * words, as numbers and as weekdays of a month. `haveSameDates`, tried at the end, tells whether a
 * change touches dates at all.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { Schema } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { editedCalendar, formOfCalendar } from "./calendar-form.ts";
import { changedDates, datesAfterChange, haveSameDates } from "./dates-that-follow.ts";

const { months } = GREGORIAN_DEFINITION;
/**
 * Has a date field that must follow, one that must not, and a table with a date column, so both
 * the choice of fields and the search inside rows are put to the test.
 */
const PLACE = {
  id: "place",
  fields: [
    { id: "founded", name: "Founded", type: "date" },
    // Counted as on this earth, whatever becomes of the world's calendar.
    { id: "drawn", name: "Drawn", type: "date", calendar_aware: false },
    { id: "fairs", name: "Fairs", type: "data_table", columns: [{ id: "held", name: "Held", type: "date" }] },
  ],
} as unknown as Schema;
const named = (name: string) => ({ name, days: 30, season: "" });

// The third value is what the date should become. Null means the entry is not rewritten, and
// "lost" means that the new calendar has no place for the date.
test.each([
  ["1204 AD, March", { months: months.with(2, named("Thaw")) }, "1204 AD, Thaw"],
  ["12 BC", { era_markers: { positive: "AD", negative: "Before" } }, "12 Before"],
  ["1204 AD, March 15", { months: months.with(2, named("High Sun")) }, "1204-3-15"],
  ["1204-3-15", { months: months.with(2, named("Thaw")) }, null],
  ["1204-3-15", { months: [named("High Sun"), ...months] }, "1204 AD, March 15"],
  // A month that moved is still the one that is named.
  ["1204 AD, March 15", { months: [named("Thaw"), ...months] }, null],
  ["1204 AD, March 15", { months: months.toSpliced(2, 1) }, "lost"],
  ["the year 1204 AD", { months: months.with(2, named("Thaw")) }, null],
  // As only the timeline reads them.
  ["1204, march 15, at dawn", { months: months.with(2, named("High Sun")) }, "1204, High Sun 15, at dawn"],
  ["12bc, Marchember", { era_markers: { positive: "AD", negative: "Before" } }, "12Before, Marchember"],
  ["1204, March 31", { months: months.with(2, named("Thaw")) }, "lost"],
  ["1204, March", { months: months.toSpliced(2, 1) }, "lost"],
  ["1204, March 15", { months: months.with(4, named("Thaw")) }, null],
])("%j under a calendar with %o", (date, change, expected) => {
  // `name` and `drawn` get the same date as `founded`. The comparison takes in the whole entry, so
  // it fails if either of them changes along.
  const fields = { id: "odo", name: date, drawn: date };
  const row = { type: "place", entry: { ...fields, founded: date } } as unknown as LoadedEntry;
  const dates = changedDates(GREGORIAN_DEFINITION, { ...GREGORIAN_DEFINITION, ...change });
  const { followed, lost } = datesAfterChange([row], [PLACE], GREGORIAN_DEFINITION, dates);
  // A lost date is looked at first, so these rows do not say whether the entry was rewritten as
  // well. The test of the month that is gone covers that.
  expect(lost > 0 ? "lost" : (followed[0]?.entry ?? null)).toEqual(
    expected === null || expected === "lost" ? expected : { ...fields, founded: expected },
  );
});

test("dates in lists and in numbers follow too", () => {
  // `owner` and `stall` hold text that looks like a date and "soon" is no date at all, so they
  // stay the same in the entry before and after.
  const entry = (date: unknown, monthIndex: number) => ({
    id: "odo",
    name: "Odo",
    past_owners: [{ owner: "1204-3-15", held_from: date }],
    tenures: [{ start: date, end: "soon" }],
    fairs: [{ held: date, stall: "1204-3-15" }],
    recurrence: {
      frequency: "annually",
      end: { kind: "on_date", date: { year: 1300, monthIndex, day: 15 } },
    },
  });
  const after = { ...GREGORIAN_DEFINITION, months: [named("High Sun"), ...months] };
  // A YAML parser may turn an unquoted date into a `Date`, so both forms are tried. This one
  // stands for midnight UTC, and reading it in local time could give the 14th.
  for (const stored of ["1204-3-15", new Date("1204-03-15")]) {
    const row = { type: "place", entry: entry(stored, 2) } as unknown as LoadedEntry;
    const dates = changedDates(GREGORIAN_DEFINITION, after);
    const { followed, lost } = datesAfterChange([row], [PLACE], GREGORIAN_DEFINITION, dates);
    expect([followed[0]?.entry, lost]).toEqual([entry("1204 AD, March 15", 3), 0]);
  }
});

test("months that are renamed while others go and come keep their dates", () => {
  const form = formOfCalendar(GREGORIAN_DEFINITION);
  const [, february, ...rest] = form.months;
  // February moves from index 1 to 11 and March from 2 to 1, both under new names. Their rows are
  // copies of the form's own, while Deep is written from scratch. Neither name nor place would
  // link old to new, so `rows` is handed to `changedDates` as well.
  const rows = [{ name: "Deep", days: "30", season: "" }, ...rest, { ...february!, name: "Mire" }];
  const after = editedCalendar(GREGORIAN_DEFINITION, {
    ...form,
    months: rows.with(1, { ...rest[0]!, name: "Thaw" }),
  });
  const dates = changedDates(GREGORIAN_DEFINITION, after, rows);
  // January has no row left to follow, so its date gives null, though Deep now stands in its
  // place.
  expect(["January", "February", "March"].map((month) => dates.text(`12 AD, ${month} 9`))).toEqual([
    null,
    "12 AD, Mire 9",
    "12 AD, Thaw 9",
  ]);
  // Twelve months have the indexes 0 to 11, so 12 was no month before the change either. The very
  // same object has to come back.
  const neverThere = { year: 12, monthIndex: 12, day: 9 };
  expect(dates.day(neverThere)).toBe(neverThere);
});

test("a date in numbers whose month is gone names that month, and not the next one", () => {
  const before = { ...GREGORIAN_DEFINITION, months: months.with(2, named("High Sun")) };
  const row = { type: "place", entry: { id: "odo", founded: "1204-3-15" } } as unknown as LoadedEntry;
  const dates = changedDates(before, { ...before, months: before.months.toSpliced(2, 1) });
  const { followed, lost } = datesAfterChange([row], [PLACE], before, dates);
  // The date is counted as lost and still rewritten. Left as 1204-3-15 it would be read as April
  // 15, since April is now the third month.
  expect([followed[0]?.entry["founded"], lost]).toEqual(["1204 AD, High Sun 15", 1]);
});

test("an event on a weekday of the month stays on that weekday, and on none when it is gone", () => {
  const [sunday = "", monday = "", ...rest] = GREGORIAN_DEFINITION.weekdays;
  // Gives the weekday after the change and the count of lost dates. When nothing was rewritten it
  // reads the weekday from the row it started with.
  const weekdayAfter = (weekdays: string[], weekday = 1) => {
    const after = { ...GREGORIAN_DEFINITION, weekdays };
    const monthly_pattern = { kind: "weekday_of_month", weekday, occurrence: 3 };
    const row = { type: "event", entry: { recurrence: { monthly_pattern } } } as unknown as LoadedEntry;
    const dates = changedDates(GREGORIAN_DEFINITION, after);
    const { followed, lost } = datesAfterChange([row], [], GREGORIAN_DEFINITION, dates);
    const { recurrence } = (followed[0] ?? row).entry as unknown as { recurrence: typeof row.entry };
    return [(recurrence["monthly_pattern"] as typeof monthly_pattern).weekday, lost];
  };
  // Monday moves from index 1 to 0, and the event goes with it.
  expect(weekdayAfter([monday, sunday, ...rest])).toEqual([0, 0]);
  // A new name at the same place counts as the same weekday renamed, so index 1 stays.
  expect(weekdayAfter([sunday, "Fireday", ...rest])).toEqual([1, 0]);
  // With Monday gone, index 1 would mean Tuesday. The event gets -1 instead, and counts as lost.
  expect(weekdayAfter([sunday, ...rest])).toEqual([-1, 1]);
  // An event already at -1 has no weekday to lose, so it is not counted again.
  expect(weekdayAfter([sunday, ...rest], -1)).toEqual([-1, 0]);
  // Two weekdays share a name here. Looked up by name alone, the one at index 2 would be found at
  // 1 and seem to have moved, though nothing changed.
  const twins = { ...GREGORIAN_DEFINITION, weekdays: [sunday, monday, monday] };
  expect(haveSameDates(twins, twins)).toBe(true);
  expect(haveSameDates(GREGORIAN_DEFINITION, { ...GREGORIAN_DEFINITION, weekdays: rest })).toBe(false);
});
