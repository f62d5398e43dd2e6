/*
 * Draws the popover in which a person narrows the timeline by type, world, faction, character and
 * years. The filter itself belongs to the caller: each control builds a complete new filter from
 * the current one and hands it to onChange, and the result comes back as a prop. Only the year
 * fields keep state of their own, the text as it was typed, because a number cannot hold
 * unfinished input.
 */
import { useId, useState } from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { Button } from "../../widgets/button.tsx";
import { Field } from "../../widgets/field.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Select } from "../../widgets/select.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { toggled } from "../../widgets/toggled.ts";
import {
  allEventTypeIdsWithUnspecified,
  INITIAL_TIMELINE_FILTER,
  UNSPECIFIED_TYPE,
  type TimelineFilter,
} from "./timeline-events.ts";

export interface TimelineFiltersProps {
  filter: TimelineFilter;
  onChange: (filter: TimelineFilter) => void;
  types: readonly EventTypeConfig[];
  /** The worlds (settings) that events say they belong to, and what each is called. */
  worlds: ReadonlyMap<string, string>;
  calendar: CalendarDefinition;
  /**
   * The screen passes whether any event is hidden, not whether a filter is set. It also decides if
   * the "Show all events" button is there.
   */
  isActive: boolean;
}

/**
 * The filter writes "all" as an empty string, while the pickers take undefined or null for it, so
 * values are converted on the way in and back again in the handlers. The button beside the types
 * says "None" as soon as one type is on, and "All" only when none is.
 */
export function TimelineFilters(props: TimelineFiltersProps) {
  const { filter, onChange, types, worlds, calendar, isActive } = props;
  // Starts from the filter of this render, so of two calls in one handler the second would undo
  // the first. Values that belong together, such as a year and its era, therefore go in one call.
  const change = (part: Partial<TimelineFilter>) => onChange({ ...filter, ...part });
  const all = allEventTypeIdsWithUnspecified(types);
  const { enabledTypes } = filter;
  const toggle = (id: string) => change({ enabledTypes: toggled(enabledTypes, id) });
  return (
    <Popover
      label="Filter the timeline"
      data-testid="timeline-filters"
      trigger={
        <Button look="quiet" icon="list-filter" pressed={isActive} data-testid="timeline-filter-open">
          Filter
        </Button>
      }
    >
      <div className="timeline-filters">
        <div className="hvk-field hvk-wide">
          <div className="timeline-filters__head">
            <span className="hvk-field__label">Event types</span>
            <Button
              look="link"
              size="small"
              onClick={() => change({ enabledTypes: enabledTypes.size > 0 ? new Set() : all })}
            >
              {enabledTypes.size > 0 ? "None" : "All"}
            </Button>
          </div>
          <div className="timeline-filters__types">
            {types.map(({ id, name, fill, stroke }) => (
              <FilterButton key={id} active={enabledTypes.has(id)} onClick={() => toggle(id)}>
                <i className="hvk-event-mark" style={{ background: fill, borderColor: stroke }} />
                {name}
              </FilterButton>
            ))}
            <FilterButton
              active={enabledTypes.has(UNSPECIFIED_TYPE)}
              onClick={() => toggle(UNSPECIFIED_TYPE)}
            >
              Unspecified
            </FilterButton>
          </div>
        </div>
        {worlds.size > 0 && (
          <SelectField
            label="World"
            wide
            value={filter.world || undefined}
            emptyLabel="All worlds"
            options={[...worlds].map(([value, label]) => ({ value, label }))}
            onChange={(world) => change({ world: world ?? "" })}
          />
        )}
        <LinkPicker
          label="Faction"
          types={["faction"]}
          placeholder="Any"
          value={filter.factionId || null}
          onChange={(entry) => change({ factionId: entry?.id ?? "" })}
        />
        <LinkPicker
          label="Character"
          types={["character"]}
          placeholder="Any"
          value={filter.characterId || null}
          onChange={(entry) => change({ characterId: entry?.id ?? "" })}
        />
        <YearField
          label="From the year"
          year={filter.fromYear}
          era={filter.fromEra}
          calendar={calendar}
          onChange={(fromYear, fromEra) => change({ fromYear, fromEra })}
        />
        <YearField
          label="To the year"
          year={filter.toYear}
          era={filter.toEra}
          calendar={calendar}
          onChange={(toYear, toEra) => change({ toYear, toEra })}
        />
        {isActive && (
          <Button onClick={() => onChange({ ...INITIAL_TIMELINE_FILTER, enabledTypes: all })}>
            Show all events
          </Button>
        )}
      </div>
    </Popover>
  );
}

interface YearFieldProps {
  label: string;
  year: number | null;
  era: string | null;
  calendar: CalendarDefinition;
  /**
   * The era is never null here, though the filter's may be. The filter ignores a year without an
   * era, so a year typed into an untouched field takes effect only because the era shown is sent
   * with it.
   */
  onChange: (year: number | null, era: string) => void;
}

function YearField({ label, year, era, calendar, onChange }: YearFieldProps) {
  const id = useId();
  const { positive, negative } = calendar.era_markers;
  // Anything but the negative marker, null included, shows as the positive era.
  const chosenEra = era === negative ? negative : positive;
  // Null until something is typed. The text stays as long as it still means the filter's year:
  // "044" remains as typed while the year is 44, and gives way to an empty field once the year is
  // reset to null.
  const [typed, setTyped] = useState<string | null>(null);
  // What stands in the field is what was typed, until the filter is cleared from outside.
  const shown = typed !== null && yearOf(typed) === year ? typed : (year?.toString() ?? "");
  // An empty field is no mistake, it means no limit. "12x" is one, unless a year has since been
  // set from outside, which then shows in its place.
  const isWrong = typed !== null && typed.trim() !== "" && yearOf(typed) === null && year === null;
  return (
    <Field label={label} htmlFor={id} error={isWrong ? "Write a year in digits." : undefined}>
      <div className="timeline-filters__year">
        <TextInput
          id={id}
          inputMode="numeric"
          value={shown}
          aria-invalid={isWrong || undefined}
          onChange={(text) => {
            setTyped(text);
            // Text that is no year sends null, which lifts the limit: going from "1047" to "1047x"
            // does not leave 1047 in force.
            onChange(yearOf(text), chosenEra);
          }}
        />
        <Select
          aria-label={`${label}: era`}
          value={chosenEra}
          options={[positive, negative]}
          onChange={(chosen) => onChange(year, chosen)}
        />
      </div>
    </Field>
  );
}

/**
 * Blanks around the digits are allowed, a minus sign is not, since the era tells the side. Nine
 * digits end at 999,999,999, just below the bound from which firstDayOf gives undefined.
 */
function yearOf(text: string): number | null {
  return /^\s*\d{1,9}\s*$/.test(text) ? Number(text) : null;
}
