/*
 * Turns the event entries of the chosen world into the timeline with its filter, counts and
 * inspector. Entries become events, the filter reduces these to the shown ones, and the canvas
 * draws only those. Two pieces of state drive the rest: the person's own filter and the selection.
 * The steps are memoized one upon the other, so a change of filter does not build the events
 * again.
 */
import { counted } from "../../../common/display-words.ts";
import { useCallback, useMemo, useState } from "react";
import { useNavigate } from "react-router";

import { entryRoute } from "../../store/entry-route.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { withDatesOf } from "../../store/rules/dated-items.ts";
import { isEmptyValue } from "../../store/rules/stored-values.ts";
import { parseWikiLink } from "../../store/rules/wiki-links.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import {
  useEntriesOfChosenWorld,
  useShownEntries,
  useSpoilerThreshold,
} from "../../store/use-visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { NothingYet } from "../nothing-yet.tsx";
import { TimelineCanvas, type TimelineSelection } from "./timeline-canvas.tsx";
import {
  allEventTypeIdsWithUnspecified,
  buildTimelineEvents,
  filterTimelineEvents,
  INITIAL_TIMELINE_FILTER,
  UNSPECIFIED_TYPE,
  type TimelineEvent,
  type TimelineFilter,
} from "./timeline-events.ts";
import { TimelineFilters } from "./timeline-filters.tsx";
import { BundleInspector, EventInspector } from "./timeline-inspector.tsx";

/**
 * One array for all renders. A fresh [] each time would count as new rows and make the memos below
 * run again.
 */
const NO_EVENTS: readonly AnyEntry[] = [];

/** The world's events along an axis of time. */
export function TimelineScreen() {
  const { calendar } = useCalendarMath();
  useLoaded(useEventTypesStore);
  const types = useEventTypesStore((state) => state.types);
  const typesById = useMemo(() => new Map(types.map((type) => [type.id, type])), [types]);
  const entries = useEntriesOfChosenWorld(useShownEntries());
  const rows = entryIndexOf(entries).byType.get("event") ?? NO_EVENTS;
  const schemas = useSchemasStore((state) => state.schemas);
  // The same calendar must serve here and in the filter, since the days it counts are compared
  // with each other there.
  const events = useMemo(
    () => buildTimelineEvents(withDatesOf(calendar, rows, schemas), calendar),
    [rows, schemas, calendar],
  );
  // Worlds are looked up among the store's entries, not the shown ones. A hidden world that was
  // merely not found would be listed by its link text instead of being left out.
  const all = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const worlds = useMemo(() => worldsOf(events, all, threshold), [events, all, threshold]);

  /** Null until the person filters: then every type shows, also one that is made meanwhile. */
  const [ownFilter, setFilter] = useState<TimelineFilter | null>(null);
  // With the first change the enabled types become a fixed set, and a type made later is off until
  // it is switched on. Setting the filter back to null returns to all types.
  const filter = useMemo(
    () => ownFilter ?? { ...INITIAL_TIMELINE_FILTER, enabledTypes: allEventTypeIdsWithUnspecified(types) },
    [ownFilter, types],
  );
  const shown = useMemo(() => {
    const rowsById = new Map(rows.map((row) => [row.entry.id, row]));
    // The types that have gone are added only for this call. The filter panel gets the filter
    // without them, so they do not end up in the person's own filter.
    return filterTimelineEvents(events, rowsById, withGoneTypes(filter, events, typesById), calendar);
  }, [events, rows, filter, typesById, calendar]);

  // For an event only the id is kept, for a bundle its list of events.
  const [selection, setSelection] = useState<TimelineSelection | null>(null);
  // Searched among the shown events, so an event that the filter hides loses its inspector, and
  // the canvas is told that nothing is selected.
  const selected = selection?.kind === "event" ? shown.find(({ id }) => id === selection.id) : undefined;
  const navigate = useNavigate();
  const open = useCallback(
    (event: TimelineEvent) => void navigate(entryRoute(event.entryId, "event")),
    [navigate],
  );
  const undated = rows.filter(({ entry }) => isEmptyValue(entry["date_start"])).length;
  // What is left after the events and the undated rows: of 10 rows with 7 events and 2 undated, 1
  // could not be read. This relies on a row making at most one event, and on undated rows making
  // none.
  const unreadable = rows.length - events.length - undated;
  // Goes by the result: a filter that happens to hide nothing counts as not filtered.
  const isFiltered = shown.length < events.length;

  // The canvas is there only with something to draw. The head with the filter stays as long as
  // there are events at all, so that a filter which hides everything can still be changed; without
  // any event NoEvents takes the place of both.
  return (
    <div className="hvk-canvas canvas-screen">
      <h1 className="hvk-hidden">Timeline</h1>
      {shown.length > 0 && (
        <TimelineCanvas
          events={shown}
          calendar={calendar}
          typesById={typesById}
          selection={selection?.kind === "event" && !selected ? null : selection}
          onSelect={setSelection}
          onOpen={open}
        />
      )}
      {events.length > 0 && (
        <div className="hvk-canvas__panel canvas-head">
          <TimelineFilters
            filter={filter}
            onChange={setFilter}
            types={types}
            worlds={worlds}
            calendar={calendar}
            isActive={isFiltered}
          />
          <span className="hvk-note" data-testid="timeline-count">
            {countText(shown.length, events.length)}
            {undated > 0 && `, ${undated.toLocaleString("en-GB")} without a date`}
            {unreadable > 0 && `, ${unreadable.toLocaleString("en-GB")} with a date that cannot be read`}
          </span>
          <Button look="quiet" icon="plus" onClick={startNewEvent}>
            New event
          </Button>
        </div>
      )}
      {events.length === 0 && (
        <NoEvents undated={undated} unreadIn={unreadable > 0 ? calendar.name : undefined} />
      )}
      {events.length > 0 && shown.length === 0 && (
        <div className="canvas-empty">
          <div className="hvk-empty">
            <h2 className="hvk-heading">The filter hides every event</h2>
            <div className="hvk-actions">
              <Button onClick={() => setFilter(null)}>Show all events</Button>
            </div>
          </div>
        </div>
      )}
      {selected && (
        <EventInspector
          event={selected}
          type={typesById.get(selected.type)}
          onClose={() => setSelection(null)}
        />
      )}
      {selection?.kind === "bundle" && (
        <BundleInspector
          events={selection.events}
          typesById={typesById}
          onChoose={({ id }) => setSelection({ kind: "event", id })}
          onClose={() => setSelection(null)}
        />
      )}
    </div>
  );
}

