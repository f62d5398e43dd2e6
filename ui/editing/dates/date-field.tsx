import { useId, useState } from "react";

import type { CalendarDefinition } from "../../../common/calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { normaliseDateValue, type CalendarDate } from "../../store/rules/calendar.ts";
import { useSelectedDayStore } from "../../store/selected-day-store.ts";
import { classNames } from "../../widgets/class-names.ts";
import { Field, fieldAttributes, type FieldWords } from "../../widgets/field.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { ActiveCalendarSwitcher } from "./active-calendar-switcher.tsx";
import { DatePicker } from "./date-picker.tsx";
import { dateText, shownDateValue } from "./date-text.ts";
import { tidyTypedDate } from "./typed-date.ts";
import { useCalendarMath, type CalendarMath } from "./use-calendar-math.ts";

export interface DateFieldProps extends FieldWords {
  /** The value as the entry holds it: a text, the whole number of a year, or nothing. */
  value: unknown;
  /** Gets a date text in the calendar, whatever else the person typed, or nothing for an emptied field. */
  onChange: (text: string | undefined) => void;
  /** Absent: the world's own. */
  calendar?: CalendarDefinition | undefined;
  disabled?: boolean | undefined;
  readOnly?: boolean | undefined;
  /** Offers under the field to change the calendar in which the whole world counts. */
  switcher?: boolean | undefined;
  "data-testid"?: string | undefined;
}

/** A date, typed or picked. A text that is no date is kept as it was written. */
export function DateField(props: DateFieldProps) {
  const { label, optional, error, help, fieldKey, wide, ...control } = props;
  const { value, onChange, disabled, readOnly, switcher, "data-testid": testId } = control;
  const id = useId();
  const math = useCalendarMath(props.calendar);
  const [isTyping, setTyping] = useState(false);
  const [isPicking, setPicking] = useState(false);

  const resolution = math.resolve(value);
  // Half a date is no mistake yet. What the form says of a finished one does not show how to write it.
  const ownNote = isTyping ? undefined : unreadableNote(math);
  const warning = resolution.state === "unresolved" ? ownNote : props.warning;
  const text = shownDateValue(value);
  const isInNumbers = resolution.state === "resolved" && /^-?\d+-\d+-\d+$/.test(text.trim());
  const hint = props.hint ?? (isInNumbers ? math.format(resolution.date) : undefined);
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };

  const change = (next: string) => onChange(next === "" ? undefined : next);
  /** Stored as Tavro writes dates, a bare year with its era, so that it reads as a date everywhere. */
  const leave = () => {
    if (isTyping) {
      const typed = normaliseDateValue(text, math.calendar) ?? text.trim();
      const tidy = (resolution.state === "unresolved" && tidyTypedDate(typed, math.calendar)) || typed;
      if (tidy !== text) change(tidy);
    }
    setTyping(false);
  };
  const field = (
    <Field {...words} htmlFor={id}>
      <div className="hvk-date-field">
        <TextInput
          {...fieldAttributes(id, words)}
          value={text}
          placeholder={`e.g. ${exampleDate(math)}`}
          disabled={disabled}
          readOnly={readOnly}
          data-testid={testId}
          onChange={(next) => {
            setTyping(true);
            change(next);
          }}
          onBlur={leave}
          onKeyDown={(event) => {
            if (event.key !== "ArrowDown" || readOnly) return;
            event.preventDefault();
            setPicking(true);
          }}
        />
        {!readOnly && (
          <PickerButton
            label={label}
            disabled={disabled}
            math={math}
            open={isPicking}
            onOpenChange={setPicking}
            chosen={
              resolution.state === "resolved" && resolution.precision === "day" ? resolution.date : null
            }
            near={resolution.state === "resolved" ? resolution.date : null}
            onPick={(date) => {
              onChange(date);
              document.getElementById(id)?.focus();
            }}
          />
        )}
      </div>
    </Field>
  );
  if (!switcher) return field;
  return (
    <div className={classNames("hvk-field", wide && "hvk-wide")}>
      {field}
      <CalendarOfTheWorld />
    </div>
  );
}

function PickerButton(props: {
  label: string;
  disabled: boolean | undefined;
  math: CalendarMath;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  chosen: CalendarDate | null;
  near: CalendarDate | null;
  onPick: (text: string) => void;
}) {
  const { label, disabled, math, open, onOpenChange, chosen, near, onPick } = props;
  const lastSeen = useSelectedDayStore((state) => state.day);
  return (
    <Popover
      label={`Pick a date for “${label}”`}
      align="end"
      open={open}
      onOpenChange={onOpenChange}
      // The arrow key in the field opens it as well, so it is no further stop on the way to the next field.
      trigger={
        <IconButton
          small
          icon="calendar-days"
          label="Pick a date"
          shortcut="↓"
          tabIndex={-1}
          disabled={disabled}
        />
      }
    >
      <div ref={focusDay}>
        <DatePicker
          math={math}
          chosen={chosen}
          near={near ?? lastSeen}
          onPick={(text) => {
            onOpenChange(false);
            onPick(text);
          }}
        />
      </div>
    </Popover>
  );
}

/** Whoever opens the picker wants a day of the month it shows; the arrow keys go on from there. */
function focusDay(picker: HTMLElement | null): void {
  picker?.querySelector<HTMLElement>("[data-day][tabindex='0']")?.focus({ preventScroll: true });
}

function CalendarOfTheWorld() {
  const calendars = useCalendarsStore((state) => state.calendars);
  const activeId = useCalendarsStore((state) => state.activeCalendarId);
  const chooseActive = useCalendarsStore((state) => state.chooseActive);
  return <ActiveCalendarSwitcher calendars={calendars} activeId={activeId} onChoose={chooseActive} />;
}

function exampleDate({ calendar }: CalendarMath): string {
  // A festival may be a month of a single day.
  const longest = Math.max(...calendar.months.map(({ days }) => days));
  const monthIndex = calendar.months.findIndex(({ days }) => days === longest);
  return dateText({ year: 1204, monthIndex, day: Math.min(15, longest) }, calendar);
}

function unreadableNote(math: CalendarMath): string {
  return `This is no date in the calendar “${math.calendar.name}”. Write it like “${exampleDate(math)}”.`;
}
