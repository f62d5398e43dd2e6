/*
 * Shows one month of the active calendar as a grid of days, with the dated entries and moon phases
 * on them and a list for the selected day. `CalendarScreen` turns the entries into dated items,
 * sorts those by day with `monthItems`, and hands the same maps to the grid and the day list. The
 * shown month is the screen's own state, while the selected day lives in a store, so paging to
 * another month hides the day list without losing the selection. Dates the calendar cannot read
 * are counted and told of below the grid.
 */
import { useMemo, useState, type CSSProperties } from "react";

import { entryRoute } from "../../store/entry-route.ts";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { CalendarDate } from "../../store/rules/calendar.ts";
import { withDatesOf, type DatedItem } from "../../store/rules/dated-items.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSelectedDayStore } from "../../store/selected-day-store.ts";
import { useEntriesOfChosenWorld, useShownEntries } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { moveBetweenDays } from "../../editing/dates/day-keys.ts";
import { MonthChooser, type ShownMonth } from "../../editing/dates/month-chooser.tsx";
import { calendarMonthTitle, monthItems, nearestDates } from "./month-items.ts";
import { moonPhasesOf, type MoonPhase } from "./moon-phases.ts";
import { layOutMonth } from "../../editing/dates/month-layout.ts";
import { useCalendarMath, type CalendarMath } from "../../editing/dates/use-calendar-math.ts";

const SHOWN_PER_DAY = 3;

/** The world's dates, month by month. */
export function CalendarScreen() {
  const math = useCalendarMath();
  const { calendar } = math;
  // `useEventType` further down just selects from this store, so the loading is asked for here,
  // once for the whole screen.
  useLoaded(useEventTypesStore);
  const all = useEntriesOfChosenWorld(useShownEntries());
  const schemas = useSchemasStore((state) => state.schemas);
  // Finding the dates goes through all entries, so it is kept apart from the step that picks out a
  // month. Paging through months then reuses this result.
  const entries = useMemo(() => withDatesOf(calendar, all, schemas), [calendar, all, schemas]);
  const selected = useSelectedDayStore((state) => state.day);
  const selectDay = useSelectedDayStore((state) => state.selectDay);
  // The selected day decides the month on the first render alone. Later changes of the selection
  // do not turn the page. With nothing selected the calendar opens at the first month of year 1.
  const [wanted, setMonth] = useState<ShownMonth>(selected ?? { year: 1, monthIndex: 0 });
  // The month of one calendar may not exist in the next.
  const month = calendar.months[wanted.monthIndex] ? wanted : { ...wanted, monthIndex: 0 };
  // The two numbers serve as dependencies of the memos below. `month` itself would not do: when
  // the index falls back to 0 it is a new object on every render, and the memos would never hold.
  const { year, monthIndex } = month;

  const { byDay, unreadable } = useMemo(
    () => monthItems(entries, { year, monthIndex }, calendar),
    [entries, year, monthIndex, calendar],
  );
  const moons = useMemo(() => moonPhasesOf({ year, monthIndex }, calendar), [year, monthIndex, calendar]);
  // With nothing selected, `selected?.year` is undefined and equals no year, so `isShown` also
  // proves that `selected` is set wherever it is used below.
  const isShown = selected?.year === year && selected.monthIndex === monthIndex;
  return (
    <Page className="hvk-calendar">
      <RouteHero
        title={calendarMonthTitle(month, calendar)}
        subtitle={
          calendar.months.some(({ season }) => season !== "")
            ? calendar.months[monthIndex]?.season
            : undefined
        }
        actions={
          <>
            <MonthChooser month={month} onChange={setMonth} math={math} />
            <LinkButton look="quiet" href="#/calendars">
              Calendars
            </LinkButton>
          </>
        }
      />
      {byDay.size === 0 && (
        <EmptyMonth
          entries={entries}
          month={month}
          math={math}
          onGo={setMonth}
          hasUnreadable={unreadable > 0}
        />
      )}
      <MonthGrid
        month={month}
        math={math}
        byDay={byDay}
        moons={moons}
        selectedDay={isShown ? selected.day : null}
        onSelect={(day) => selectDay({ year, monthIndex, day })}
      />
      {isShown && (
        <DayList
          date={selected}
          items={byDay.get(selected.day) ?? []}
          moons={moons.get(selected.day) ?? []}
          math={math}
        />
      )}
      {unreadable > 0 && (
        <SeverityNotice severity="info">
          {unreadable === 1 ? "One date is" : `${unreadable} dates are`} missing here: the calendar “
          {calendar.name}” cannot read {unreadable === 1 ? "it" : "them"}. The entries concerned say so in
          their own warnings.
        </SeverityNotice>
      )}
    </Page>
  );
}

