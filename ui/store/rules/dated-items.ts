/** What the calendar screen shows: the dates of all entries, with the events that repeat. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import type { Schema } from "../../../common/schemas.ts";
import {
  calendarDateOfDay,
  calendarDayNumber,
  compareCalendarDates,
  ownCalendarOf,
  resolveDateValue,
} from "./calendar.ts";
import type { CalendarDate, ResolvedDate } from "./calendar.ts";
import { expandRecurrence } from "./recurrence.ts";
import type { RecurrenceRule } from "./recurrence.ts";

export interface DatedItem {
  /** Empty when the entry has no id. */
  entry_id: string;
  entry_type: string;
  /** The front-matter field the date came from; empty for a day between the first and the last. */
  field: string;
  title: string;
  date: CalendarDate;
  /** The event's own type, when it has one. */
  event_type_id?: string;
}

const DATE_FIELDS: ReadonlyMap<string, readonly string[]> = new Map([
  ["character", ["born", "died"]],
  ["place", ["founded", "destroyed"]],
  ["faction", ["founded", "dissolved"]],
  ["artifact", ["created", "destroyed"]],
  ["event", ["date_start", "date_end"]],
  ["story-arc", ["date_start", "date_end"]],
]);

/** The date fields of an entry in order, filled or not; an artefact has two more for each past owner. */
export function dateFieldsOf(entryType: string, entry: FrontMatter): { field: string; value: unknown }[] {
  const fields = (DATE_FIELDS.get(entryType) ?? []).map((field) => ({ field, value: entry[field] }));
  const owners = entry["past_owners"];
  if (entryType !== "artifact" || !Array.isArray(owners)) return fields;
  for (const [index, owner] of owners.entries()) {
    if (!isMapping(owner)) continue;
    for (const field of ["held_from", "held_until"]) {
      fields.push({ field: `past_owners[${index}].${field}`, value: owner[field] });
    }
  }
  return fields;
}

/** The entries without the dates that are counted otherwise: a day of this earth has no place in a world's own calendar. */
export function withDatesOf<Row extends { type: string; entry: FrontMatter }>(
  calendar: CalendarDefinition,
  entries: readonly Row[],
  schemas: readonly Schema[],
): readonly Row[] {
  const others = new Map<string, string[]>();
  for (const { id, fields } of schemas) {
    const own = fields.filter((field) => (ownCalendarOf(field)?.id ?? calendar.id) !== calendar.id);
    if (own.length > 0)
      others.set(
        id,
        own.map((field) => field.id),
      );
  }
  if (others.size === 0) return entries;
  return entries.map((row) => {
    const fields = others.get(row.type);
    return fields
      ? { ...row, entry: { ...row.entry, ...Object.fromEntries(fields.map((id) => [id, undefined])) } }
      : row;
  });
}

/** The day on which a date stands that may be known to the year only: an end is the last day that it can mean. */
export function standingDay(field: string, { minDays, maxDays }: ResolvedDate): number {
  return field === "date_end" ? maxDays : minDays;
}

/** The dated items from `from` to `to`, both included, in order. A date that cannot be read is handed to `onUnreadable`. */
export function collectDatedItems(
  entries: Iterable<{ type: string; entry: FrontMatter }>,
  from: CalendarDate,
  to: CalendarDate,
  calendar: CalendarDefinition,
  onUnreadable: (entryId: string, field: string) => void = () => {},
): DatedItem[] {
  const firstDay = calendarDayNumber(from, calendar);
  const lastDay = calendarDayNumber(to, calendar);
  const items: { item: DatedItem; day: number }[] = [];
  for (const { type, entry } of entries) {
    const id = typeof entry["id"] === "string" ? entry["id"] : "";
    for (const { field, value } of dateFieldsOf(type, entry)) {
      const resolution = resolveDateValue(value, calendar);
      if (resolution.state === "unresolved") onUnreadable(id, field);
      if (resolution.state !== "resolved") continue;
      const day = standingDay(field, resolution);
      const recurrence = type === "event" && field === "date_start" ? (entry["recurrence"] ?? null) : null;
      if (recurrence === null && (day < firstDay || day > lastDay)) continue;
      const dates =
        recurrence === null
          ? [calendarDateOfDay(day, calendar)]
          : timesOf(resolution.date, recurrence as RecurrenceRule, from, to, calendar);
      for (const occurrence of dates) {
        const item = datedItem(type, entry, id, field, occurrence);
        items.push({ item, day: calendarDayNumber(occurrence, calendar) });
      }
    }
  }
  const { compare } = new Intl.Collator();
  return items
    .toSorted(
      (a, b) =>
        a.day - b.day || compare(a.item.entry_id, b.item.entry_id) || compare(a.item.field, b.item.field),
    )
    .map(({ item }) => item);
}

