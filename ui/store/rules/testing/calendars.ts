/*
 * Provides two ready calendars for tests. The second is spread from the first and replaces its
 * months, weekdays and leap rule, so a change to the eras or to `year_zero` reaches both.
 */
import type { CalendarDefinition } from "../../../../common/calendars.ts";

/**
 * The lengths are those of a common year, 365 days in all; the 29th of February has to come from
 * the leap rule.
 */
const GREGORIAN_MONTHS: [string, number][] = [
  ["January", 31],
  ["February", 28],
  ["March", 31],
  ["April", 30],
  ["May", 31],
  ["June", 30],
  ["July", 31],
  ["August", 31],
  ["September", 30],
  ["October", 31],
  ["November", 30],
  ["December", 31],
];

/**
 * With `year_zero` false, 1 BC is followed directly by 1 AD.
 */
export const GREGORIAN: CalendarDefinition = {
  id: "gregorian",
  name: "Gregorian",
  era_markers: { positive: "AD", negative: "BC" },
  year_zero: false,
  months: GREGORIAN_MONTHS.map(([name, days]) => ({ name, days, season: "" })),
  weekdays: ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"],
  leap_rule: { kind: "gregorian" },
  moons: [],
  created_at: "2024-01-01T00:00:00.000Z",
  updated_at: "2024-01-01T00:00:00.000Z",
};

/** Weeks of ten days, months that are not all whole, and three leap days every fifth year. */
export const HARVEST: CalendarDefinition = {
  ...GREGORIAN,
  id: "harvest",
  name: "Harvest",
  months: [
    { name: "Sowing", days: 30, season: "" },
    { name: "High Sun", days: 30.5, season: "" },
    { name: "Reaping", days: 20, season: "" },
  ],
  weekdays: Array.from({ length: 10 }, (_, index) => `Day ${index + 1}`),
  leap_rule: { kind: "every_n_years", n: 5, leap_month_index: 1, leap_days: 3 },
};