/**
 * Offers a way out of a month without dates: the nearest dated months before and after it, or a
 * hint on how to give dates when neither exists.
 */
function EmptyMonth(props: {
  entries: readonly AnyEntry[];
  month: ShownMonth;
  math: CalendarMath;
  onGo: (month: ShownMonth) => void;
  /** Told below the month. */
  hasUnreadable: boolean;
}) {
  const { entries, month, math, onGo, hasUnreadable } = props;
  const { before, after } = useMemo(
    () => nearestDates(entries, month, math.calendar),
    [entries, month, math.calendar],
  );
  if (!before && !after) {
    // There are dates in this case, just none the calendar can read. To say that no entry has a
    // date would be false, and the notice under the grid tells the rest.
    if (hasUnreadable) return null;
    return (
      <p className="hvk-text">
        No entry has a date yet. Give an event a start, or a character a birthday, and it shows here.
      </p>
    );
  }
  // Drops the day, since the shown month holds no more than year and month. Going there selects
  // nothing.
  const goTo = ({ year, monthIndex }: CalendarDate) => onGo({ year, monthIndex });
  return (
    <div className="hvk-actions">
      <span className="hvk-text">Nothing is dated in this month.</span>
      {before && (
        <Button size="small" onClick={() => goTo(before)}>
          Back to {calendarMonthTitle(before, math.calendar)}
        </Button>
      )}
      {after && (
        <Button size="small" onClick={() => goTo(after)}>
          On to {calendarMonthTitle(after, math.calendar)}
        </Button>
      )}
    </div>
  );
}

interface MonthGridProps {
  month: ShownMonth;
  math: CalendarMath;
  byDay: ReadonlyMap<number, readonly DatedItem[]>;
  moons: ReadonlyMap<number, readonly MoonPhase[]>;
  selectedDay: number | null;
  onSelect: (day: number) => void;
}

/**
 * One day button is in the tab order, the selected one or else day 1, and the others have
 * `tabIndex` -1. Key presses on the group go to `moveBetweenDays`, which needs the number of
 * columns to know what lies above and below. A change to the columns must reach both that call and
 * the grid template.
 */