/** None for a rule that means nothing. Where only its weekday is gone from the calendar, the event keeps its own day. */
function timesOf(
  start: CalendarDate,
  rule: RecurrenceRule,
  from: CalendarDate,
  to: CalendarDate,
  calendar: CalendarDefinition,
): CalendarDate[] {
  const pattern = rule.monthly_pattern;
  if (pattern?.kind !== "weekday_of_month" || pattern.weekday in calendar.weekdays)
    return expandRecurrence(start, rule, from, to, calendar);
  const isAfter = (one: CalendarDate, other: CalendarDate) => compareCalendarDates(one, other, calendar) > 0;
  return isAfter(from, start) || isAfter(start, to) ? [] : [start];
}

/**
 * The days from `from` to `to` on which events and story arcs go on, beside those that `collectDatedItems` lists. Both
 * ends must be known to the day.
 */
export function collectDaysUnderWay(
  entries: Iterable<{ type: string; entry: FrontMatter }>,
  from: CalendarDate,
  to: CalendarDate,
  calendar: CalendarDefinition,
): DatedItem[] {
  const firstDay = calendarDayNumber(from, calendar);
  const lastDay = calendarDayNumber(to, calendar);
  const items: DatedItem[] = [];
  for (const { type, entry } of entries) {
    if (type !== "event" && type !== "story-arc") continue;
    const start = resolveDateValue(entry["date_start"], calendar);
    const end = resolveDateValue(entry["date_end"], calendar);
    if (start.state !== "resolved" || start.precision !== "day") continue;
    if (end.state !== "resolved" || end.precision !== "day") continue;
    const length = end.minDays - start.minDays;
    if (length <= 0) continue;

    let starts = [start.date];
    const recurrence = (entry["recurrence"] ?? null) as RecurrenceRule | null;
    if (recurrence !== null) {
      // One that comes again before its end names the end of the whole row, not of each time.
      if (expandRecurrence(start.date, recurrence, start.date, end.date, calendar).length > 1) continue;
      const earliest = calendarDateOfDay(firstDay - length, calendar);
      starts = timesOf(start.date, recurrence, earliest, to, calendar);
    }
    const id = typeof entry["id"] === "string" ? entry["id"] : "";
    for (const date of starts) {
      const begin = calendarDayNumber(date, calendar);
      for (let day = Math.max(begin + 1, firstDay); day <= Math.min(begin + length, lastDay); day += 1) {
        if (day === end.minDays) continue;
        const field = day === begin + length ? "date_end" : "";
        items.push(datedItem(type, entry, id, field, calendarDateOfDay(day, calendar)));
      }
    }
  }
  return items;
}

function datedItem(
  type: string,
  entry: FrontMatter,
  id: string,
  field: string,
  date: CalendarDate,
): DatedItem {
  const name = entry["name"];
  const item: DatedItem = {
    entry_id: id,
    entry_type: type,
    field,
    title: typeof name === "string" && name !== "" ? name : id,
    date,
  };
  const eventType = entry["type"];
  if (type === "event" && typeof eventType === "string" && eventType !== "") item.event_type_id = eventType;
  return item;
}
