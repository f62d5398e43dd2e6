/** What becomes of a world's dates when its calendar changes: they name their month and era, as in "1204 AD, March 15". */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { Schema } from "../../../common/schemas.ts";
import { mapStringsDeep } from "../../../common/unknown-values.ts";
import { dateText, roundedDateText, sameDate } from "../../editing/dates/date-text.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import {
  datePrecision,
  isValidCalendarDate,
  ownCalendarOf,
  parseCalendarDate,
} from "../../store/rules/calendar.ts";

export interface DatesAfterChange {
  /** The entries whose dates take the new names. */
  followed: LoadedEntry[];
  /** How many dates the changed calendar has no day or no words for. */
  lost: number;
}

/** A month is known by its name and, when that is gone, by its place. */
function monthsAfter(before: CalendarDefinition, after: CalendarDefinition): number[] {
  const placeIn = ({ months }: CalendarDefinition, name: string | undefined) =>
    months.findIndex((month) => month.name.toLowerCase() === name?.toLowerCase());
  return before.months.map(({ name }, place) => {
    const now = placeIn(after, name);
    return now < 0 && placeIn(before, after.months[place]?.name) < 0 ? place : now;
  });
}

export function datesAfterChange(
  entries: readonly LoadedEntry[],
  schemas: readonly Schema[],
  before: CalendarDefinition,
  after: CalendarDefinition,
): DatesAfterChange {
  const months = monthsAfter(before, after);
  let lost = 0;
  const follow = (text: string): string => {
    const read = parseCalendarDate(text, before);
    const precision = datePrecision(text, before);
    if (!read || !precision) return text;
    const date = precision === "year" ? read : { ...read, monthIndex: months[read.monthIndex]! };
    if (sameDate(parseCalendarDate(text, after), date)) return text;
    const isDay = isValidCalendarDate(date.year, date.monthIndex, date.day, after);
    const written =
      isDay && (precision === "day" ? dateText(date, after) : roundedDateText(date, precision, after));
    if (written) return written;
    lost += 1;
    return text;
  };
  const followed = entries.flatMap((row) => {
    const fields = schemaOf(schemas, row.type)?.fields ?? [];
    let isChanged = false;
    const entry = Object.entries(row.entry).map(([key, value]) => {
      // A month that has no place for its name in a date goes by its number. Elsewhere such numbers may mean anything.
      const field = fields.find(({ id }) => id === key);
      if (ownCalendarOf(field)) return [key, value];
      const isDate = field?.type === "date";
      const next = mapStringsDeep(value, (text) => {
        const followedText = isDate || /^\s*-?\d+\s/.test(text) ? follow(text) : text;
        isChanged ||= followedText !== text;
        return followedText;
      });
      return [key, next];
    });
    const named = { ...Object.fromEntries(entry), name: row.entry.name } as LoadedEntry["entry"];
    return isChanged ? { ...row, entry: named } : [];
  });
  return { followed, lost };
}
