/*
 * Draws one entry of the home grid as a card that links to the entry or, in selection mode, can be
 * ticked. The row gives the name, the link and the key, while hooks supply the picture, the
 * excerpt and the entry whose dates become the note. Those dates pass through `yearsText`, which
 * resolves them against a calendar and shortens them to years.
 */
import { memo } from "react";

import type { Schema } from "../../common/schemas.ts";
import { entryRoute } from "../store/entry-route.ts";
import { useCalendarsStore } from "../store/calendars-store.ts";
import { rowKey, type AnyEntry } from "../store/loaded-entry.ts";
import { ownCalendarOf, resolveDateValue } from "../store/rules/calendar.ts";
import { useShownEntry } from "../store/use-visible-entries.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import { EntryCard } from "../widgets/entry-card.tsx";
import { useEntryExcerpt } from "./entry-excerpt.ts";
import { humanizeLabel } from "../widgets/labels.ts";
import { useEntryPicture } from "./use-entry-picture.ts";

interface HomeCardProps {
  row: AnyEntry;
  schema: Schema | undefined;
  /**
   * False gives a `tabIndex` of -1: the card leaves the Tab order but can still be focused from
   * code.
   */
  isTabStop: boolean;
  arrives: boolean;
  /** Undefined while cards open their entries rather than being chosen. */
  isSelected: boolean | undefined;
  /**
   * The card can be ticked only if this and `isSelected` are both given. It is called with the
   * card's `rowKey`. Pass the same function on each draw, since a new one defeats `memo`.
   */
  onSelect: ((key: string, isSelected: boolean) => void) | undefined;
}

/** One entry in the grid. Draws again only when the entry itself, or its picture, changes. */
export const HomeCard = memo(function HomeCard(props: HomeCardProps) {
  const { row, schema, isTabStop, arrives, isSelected, onSelect } = props;
  const { type, entry } = row;
  const picture = useEntryPicture(row);
  const excerpt = useEntryExcerpt(row, { limit: 160 });
  const facts = useShownEntry(row).entry;
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  const key = rowKey(row);
  return (
    <EntryCard
      data-key={key}
      type={type}
      typeLabel={schema?.name ?? humanizeLabel(type)}
      name={entry.name || entry.id}
      excerpt={excerpt}
      picture={picture}
      note={calendar ? yearsText(facts, schema, calendar) : undefined}
      href={`#${entryRoute(entry.id, type)}`}
      tabIndex={isTabStop ? 0 : -1}
      arrive={arrives}
      selection={
        isSelected === undefined || !onSelect
          ? undefined
          : { checked: isSelected, onChange: (checked) => onSelect(key, checked) }
      }
    />
  );
});

/** "1047–1050", for what happens between two dates. */
function yearsText(
  entry: AnyEntry["entry"],
  schema: Schema | undefined,
  calendar: CalendarDefinition,
): string | undefined {
  // A date field's own calendar wins over the world's. A date that does not resolve counts as
  // missing.
  const [start, end] = ["date_start", "date_end"].map((key) => {
    const own = ownCalendarOf(schema?.fields.find(({ id }) => id === key));
    const date = resolveDateValue(entry[key], own ?? calendar);
    return date.state === "resolved" ? date.date.year : undefined;
  });
  // An end without a start gives no note. The test is against undefined because year 0 is a valid
  // start.
  if (start === undefined) return undefined;
  const first = yearText(start, calendar);
  // Two dates in 1047 give just "1047". A start of -20 and an end of 15 give "20", the negative
  // era's marker, then "–15".
  return end === undefined || end === start ? first : `${first}–${yearText(end, calendar)}`;
}

/** The years of the world's own era go without its name, as people write them. */
const yearText = (year: number, { era_markers }: CalendarDefinition): string =>
  year < 0 ? `${-year} ${era_markers.negative}` : String(year);
