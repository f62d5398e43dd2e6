import { memo } from "react";

import type { Schema } from "../../common/schemas.ts";
import { entryRoute } from "../store/entry-route.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useAssetManifestStore } from "../store/asset-manifest-store.ts";
import { useCalendarsStore } from "../store/calendars-store.ts";
import { findEntryById } from "../store/entry-index.ts";
import { rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { resolveDateValue } from "../store/rules/calendar.ts";
import { useDoverodizStore } from "../store/world-store.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import { plainExcerpt } from "./entry-body-excerpt.ts";
import { EntryCard } from "../widgets/entry-card.tsx";
import { entryPicture } from "./entry-picture.ts";
import { humanizeLabel } from "../widgets/labels.ts";

interface HomeCardProps {
  row: LoadedEntry;
  schema: Schema | undefined;
  isTabStop: boolean;
  arrives: boolean;
  /** Undefined while cards open their entries rather than being chosen. */
  isSelected: boolean | undefined;
  onSelect: ((key: string, isSelected: boolean) => void) | undefined;
}

/** One entry in the grid. Draws again only when the entry itself, or its picture, changes. */
export const HomeCard = memo(function HomeCard(props: HomeCardProps) {
  const { row, schema, isTabStop, arrives, isSelected, onSelect } = props;
  const { type, entry } = row;
  const assets = useAssetManifestStore((state) => state.assets);
  const picture = useDoverodizStore(
    (world) => entryPicture(row, schema, world.entries, world.path, assets).src,
  );
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  // Read from the store as text, so that the card is drawn again only when its words change.
  const excerpt = useDoverodizStore(({ entries }) =>
    plainExcerpt(textOf(row), 160, {
      threshold,
      linkText: ({ id, display }) => display ?? (findEntryById(entries, id)?.entry.name || humanizeLabel(id)),
    }),
  );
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
      note={calendar && yearsText(entry, calendar)}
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

/** Many entries say what they are in a field and leave their page empty. */
function textOf({ entry, body }: LoadedEntry): unknown {
  if (body.trim() !== "") return body;
  return entry["summary"] ?? entry["description"] ?? entry["caption"];
}

/** "1047–1050", for what happens between two dates. */
function yearsText(entry: LoadedEntry["entry"], calendar: CalendarDefinition): string | undefined {
  const [start, end] = [entry["date_start"], entry["date_end"]].map((value) => {
    const date = resolveDateValue(value, calendar);
    return date.state === "resolved" ? date.date.year : undefined;
  });
  if (start === undefined) return undefined;
  const first = yearText(start, calendar);
  return end === undefined || end === start ? first : `${first}–${yearText(end, calendar)}`;
}

/** The years of the world's own era go without its name, as people write them. */
const yearText = (year: number, { era_markers }: CalendarDefinition): string =>
  year < 0 ? `${-year} ${era_markers.negative}` : String(year);
