import type { CalendarDefinition } from "../../../common/calendars.ts";
import {
  addDays,
  addMonths,
  type CalendarDate,
  calendarDateOfDay,
  calendarDayNumber,
  daysInMonth,
  yearWithEra,
} from "../../store/rules/calendar.ts";

export interface AxisTick {
  day: number;
  label: string;
  /** Begins something larger: a year among months, a month among days. */
  isStrong: boolean;
}

export interface Axis {
  ticks: AxisTick[];
  /** What the labels leave out, for the left edge: the year of the months, or the month of the days. */
  unit: "year" | "month" | "day";
}

/** What the labels need, in pixels. */
const YEAR_ROOM = 92;
const MONTH_ROOM = 58;
const LONG_MONTH_ROOM = 92;
const DAY_ROOM = 34;
const PLACE_PADDING = 24;
const PLACE_LETTER = 7;

/** The marks between two days, as close as their labels allow. `scale` is in pixels a day. */
export function axisTicks(from: number, to: number, scale: number, calendar: CalendarDefinition): Axis {
  const { months } = calendar;
  const shortestMonth = Math.min(...months.map(({ days }) => Math.max(1, Math.floor(days))));
  const first = calendarDateOfDay(from, calendar);
  const everyDays = [1, 2, 5, 10].find((step) => step * scale >= DAY_ROOM && step * 2 <= shortestMonth);
  if (everyDays !== undefined) return { unit: "day", ticks: dayTicks(first, to, everyDays, calendar) };
  const monthWidth = shortestMonth * scale;
  const everyMonths = [1, 2, 3, 4, 6].find(
    (step) => step * monthWidth >= MONTH_ROOM && step * 2 <= months.length,
  );
  if (everyMonths === undefined) return { unit: "year", ticks: yearTicks(first, to, scale, calendar) };
  const letters = everyMonths * monthWidth >= LONG_MONTH_ROOM ? Infinity : 3;
  return { unit: "month", ticks: monthTicks(first, to, everyMonths, letters, calendar) };
}

function dayTicks(first: CalendarDate, to: number, step: number, calendar: CalendarDefinition): AxisTick[] {
  const ticks: AxisTick[] = [];
  let day = calendarDayNumber(first, calendar);
  for (let date = first; day <= to; date = addDays(date, 1, calendar), day += 1) {
    const { year, monthIndex, day: number } = date;
    // The last marks of a month make room for the next month's name.
    if ((number - 1) % step !== 0 || number - 1 + step > daysInMonth(year, monthIndex, calendar)) continue;
    const isStrong = number === 1;
    const label = isStrong ? (calendar.months[monthIndex]?.name.slice(0, 3) ?? "1") : String(number);
    ticks.push({ day, label, isStrong });
  }
  return ticks;
}

function monthTicks(
  first: CalendarDate,
  to: number,
  step: number,
  letters: number,
  calendar: CalendarDefinition,
): AxisTick[] {
  const { months } = calendar;
  const ticks: AxisTick[] = [];
  for (let date = { ...first, day: 1 }; ; date = addMonths(date, 1, calendar)) {
    const day = calendarDayNumber(date, calendar);
    if (day > to) return ticks;
    const { year, monthIndex } = date;
    if (monthIndex % step !== 0 || monthIndex + step > months.length) continue;
    const isStrong = monthIndex === 0;
    const label = isStrong ? yearWithEra(year, calendar) : (months[monthIndex]?.name.slice(0, letters) ?? "");
    ticks.push({ day, label, isStrong });
  }
}

function yearTicks(first: CalendarDate, to: number, scale: number, calendar: CalendarDefinition): AxisTick[] {
  const yearDays = calendar.months.reduce(
    (sum, _, monthIndex) => sum + daysInMonth(1, monthIndex, calendar),
    0,
  );
  const step = roundStep(YEAR_ROOM / (yearDays * scale));
  const ticks: AxisTick[] = [];
  for (let round = Math.floor(first.year / step) * step; ; round += step) {
    // Without a year 0 the era begins with year 1, and that is where the mark belongs.
    const year = round === 0 && !calendar.year_zero ? 1 : round;
    const day = calendarDayNumber({ year, monthIndex: 0, day: 1 }, calendar);
    if (day > to) return ticks;
    if (step > 1 || round !== 0 || calendar.year_zero) {
      ticks.push({ day, label: yearWithEra(year, calendar), isStrong: false });
    }
  }
}

/** 1, 2, 5, 10, 20, 50 … */
function roundStep(least: number): number {
  const power = 10 ** Math.max(0, Math.floor(Math.log10(least)));
  return [1, 2, 5, 10].map((digit) => digit * power).find((step) => step >= least) ?? 10 * power;
}

/**
 * What the marks belong to, for the left edge; nothing where they are years themselves. The words cover the marks under
 * them, so they say where the first mark beside them lies.
 */
export function axisPlaceText(
  start: number,
  scale: number,
  unit: Axis["unit"],
  calendar: CalendarDefinition,
): string | null {
  if (unit === "year") return null;
  const placeOf = (day: number) => {
    const { year, monthIndex } = calendarDateOfDay(day, calendar);
    const month = unit === "day" ? calendar.months[monthIndex]?.name : undefined;
    return [yearWithEra(year, calendar), month].filter(Boolean).join(", ");
  };
  const covered = PLACE_PADDING + placeOf(start).length * PLACE_LETTER;
  return placeOf(start + covered / scale);
}
