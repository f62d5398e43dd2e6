/** The days on which a calendar's moons reach a quarter. */
import type { CalendarDefinition, CalendarMoon, PhaseSymbols } from "../../../common/calendars.ts";
import type { ShownMonth } from "../../editing/dates/month-chooser.tsx";
import { calendarDayNumber, daysInMonth, positiveRemainder } from "../../store/rules/calendar.ts";

export interface MoonPhase {
  phase: keyof PhaseSymbols;
  /** The calendar's own; undefined for the moon as everybody draws it. */
  symbol: string | undefined;
  /** "Luna: full moon" */
  words: string;
}

/** The usual symbols are drawn, not written: without a font in colours, a dark theme would show a new moon as a full one. */
const QUARTERS: readonly { phase: keyof PhaseSymbols; symbol: string; name: string }[] = [
  { phase: "new", symbol: "🌑", name: "new moon" },
  { phase: "first_quarter", symbol: "🌓", name: "first quarter" },
  { phase: "full", symbol: "🌕", name: "full moon" },
  { phase: "last_quarter", symbol: "🌗", name: "last quarter" },
];

/** By the day of the month. A calendar says how long a moon takes, not when it began: all are new on year 1's first day. */
export function moonPhasesOf(
  { year, monthIndex }: ShownMonth,
  calendar: CalendarDefinition,
): ReadonlyMap<number, readonly MoonPhase[]> {
  const began = calendarDayNumber({ year: 1, monthIndex: 0, day: 1 }, calendar);
  const first = calendarDayNumber({ year, monthIndex, day: 1 }, calendar) - began;
  const days = Array.from({ length: daysInMonth(year, monthIndex, calendar) }, (_, index) => index);
  return new Map(
    days.map((index) => [index + 1, calendar.moons.flatMap((moon) => phaseOn(first + index, moon) ?? [])]),
  );
}

function phaseOn(day: number, { name, cycle_days, phase_symbols }: CalendarMoon): MoonPhase | null {
  const quarterDays = cycle_days / QUARTERS.length;
  const next = Math.ceil(day / quarterDays);
  if (next * quarterDays >= day + 1) return null;
  const quarter = QUARTERS[positiveRemainder(next, QUARTERS.length)]!;
  const { phase } = quarter;
  const own = phase_symbols?.[phase];
  return {
    phase,
    symbol: own && own !== quarter.symbol ? own : undefined,
    words: `${name}: ${quarter.name}`,
  };
}
