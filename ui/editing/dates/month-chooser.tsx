/*
 * Changes which month is on view, by a step, a choice from the list or a typed year. Each control
 * reports a whole new month through `onChange`, and the parent has to hand it back as `month`.
 * Only the raw text of a year being typed is kept here, until the box loses focus.
 */
import { useState } from "react";

import { IconButton } from "../../widgets/icon-button.tsx";
import { Select } from "../../widgets/select.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import type { CalendarMath } from "./use-calendar-math.ts";

export interface ShownMonth {
  year: number;
  monthIndex: number;
}

export interface MonthChooserProps {
  month: ShownMonth;
  onChange: (month: ShownMonth) => void;
  math: CalendarMath;
}

/** A step back, the month, the year, a step on. A year before the era is written with a minus. */
export function MonthChooser({ month, onChange, math }: MonthChooserProps) {
  const { months, year_zero, era_markers } = math.calendar;
  /** While a year is being typed; "-" is none yet. */
  const [typed, setTyped] = useState<string | null>(null);

  // Counts from day 1, which every month has, and drops the day again.
  const step = (count: number) => {
    const { year, monthIndex } = math.addMonths({ ...month, day: 1 }, count);
    onChange({ year, monthIndex });
  };
  const typeYear = (text: string) => {
    setTyped(text);
    const year = Number(text);
    // Unfinished text stays in the box while the month on view keeps its year: "" and "-" fail the
    // pattern, "-44" gives -44. A 0 passes only where the calendar has a year zero.
    const isYear = /^-?\d{1,9}$/.test(text.trim()) && (year !== 0 || year_zero);
    if (isYear) onChange({ ...month, year });
  };
  return (
    <div className="hvk-month-chooser">
      <IconButton icon="chevron-left" label="Previous month" onClick={() => step(-1)} />
      <Select
        aria-label="Month"
        value={String(month.monthIndex)}
        onChange={(index) => onChange({ ...month, monthIndex: Number(index) })}
        options={months.map(({ name }, index) => ({ value: String(index), label: name }))}
      />
      <TextInput
        aria-label="Year"
        title={`A year before the era (${era_markers.negative}) has a minus, as in -44`}
        inputMode="numeric"
        value={typed ?? String(month.year)}
        onChange={typeYear}
        onBlur={() => setTyped(null)}
      />
      <span className="hvk-note">{month.year < 0 ? era_markers.negative : era_markers.positive}</span>
      <IconButton icon="chevron-right" label="Next month" onClick={() => step(1)} />
    </div>
  );
}
