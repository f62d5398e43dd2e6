/*
 * Follows a handful of event entries through building and filtering, then lays out a large
 * generated set in lanes. The rows and the events built from them are made once and shared by the
 * first tests, so a changed row can alter the expected order as well as many filter results. The
 * layout test makes its own events.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  buildTimelineEvents,
  filterTimelineEvents,
  INITIAL_TIMELINE_FILTER,
  type TimelineFilter,
} from "./timeline-events.ts";
import { layOutLanes, layoutScale, spanDays } from "./timeline-lanes.ts";

/**
 * The outer type is the kind of entry, while a type among the fields is the event type that the
 * filter goes by. The fields are spread last and so win over the defaults.
 */
function row(id: string, fields: Record<string, unknown>, body = ""): LoadedEntry {
  const entry = { id, name: id, entry_type: "event", ...fields };
  return {
    type: "event",
    relativePath: `events/${id}.md`,
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "absent",
  };
}

/**
 * Each row has its edge case: "ebb" ends before it begins and has a 7 among its links, "calm"
 * starts on the same day as "ebb", "dawn" names a character only in its text, and "never" has no
 * start and so makes no event.
 */
const rows = [
  row("war", { date_start: 1012, date_end: 1031, type: "battle", factions_involved: "[[chalk]]" }),
  row("ebb", { date_start: "1031-6-1", date_end: 1000, factions_involved: ["[[ropes|The Ropes]]", 7] }),
  row("dawn", { date_start: "3 BC", world: "Low" }, "Seen by [[hesper]]."),
  row("calm", { date_start: "1031-6-1" }),
  row("never", { date_end: 1000 }),
];
const events = buildTimelineEvents(rows, GREGORIAN_DEFINITION);

test("events lie in the order of time, and those of one day in that of their names", () => {
  expect(events.map(({ entryId, isPoint }) => [entryId, isPoint])).toEqual([
    ["dawn", true],
    ["war", false],
    ["calm", true],
    // It ends before it begins.
    ["ebb", true],
  ]);
});

// A year filter keeps whatever overlaps it: "war" runs from 1012 to 1031 and so passes from 1020
// on. An upper year reaches to its last day, which lets the events of June 1031 through.
test.each<[string, Partial<TimelineFilter>, string[]]>([
  ["nothing set", {}, ["dawn", "war", "calm", "ebb"]],
  ["a type", { enabledTypes: new Set(["battle"]) }, ["war"]],
  ["a world", { world: "Low" }, ["dawn"]],
  ["a faction in a single value", { factionId: "chalk" }, ["war"]],
  ["a faction in a list", { factionId: "ropes" }, ["ebb"]],
  ["a character in the text", { characterId: "hesper" }, ["dawn"]],
  ["a year inside an event", { fromYear: 1020, fromEra: "AD" }, ["war", "calm", "ebb"]],
  ["the whole last year", { toYear: 1031, toEra: "AD" }, ["dawn", "war", "calm", "ebb"]],
  ["nothing of the year after the last", { toYear: 1011, toEra: "AD" }, ["dawn"]],
  ["a year without its era", { fromYear: 1020 }, ["dawn", "war", "calm", "ebb"]],
])("a filter leaves %s", (_, part, left) => {
  // The initial filter enables no type and would hide everything, so both types in use are
  // switched on before the row's own part is laid over them.
  const filter = { ...INITIAL_TIMELINE_FILTER, enabledTypes: new Set(["battle", "unspecified"]), ...part };
  const byId = new Map(rows.map((one) => [one.entry.id, one]));
  const found = filterTimelineEvents(events, byId, filter, GREGORIAN_DEFINITION);
  expect(found.map(({ entryId }) => entryId)).toEqual(left);
});

test("no two events cover each other at any scale, and none is lost", () => {
  const many = buildTimelineEvents(
    Array.from({ length: 400 }, (_, index) => {
      // 7919 shares no factor with 900, so the 400 years all differ and come in mixed order: 0,
      // 719, 538 and so on.
      const year = (index * 7919) % 900;
      return row(`e${index}`, {
        date_start: year,
        ...(index % 3 === 0 && { date_end: year + (index % 40) }),
      });
    }),
    GREGORIAN_DEFINITION,
  );
  const widthOf = ({ name }: { name: string }) => 60 + name.length * 7;
  for (let scale = 0.002; scale < 5; scale *= 1.37) {
    // Lanes are given out at the rounded-down scale but checked at the shown one, which is how
    // events can keep their lanes during a zoom. For 0.002 the layout uses 2 to the power of −9,
    // about 0.00195.
    const layout = layOutLanes(many, { scale: layoutScale(scale), lanes: 6, widthOf });
    const ends = new Map<number, number>();
    for (const { event, lane, labelWidth } of layout.placed) {
      const left = event.startEpoch * scale;
      expect(left).toBeGreaterThanOrEqual(ends.get(lane) ?? -Infinity);
      ends.set(lane, left + Math.max(labelWidth, spanDays(event) * scale));
    }
    const bundled = layout.bundles.flatMap((bundle) => bundle.events);
    // Each event must be either placed or in a bundle; one dropped or counted twice changes the
    // sum.
    expect(layout.placed.length + bundled.length).toBe(400);
  }
});
