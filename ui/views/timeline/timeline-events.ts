/** The events of a world in the order of time, and which of them a filter leaves. */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { extractWikiLinks, frontmatterLinkIds, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { firstDayOf, lastDayOf, parseTimelineDate, timelineDateText } from "./timeline-dates.ts";

export interface TimelineEvent {
  id: string;
  entryId: string;
  name: string;
  /** "1047 AD", or "1012 AD to 1031 AD". */
  when: string;
  /** The id of its event type; may be empty, or name a type that has gone. */
  type: string;
  world: string;
  /** Both are days of the calendar. */
  startEpoch: number;
  endEpoch: number;
  /** Without a length: it has no usable end, or ends on the day it began. */
  isPoint: boolean;
  stub: boolean;
  detail: string;
}

export interface TimelineFilter {
  enabledTypes: ReadonlySet<string>;
  /** These three are empty for all. */
  world: string;
  factionId: string;
  characterId: string;
  fromYear: number | null;
  fromEra: string | null;
  toYear: number | null;
  toEra: string | null;
}

export const INITIAL_TIMELINE_FILTER: TimelineFilter = {
  enabledTypes: new Set(),
  world: "",
  factionId: "",
  characterId: "",
  fromYear: null,
  fromEra: null,
  toYear: null,
  toEra: null,
};

/** Stands for the events that have no type. */
export const UNSPECIFIED_TYPE = "unspecified";

export function allEventTypeIdsWithUnspecified(types: readonly EventTypeConfig[]): Set<string> {
  return new Set([...types.map(({ id }) => id), UNSPECIFIED_TYPE]);
}

export function buildTimelineEvents(
  entries: readonly AnyEntry[],
  calendar: CalendarDefinition,
): TimelineEvent[] {
  const { compare } = new Intl.Collator();
  return entries
    .flatMap((row) => (row.type === "event" ? (timelineEventOf(row, calendar) ?? []) : []))
    .toSorted((a, b) => a.startEpoch - b.startEpoch || a.endEpoch - b.endEpoch || compare(a.name, b.name));
}

function timelineEventOf({ entry }: AnyEntry, calendar: CalendarDefinition): TimelineEvent | undefined {
  const start = parseTimelineDate(entry["date_start"], calendar);
  const startEpoch = start && firstDayOf(start, calendar);
  if (!start || startEpoch === undefined) return undefined;
  const end = parseTimelineDate(entry["date_end"], calendar);
  const endEpoch = Math.max(startEpoch, (end && lastDayOf(end, calendar)) ?? startEpoch);
  const isPoint = endEpoch === startEpoch;
  const dates = isPoint || !end ? [start] : [start, end];
  return {
    id: `${entry.id}#event`,
    entryId: entry.id,
    name: entry.name,
    when: dates.map((date) => timelineDateText(date, calendar)).join(" to "),
    type: textOrEmpty(entry["type"]),
    world: textOrEmpty(entry["world"]),
    startEpoch,
    endEpoch,
    isPoint,
    stub: entry["stub"] === true,
    detail: textOrEmpty(entry["outcome"]),
  };
}

export function filterTimelineEvents(
  events: readonly TimelineEvent[],
  eventEntriesById: ReadonlyMap<string, AnyEntry>,
  filter: TimelineFilter,
  calendar: CalendarDefinition,
): TimelineEvent[] {
  const { enabledTypes, world, factionId, characterId, fromYear, fromEra, toYear, toEra } = filter;
  const from =
    fromYear !== null && fromEra !== null
      ? (firstDayOf({ year: fromYear, era: fromEra }, calendar) ?? -Infinity)
      : -Infinity;
  // The last day of the year, so that the year after it stays out.
  const to =
    toYear !== null && toEra !== null
      ? (lastDayOf({ year: toYear, era: toEra }, calendar) ?? Infinity)
      : Infinity;
  return events.filter((event) => {
    if (!enabledTypes.has(event.type || UNSPECIFIED_TYPE)) return false;
    if (world && event.world !== world) return false;
    if (event.endEpoch < from || event.startEpoch > to) return false;
    if (!factionId && !characterId) return true;
    const row = eventEntriesById.get(event.entryId);
    return (
      row !== undefined &&
      (!factionId || eventFactionIds(row).has(factionId)) &&
      (!characterId || eventLinkedIds(row).has(characterId))
    );
  });
}

/** Every entry that an event names, in its fields or its text. */
export function eventLinkedIds({ entry, body }: AnyEntry): Set<string> {
  const ids = frontmatterLinkIds(entry);
  for (const { id } of extractWikiLinks(body)) ids.add(id);
  return ids;
}

export function eventFactionIds({ entry }: AnyEntry): Set<string> {
  const involved = [entry["factions_involved"]].flat();
  return new Set(involved.flatMap((value) => wikiLinkTarget(value) ?? []));
}
