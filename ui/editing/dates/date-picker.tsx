/*
 * Shows one month of a calendar as a grid of day buttons and hands what is picked on as text. The
 * month on view is local state: `MonthChooser` replaces it, `layOutMonth` turns it into columns
 * and an offset for day 1, and the grid is drawn from those. Picking a day goes through
 * `dateText`, the coarser picks through `roundedDateText`, so a pick is written as the date fields
 * write it.
 */
import { useState } from "react";

import type { CalendarDate } from "../../store/rules/calendar.ts";
import { Button } from "../../widgets/button.tsx";
import { dateText, roundedDateText } from "./date-text.ts";
import { moveBetweenDays } from "./day-keys.ts";
import { MonthChooser } from "./month-chooser.tsx";
import { layOutMonth } from "./month-layout.ts";
import type { CalendarMath } from "./use-calendar-math.ts";

export interface DatePickerProps {
  math: CalendarMath;
  /** The day that is marked. */
  chosen: CalendarDate | null;
  /** Where it opens while nothing is chosen. */
  near: CalendarDate | null;
  onPick: (text: string) => void;
}

/** One month to pick a day from. Of an old date often only the month or the year is known, so those can be picked too. */
export function DatePicker({ math, chosen, near, onPick }: DatePickerProps) {
  const { calendar } = math;
  const start = chosen ?? near ?? { year: 1, monthIndex: 0 };
  // The start is read once, when the picker is mounted; a later change of `chosen` or `near` does
  // not move the month on view.
  const [month, setMonth] = useState({ year: start.year, monthIndex: start.monthIndex });
  const { columns, weekdays, lead, days } = layOutMonth(month.year, month.monthIndex, calendar);

  // With nothing chosen, `chosen?.year` is undefined and equals no year, so `chosen` is known to
  // exist wherever this holds.
  const isShown = chosen?.year === month.year && chosen.monthIndex === month.monthIndex;
  // Just one day is a tab stop: the chosen one while its month is shown, else day 1. The arrow
  // keys go on from there.
  const reachable = isShown ? chosen.day : 1;
  // Null where the text would not be read back with that precision; its button is then left out.
  const monthOnly = roundedDateText({ ...month, day: 1 }, "month", calendar);
  const yearOnly = roundedDateText({ ...month, day: 1 }, "year", calendar);
  return (
    <div className="hvk-date-picker">
      <MonthChooser month={month} onChange={setMonth} math={math} />
      <div
        className="hvk-days"
        style={{ gridTemplateColumns: `repeat(${columns}, 1fr)` }}
        role="group"
        aria-label="Days"
        onKeyDown={(event) => moveBetweenDays(event, columns)}
      >
        {weekdays.map((name, index) => (
          <abbr key={index} title={name}>
            {name.slice(0, 2)}
          </abbr>
        ))}
        {Array.from({ length: days }, (_, index) => index + 1).map((day) => (
          <button
            key={day}
            type="button"
            data-day={day}
            style={day === 1 ? { gridColumnStart: lead + 1 } : undefined}
            aria-pressed={isShown && chosen.day === day}
            tabIndex={day === reachable ? 0 : -1}
            onClick={() => onPick(dateText({ ...month, day }, calendar))}
          >
            {day}
          </button>
        ))}
      </div>
      <div className="hvk-actions">
        {monthOnly && (
          <Button look="quiet" size="small" onClick={() => onPick(monthOnly)}>
            Only the month
          </Button>
        )}
        {yearOnly && (
          <Button look="quiet" size="small" onClick={() => onPick(yearOnly)}>
            Only the year
          </Button>
        )}
      </div>
    </div>
  );
}
