/** What becomes of a world's dates when its calendar changes: they name their month and era, as in "1204 AD, March 15". */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { dateText, roundedDateText, sameDate } from "../../editing/dates/date-text.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import {
  datePrecision,
  isValidCalendarDate,
  ownCalendarOf,
  parseCalendarDate,
  type CalendarDate,
} from "../../store/rules/calendar.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";

export interface DatesAfterChange {
  /** The entries whose dates take the new names. */
  followed: LoadedEntry[];
  /** How many dates the changed calendar has no day or no words for. */
  lost: number;
}

const datesNamed = (...ids: string[]): SchemaFieldDef[] => ids.map((id) => ({ id, name: id, type: "date" }));
/** The dates that Tavro keeps in the rows of lists which no entry type describes. */
const DATES_IN_ROWS: ReadonlyMap<string, readonly SchemaFieldDef[]> = new Map([
  ["past_owners", datesNamed("held_from", "held_until")],
  ["roles", datesNamed("active_from", "active_to")],
  ["tenures", datesNamed("start", "end")],
]);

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
  let isChanged = false;
  const isDay = ({ year, monthIndex, day }: CalendarDate, calendar: CalendarDefinition) =>
    isValidCalendarDate(year, monthIndex, day, calendar);
  const moved = (date: CalendarDate) => ({ ...date, monthIndex: months[date.monthIndex]! });
  const change = (old: unknown, followed: unknown): unknown => {
    if (followed) isChanged = true;
    else lost += 1;
    return followed || old;
  };
  const follow = (text: string): unknown => {
    const read = parseCalendarDate(text, before);
    const precision = datePrecision(text, before);
    if (!read || !precision) return text;
    const date = precision === "year" ? read : moved(read);
    if (sameDate(parseCalendarDate(text, after), date)) return text;
    const isWritable = isDay(date, after);
    return change(
      text,
      isWritable && (precision === "day" ? dateText(date, after) : roundedDateText(date, precision, after)),
    );
  };
  const followIn = (value: unknown, key: string, fields: readonly SchemaFieldDef[]): unknown => {
    const field = fields.find(({ id }) => id === key);
    if (ownCalendarOf(field)) return value;
    if (Array.isArray(value)) return value.map((item) => followIn(item, key, fields));
    if (isMapping(value)) {
      // The last day on which an event comes again is kept in numbers.
      const day = value as unknown as CalendarDate;
      if (isDay(day, before)) {
        return moved(day).monthIndex === day.monthIndex
          ? value
          : change(value, isDay(moved(day), after) && moved(day));
      }
      const columns = field?.type === "data_table" ? field.columns : (DATES_IN_ROWS.get(key) ?? []);
      return Object.fromEntries(
        Object.entries(value).map(([part, inner]) => [part, followIn(inner, part, columns)]),
      );
    }
    const text = withDateAsText(value);
    // A month that has no place for its name in a date goes by its number. Elsewhere such numbers may mean anything.
    const isDate = field?.type === "date" || (typeof text === "string" && /^\s*-?\d+\s/.test(text));
    return isDate && typeof text === "string" ? follow(text) : value;
  };
  const followed = entries.flatMap((row) => {
    const fields = schemaOf(schemas, row.type)?.fields ?? [];
    isChanged = false;
    const entry = Object.entries(row.entry).map(([key, value]) => {
      return [key, key === "name" ? value : followIn(value, key, fields)];
    });
    return isChanged ? { ...row, entry: Object.fromEntries(entry) as LoadedEntry["entry"] } : [];
  });
  return { followed, lost };
}
