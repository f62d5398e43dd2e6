/** What the calendar screen shows: the dates of all entries, with the events that repeat. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { calendarDayNumber, resolveDateValue } from "./calendar.ts";
import type { CalendarDate } from "./calendar.ts";
import { expandRecurrence } from "./recurrence.ts";
import type { RecurrenceRule } from "./recurrence.ts";

export interface DatedItem {
  /** Empty when the entry has no id. */
  entry_id: string;
  entry_type: string;
  /** The front-matter field the date came from. */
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
      const { date, minDays } = resolution;
      const recurrence = type === "event" && field === "date_start" ? (entry["recurrence"] ?? null) : null;
      if (recurrence === null && (minDays < firstDay || minDays > lastDay)) continue;
      const dates =
        recurrence === null
          ? [date]
          : // An invalid rule gives no occurrences, so a hand-written one is safe to pass on.
            expandRecurrence(date, recurrence as RecurrenceRule, from, to, calendar);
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