function MonthGrid({ month, math, byDay, moons, selectedDay, onSelect }: MonthGridProps) {
  const layout = layOutMonth(month.year, month.monthIndex, math.calendar);
  // `lead` and `tail` are the gaps before the first day and after the last. With 7 columns, a lead
  // of 3, 31 days and a tail of 1 there are 35 cells, which gives 5 rows.
  const { columns, weekdays, lead, tail, days } = layout;
  const empty = (count: number, place: string) =>
    Array.from({ length: count }, (_, index) => <i key={`${place} ${index}`} className="hvk-month__gap" />);
  return (
    <div
      className="hvk-month"
      style={
        {
          gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
          "--month-rows": (lead + days + tail) / columns,
          "--month-columns": columns,
        } as CSSProperties
      }
      role="group"
      aria-label="Days"
      onKeyDown={(event) => moveBetweenDays(event, columns)}
    >
      {weekdays.map((name, index) => (
        <span key={index} className="hvk-eyebrow hvk-clip" title={name}>
          {name}
        </span>
      ))}
      {empty(lead, "before")}
      {Array.from({ length: days }, (_, index) => index + 1).map((day) => {
        const items = byDay.get(day) ?? [];
        // How many items go beyond the limit, negative when there are fewer. With 4 items `rest`
        // is 1 and all 4 are shown, as a line saying "1 more" would take the place of the item
        // itself. With 5 items 3 are shown, followed by "2 more".
        const rest = items.length - SHOWN_PER_DAY;
        return (
          <button
            key={day}
            type="button"
            className="hvk-month__day"
            data-day={day}
            aria-pressed={selectedDay === day}
            tabIndex={day === (selectedDay ?? 1) ? 0 : -1}
            onClick={() => onSelect(day)}
          >
            <span className="hvk-month__number">
              {day}
              {moons.get(day)?.map(({ phase, symbol, words }, index) => (
                <span
                  key={index}
                  role="img"
                  aria-label={words}
                  title={words}
                  data-moon={symbol ? undefined : phase}
                >
                  {symbol}
                </span>
              ))}
            </span>
            {items.slice(0, rest === 1 ? items.length : SHOWN_PER_DAY).map((item, index) => (
              <span key={index} className="hvk-month__item">
                <ItemMark item={item} />
                <span className="hvk-clip">{item.title}</span>
              </span>
            ))}
            {rest > 1 && <span className="hvk-note">{rest} more</span>}
          </button>
        );
      })}
      {empty(tail, "after")}
    </div>
  );
}

function DayList(props: {
  date: CalendarDate;
  items: readonly DatedItem[];
  moons: readonly MoonPhase[];
  math: CalendarMath;
}) {
  const { date, items, moons, math } = props;
  // A calendar may give no weekday name for the date. The heading then drops it through
  // `filter(Boolean)` and starts with the date, without a stray comma.
  const weekday = math.calendar.weekdays[math.weekdayOf(date)];
  return (
    <section>
      <h2 className="hvk-heading">{[weekday, math.format(date)].filter(Boolean).join(", ")}</h2>
      {moons.length > 0 && <p className="hvk-note">{moons.map(({ words }) => words).join(", ")}</p>}
      {items.length === 0 ? (
        <p className="hvk-text">Nothing is dated on this day.</p>
      ) : (
        <ul className="hvk-day-list">
          {items.map((item, index) => (
            <li key={index}>
              <ItemMark item={item} />
              <a className="hvk-quiet-link" href={`#${entryRoute(item.entry_id, item.entry_type)}`}>
                {item.title}
              </a>
              <span className="hvk-note">
                <ItemNote item={item} />
              </span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

/** An event wears the colours of its own type, everything else those of its kind of entry. */
function ItemMark({ item }: { item: DatedItem }) {
  // An event whose type is not found has no colours to wear, so it gets the icon of its kind of
  // entry like everything else.
  const type = useEventType(item);
  return type ? (
    <i className="hvk-event-mark" style={{ background: type.fill, borderColor: type.stroke }} />
  ) : (
    <EntryTypeIcon type={item.entry_type} size={12} />
  );
}

function ItemNote({ item }: { item: DatedItem }) {
  const type = useEventType(item);
  // A field without words of its own is named by the last part of its path: `fairs.0.held` is cut
  // to `held` before it is made readable.
  const field = FIELD_WORDS[item.field] ?? humanizeLabel(item.field.replace(/^.*\./, ""));
  // After the name of an event type the words stand mid-sentence, so they are put in lower case: a
  // type called Battle gives "Battle, begins".
  return type ? `${type.name}, ${field.toLowerCase()}` : field;
}

/**
 * Keys are whole field paths, looked up before the path is cut. A `date_start` nested inside
 * another field is therefore not found here and gets its words from `humanizeLabel`.
 */
const FIELD_WORDS: Readonly<Record<string, string>> = {
  date_start: "Begins",
  date_end: "Ends",
  "": "Goes on",
};

/**
 * Gives undefined both for entries that are not events and for events whose type is not in the
 * store, so callers need a fallback for either case.
 */
function useEventType({ entry_type, event_type_id }: DatedItem) {
  const types = useEventTypesStore((state) => state.types);
  return entry_type === "event" ? types.find(({ id }) => id === event_type_id) : undefined;
}
