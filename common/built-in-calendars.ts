/** The calendars that Tavro itself knows: every world starts with them, and a changed one can be put back to them. */

import type { CalendarDefinition } from "./calendars.ts";

/** Stands where a world's copy has the time of its making. */
const NO_TIME = "2026-05-07T00:00:00.000Z";

/** Without an identity: each world's copy gets its own. */
export const GREGORIAN_DEFINITION: CalendarDefinition = {
  id: "gregorian",
  name: "Gregorian",
  description: "The standard Gregorian calendar: 12 months, 7-day weeks, AD/BC eras.",
  era_markers: { positive: "AD", negative: "BC" },
  year_zero: false,
  months: [
    { name: "January", days: 31, season: "winter" },
    { name: "February", days: 28, season: "winter" },
    { name: "March", days: 31, season: "spring" },
    { name: "April", days: 30, season: "spring" },
    { name: "May", days: 31, season: "spring" },
    { name: "June", days: 30, season: "summer" },
    { name: "July", days: 31, season: "summer" },
    { name: "August", days: 31, season: "summer" },
    { name: "September", days: 30, season: "autumn" },
    { name: "October", days: 31, season: "autumn" },
    { name: "November", days: 30, season: "autumn" },
    { name: "December", days: 31, season: "winter" },
  ],
  weekdays: ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"],
  leap_rule: { kind: "gregorian" },
  moons: [
    {
      name: "Luna",
      cycle_days: 29.5,
      phase_symbols: { new: "🌑", full: "🌕", first_quarter: "🌓", last_quarter: "🌗" },
    },
  ],
  created_at: NO_TIME,
  updated_at: NO_TIME,
};

/** In the order of their installation. */
export const BUNDLED_CALENDARS: readonly CalendarDefinition[] = [GREGORIAN_DEFINITION];
