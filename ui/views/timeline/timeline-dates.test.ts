/*
 * Checks which stored values parseTimelineDate takes as a date and which it turns away, and which
 * days firstDayOf and lastDayOf make of the result. Two tables cover single values, first accepted
 * ones, then refused ones. The tests after them cover months with unusual names, and days that run
 * on across years and eras.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { firstDayOf, lastDayOf, parseTimelineDate } from "./timeline-dates.ts";

const { positive: AD, negative: BC } = GREGORIAN_DEFINITION.era_markers;

test.each([
  [1200, { year: 1200, era: AD }],
  ["1200", { year: 1200, era: AD }],
  [`44${BC.toLowerCase()}`, { year: 44, era: BC }],
  ["-44-3-15", { year: 44, era: BC, monthIndex: 3, day: 15 }],
  [` 812 ${AD}, march 15, at night`, { year: 812, era: AD, monthIndex: 3, day: 15 }],
  ["812, March", { year: 812, era: AD, monthIndex: 3 }],
  // What the calendar does not have is left out, and the rest still counts.
  ["812, April 31", { year: 812, era: AD, monthIndex: 4 }],
  ["812, Thaw 3", { year: 812, era: AD }],
  // The day that only some years have.
  ["2024-02-29", { year: 2024, era: AD, monthIndex: 2, day: 29 }],
  ["2024, February 29", { year: 2024, era: AD, monthIndex: 2, day: 29 }],
])("%j is a date", (value, date) => {
  expect(parseTimelineDate(value, GREGORIAN_DEFINITION)).toEqual(date);
});

// An impossible day in the all-digits form refuses the whole value, while "812, April 31" above
// keeps its year and month. The last row needs its double brackets: test.each spreads the outer
// array, so the value tested is the inner one.
test.each([
  [undefined],
  [""],
  [-44],
  ["-44"],
  [12.5],
  ["1200-13-1"],
  ["2023-02-29"],
  ["1200 XY"],
  ["long ago"],
  [["1200"]],
])("%j is none", (value) => {
  expect(parseTimelineDate(value, GREGORIAN_DEFINITION)).toBeUndefined();
});

test("months may have names of several words, and numbers in them", () => {
  const month = (name: string) => ({ name, days: 30, season: "" });
  const calendar: CalendarDefinition = {
    ...GREGORIAN_DEFINITION,
    months: [month("High Sun"), month("Tide 2")],
  };
  expect(parseTimelineDate("7, High Sun 12", calendar)).toMatchObject({ monthIndex: 1, day: 12 });
  // The whole text is tried as a month name before a day is split off, otherwise this would look
  // for a month "Tide" and day 2. In the next line the whole fails, so the last number becomes the
  // day.
  expect(parseTimelineDate("7, Tide 2", calendar)).toEqual({ year: 7, era: AD, monthIndex: 2 });
  expect(parseTimelineDate("7, Tide 2 9", calendar)).toMatchObject({ monthIndex: 2, day: 9 });
});

test("the days of a date take in the whole of what it names, and run on from era to era", () => {
  const days = (value: unknown) => {
    const date = parseTimelineDate(value, GREGORIAN_DEFINITION)!;
    return [firstDayOf(date, GREGORIAN_DEFINITION)!, lastDayOf(date, GREGORIAN_DEFINITION)!] as const;
  };
  const [first, last] = days(2024);
  // 2024 has 366 days, and both ends belong to the year, so they lie 365 apart.
  expect(last - first).toBe(365);
  expect(days("2025-1-1")[0]).toBe(last + 1);
  // No year lies between the eras: the last day of 1 BC comes right before the first of 1 AD.
  expect(days(`1 ${BC}`)[1] + 1).toBe(days(1)[0]);
  expect(firstDayOf({ year: 1e300, era: AD }, GREGORIAN_DEFINITION)).toBeUndefined();
});
