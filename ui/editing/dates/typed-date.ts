/**
 * Dates in the words and orders in which people type them: "15 March 1204", "Mar 15th, 1204", "1204/3/15", "AD 1204".
 * What could be two different dates, such as "3/4/1204", is none.
 */

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import {
  isValidCalendarDate,
  normaliseDateValue,
  ownCalendarOf,
  parseCalendarDate,
  type CalendarDate,
} from "../../store/rules/calendar.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { dateText, roundedDateText } from "./date-text.ts";

interface TypedParts {
  numbers: number[];
  /** Which of the numbers stands beside an era marker. */
  yearAt: number | null;
  isBeforeEra: boolean;
  /** What is left of the words; empty where the month is a number too. */
  month: string;
}

/** The date that a text from elsewhere names, as its field keeps it. Undefined where it names none. */
export function dateForField(
  text: string,
  field: SchemaFieldDef,
  worldsCalendar: CalendarDefinition | undefined,
): string | undefined {
  const calendar = ownCalendarOf(field) ?? worldsCalendar;
  const date = calendar && normaliseDateValue(text, calendar);
  if (!date) return undefined;
  if (parseCalendarDate(date, calendar)) return date;
  return lacksCentury(date) ? undefined : (tidyTypedDate(date, calendar) ?? undefined);
}

/** "5/21/19" and "21-May-19" are what spreadsheets make of days in 2019, whatever months the world has. */
function lacksCentury(text: string): boolean {
  const { yearAt, month } = readParts(text, GREGORIAN_DEFINITION);
  const isOurMonth = month === "" || findMonth(month, GREGORIAN_DEFINITION) >= 0;
  return !/\d{3}/.test(text) && yearAt === null && isOurMonth;
}

/** The date as Tavro writes it, or null. */
export function tidyTypedDate(typed: string, calendar: CalendarDefinition): string | null {
  // Elsewhere a dash only parts the numbers; here it may be a sign.
  if (/^\s*[-–−]/.test(typed)) return null;
  const { numbers, yearAt, isBeforeEra, month } = readParts(typed, calendar);
  const monthIndex = month === "" ? null : findMonth(month, calendar);
  if (monthIndex === -1) return null;

  const year = (typedYear: number) => (isBeforeEra ? -typedYear : typedYear);
  const [first] = numbers;
  if (first !== undefined && numbers.length === 1) {
    if (monthIndex === null)
      return roundedDateText({ year: year(first), monthIndex: 0, day: 1 }, "year", calendar);
    // "March 15" lacks its year, and in "March 15,450" the year may be 450.
    const isDay =
      /\d,\d/.test(typed) || (yearAt === null && calendar.months.some(({ days }) => first <= days));
    return isDay ? null : roundedDateText({ year: year(first), monthIndex, day: 1 }, "month", calendar);
  }

  const readings = new Set<string>();
  for (const order of monthIndex === null ? ["ymd", "dmy", "mdy"] : ["yd", "dy"]) {
    if (order.length !== numbers.length || (yearAt !== null && order[yearAt] !== "y")) continue;
    const numberOf = (part: string) => numbers[order.indexOf(part)]!;
    const date: CalendarDate = {
      year: year(numberOf("y")),
      monthIndex: monthIndex ?? numberOf("m") - 1,
      day: numberOf("d"),
    };
    if (isValidCalendarDate(date.year, date.monthIndex, date.day, calendar))
      readings.add(dateText(date, calendar));
  }
  const [only] = readings;
  return readings.size === 1 ? only! : null;
}

function readParts(typed: string, { era_markers }: CalendarDefinition): TypedParts {
  const parts: TypedParts = { numbers: [], yearAt: null, isBeforeEra: false, month: "" };
  const text = typed.toLowerCase().replace(/(\d)(?:st|nd|rd|th)\b/g, "$1");
  for (const [piece] of text.matchAll(/\d{1,3}(?:,\d{3})+(?!\d)|\d+|[^\d,/]+/g)) {
    if (/^\d/.test(piece)) {
      parts.numbers.push(Number(piece.replaceAll(",", "")));
      continue;
    }
    let words = plainWords(piece);
    for (const marker of [era_markers.positive, era_markers.negative]) {
      const era = plainWords(marker.toLowerCase());
      const isFirst = words === era || words.startsWith(`${era} `);
      if (era === "" || !(isFirst || words.endsWith(` ${era}`))) continue;
      words = (isFirst ? words.slice(era.length) : words.slice(0, -era.length)).trim();
      // "1204 AD" or "AD 1204".
      parts.yearAt = isFirst && parts.numbers.length > 0 ? parts.numbers.length - 1 : parts.numbers.length;
      parts.isBeforeEra = marker === era_markers.negative;
      break;
    }
    parts.month = `${parts.month} ${words}`.trim();
  }
  return parts;
}

function plainWords(text: string): string {
  return text
    .replace(/[\s.–-]+/g, " ")
    .replace(/^ ?of /, "")
    .trim();
}

/** By its name, or by the beginning of one that no other month shares, with or without its accents; -1 for none. */
function findMonth(typed: string, { months }: CalendarDefinition): number {
  const names = months.map(({ name }) => plainWords(name.toLowerCase()));
  const exact = names.indexOf(typed);
  if (exact >= 0 || typed.length < 3) return exact;
  const plain = foldForSearch(typed);
  const beginning = names.filter((name) => foldForSearch(name).startsWith(plain));
  return beginning.length === 1 ? names.indexOf(beginning[0]!) : -1;
}