/**
 * Reads the store at the moment of the click, so it needs no hook and can serve both the head and
 * the empty screen.
 */
const startNewEvent = () => useUiStore.getState().startNewEntry({ type: "event" });

/**
 * Used when no row became an event. Dates that cannot be read come before missing ones: with 2
 * unreadable and 1 undated, the person is sent to the calendars.
 */
function NoEvents({ undated, unreadIn }: { undated: number; unreadIn: string | undefined }) {
  const navigate = useNavigate();
  if (unreadIn !== undefined) {
    return (
      <div className="canvas-empty">
        <EmptyState
          icon="hourglass"
          title="No event’s date can be read"
          body={`The calendar “${unreadIn}” cannot read when they began. They may have been written in another one.`}
          action={{ label: "Calendars", onClick: () => void navigate("/calendars") }}
        />
      </div>
    );
  }
  // Here either there are no event rows at all or all of them lack a start date, and only in the
  // second case does the link to them appear.
  return (
    <div className="canvas-empty">
      <NothingYet
        icon="hourglass"
        title={undated > 0 ? "No event has a date yet" : "No events yet"}
        body={
          <>
            An event with a start date takes its place here: a battle, a coronation, the night the bell fell
            silent. {undated > 0 && <a href="#/browser?type=event">Show the events without one</a>}
          </>
        }
        action={{ label: "New event", onClick: startNewEvent }}
      />
    </div>
  );
}

/**
 * With 3 shown of 12, "3 of" goes in front of the counted total; when nothing is hidden the total
 * stands alone.
 */
function countText(shown: number, all: number): string {
  const events = counted(all, "event");
  return shown < all ? `${shown.toLocaleString("en-GB")} of ${events}` : events;
}

/** An event whose type is not in the list any more goes with those that have none. */
function withGoneTypes(
  filter: TimelineFilter,
  events: readonly TimelineEvent[],
  typesById: ReadonlyMap<string, unknown>,
): TimelineFilter {
  // With "Unspecified" off, nothing is added and the same object goes back.
  if (!filter.enabledTypes.has(UNSPECIFIED_TYPE)) return filter;
  // Events with an empty type are passed over, because filterTimelineEvents already treats them as
  // unspecified.
  const gone = events.flatMap(({ type }) => (type && !typesById.has(type) ? [type] : []));
  // Copied into a new set, since the one in the filter is the screen's state and must not change
  // in place.
  return { ...filter, enabledTypes: new Set([...filter.enabledTypes, ...gone]) };
}

/** What events name as their world, with a name to show for it. A hidden one is no choice: two would read the same. */
function worldsOf(
  events: readonly TimelineEvent[],
  entries: readonly AnyEntry[],
  threshold: SpoilerThreshold,
): Map<string, string> {
  // The keys are the worlds exactly as the events store them, because the filter compares that
  // text as it is. They keep the order in which the events first name them.
  const worlds = new Map<string, string>();
  for (const { world } of events) {
    if (!world || worlds.has(world)) continue;
    const link = parseWikiLink(world);
    const row = link ? findEntryById(entries, link.id) : undefined;
    if (row && isEntryHidden(row, threshold)) continue;
    // A link shows its own display text if it has one, else the name of the entry it leads to,
    // else its bare id. Text that is no link stands for itself, such as "Low".
    worlds.set(world, link ? (link.display ?? row?.entry.name ?? link.id) : world);
  }
  return worlds;
}
