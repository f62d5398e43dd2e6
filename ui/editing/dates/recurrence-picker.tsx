/*
 * Edits how an event repeats, with fields that come and go as the rule needs them. The stored
 * value is first tested for a known frequency, then normalised against the start date, and the
 * fields work on the result. Each change travels up as a whole new rule through `onChange`, and
 * the caller has to hand it back as `value`. The start date also supplies what a newly chosen
 * pattern or end begins with. Only the text of an end date being typed is held locally.
 */
import { useState } from "react";

import { isMapping } from "../../../common/unknown-values.ts";
import type { CalendarDate } from "../../store/rules/calendar.ts";
import {
  normaliseRecurrence,
  RECURRENCE_FREQUENCIES,
  type MonthlyPattern,
  type RecurrenceEnd,
  type RecurrenceFrequency,
  type RecurrenceRule,
} from "../../store/rules/recurrence.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { DateField } from "./date-field.tsx";
import { dateText } from "./date-text.ts";
import { useCalendarMath, type CalendarMath } from "./use-calendar-math.ts";

/**
 * Keyed by the full type, so a new frequency without a label does not compile.
 */
const FREQUENCY_LABELS: Record<RecurrenceFrequency, string> = {
  weekly: "Weekly",
  every_n_weeks: "Every N weeks",
  monthly: "Monthly",
  every_n_months: "Every N months",
  annually: "Annually",
  every_n_years: "Every N years",
};

export const RECURRENCE_FREQUENCY_OPTIONS = RECURRENCE_FREQUENCIES.map((value) => ({
  value,
  label: FREQUENCY_LABELS[value],
}));

/**
 * Only these frequencies show a field for the interval; for the others the lookup gives undefined.
 */
const INTERVAL_UNITS: Partial<Record<RecurrenceFrequency, string>> = {
  every_n_weeks: "weeks",
  every_n_months: "months",
  every_n_years: "years",
};

/**
 * Values are text because the select works with text; `PatternFields` turns them back into
 * numbers. -1 stands for the last one in the month.
 */
export const OCCURRENCE_OPTIONS = [
  { value: "1", label: "First" },
  { value: "2", label: "Second" },
  { value: "3", label: "Third" },
  { value: "4", label: "Fourth" },
  { value: "-1", label: "Last" },
];

/**
 * Each value needs an entry of the same name in `firstEnds`, where the choice is looked up without
 * a check.
 */
const END_OPTIONS = [
  { value: "never", label: "Never" },
  { value: "after_count", label: "After a number of times" },
  { value: "on_date", label: "On a date" },
];

export interface RecurrencePickerProps {
  /** An event's `recurrence` as its file holds it. */
  value: unknown;
  /** Gets nothing for an event that does not repeat. */
  onChange: (rule: RecurrenceRule | undefined) => void;
  /** The event's `date_start` as its file holds it. */
  startDate: unknown;
  disabled?: boolean | undefined;
}

/** How an event repeats from its start on. */
export function RecurrencePicker({ value, onChange, startDate, disabled }: RecurrencePickerProps) {
  const math = useCalendarMath();
  const resolution = math.resolve(startDate);
  // A start that cannot be resolved counts as the first day of year 1, so that a rule can still be
  // built and edited.
  const start = resolution.state === "resolved" ? resolution.date : { year: 1, monthIndex: 0, day: 1 };
  // A value without a known frequency shows as "Does not repeat", with no further fields, and
  // stays as it is until something is chosen.
  const stored = isRule(value) ? value : null;
  // Normalised for display and checking only; nothing is written back before a field changes.
  const rule = stored && normaliseRecurrence(stored, start);
  // An absent value is no mistake and gets no check. One that is no rule is checked in its raw
  // form, so that the notice can still appear for it.
  const validity = value === undefined || value === null ? null : math.validateRecurrence(rule ?? value);

  // Carries over just the end. Interval and monthly pattern are left to `normaliseRecurrence`,
  // which takes them from the new frequency and the start: "every_n_months" from March 31 begins
  // with interval 1 and day 31.
  const chooseFrequency = (frequency: string | undefined) => {
    if (frequency === undefined) return onChange(undefined);
    const end = rule?.end ?? { kind: "never" };
    onChange(normaliseRecurrence({ frequency: frequency as RecurrenceFrequency, end }, start));
  };
  return (
    <div className="hvk-fields hvk-wide">
      <SelectField
        label="Repeats"
        value={stored?.frequency}
        onChange={chooseFrequency}
        options={RECURRENCE_FREQUENCY_OPTIONS}
        emptyLabel="Does not repeat"
        disabled={disabled}
      />
      {rule && <RuleFields rule={rule} start={start} math={math} onChange={onChange} disabled={disabled} />}
      {validity?.valid === false && (
        <div className="hvk-wide">
          <SeverityNotice severity="warn" live>
            {/* The check's own reasons are for programmers, and each number says at its field what it takes. */}
            The calendar cannot repeat this event yet:{" "}
            {rule ? "fill in what is missing above." : "choose how often it repeats."}
          </SeverityNotice>
        </div>
      )}
    </div>
  );
}

interface RuleFieldsProps {
  rule: RecurrenceRule;
  start: CalendarDate;
  math: CalendarMath;
  onChange: (rule: RecurrenceRule) => void;
  disabled: boolean | undefined;
}

function RuleFields({ rule, start, math, onChange, disabled }: RuleFieldsProps) {
  const unit = INTERVAL_UNITS[rule.frequency];
  const pattern = rule.monthly_pattern;
  const end = rule.end ?? { kind: "never" };
  // Replaces the whole end, so that a count does not linger beside a date.
  const changeEnd = (next: RecurrenceEnd) => onChange({ ...rule, end: next });
  // What each kind of end begins with when it is chosen: ten times, or one year after the start.
  // Numbers entered for the earlier kind are not kept.
  const firstEnds: Record<string, RecurrenceEnd> = {
    never: { kind: "never" },
    after_count: { kind: "after_count", count: 10 },
    on_date: { kind: "on_date", date: math.addYears(start, 1) },
  };
  return (
    <>
      {unit && (
        <CountField
          label={`How many ${unit}`}
          value={rule.interval}
          onChange={(interval) => onChange({ ...rule, interval })}
          disabled={disabled}
        />
      )}
      {pattern && (
        <PatternFields
          pattern={pattern}
          start={start}
          math={math}
          onChange={(monthly_pattern) => onChange({ ...rule, monthly_pattern })}
          disabled={disabled}
        />
      )}
      <SelectField
        label="Ends"
        value={end.kind}
        onChange={(kind) => changeEnd(firstEnds[kind ?? "never"]!)}
        options={END_OPTIONS}
        allowEmpty={false}
        disabled={disabled}
      />
      {end.kind === "after_count" && (
        <CountField
          label="How many times"
          value={end.count}
          onChange={(count) => changeEnd({ kind: "after_count", count })}
          disabled={disabled}
        />
      )}
      {end.kind === "on_date" && (
        <EndDateField
          date={end.date}
          math={math}
          onChange={(date) => changeEnd({ kind: "on_date", date })}
          disabled={disabled}
        />
      )}
    </>
  );
}

/**
 * A stored weekday is an index into the calendar's week. Where the week is too short for it, such
 * as index 6 in a week of three days, the select shows no choice rather than a wrong name.
 */
function PatternFields(props: {
  pattern: MonthlyPattern;
  start: CalendarDate;
  math: CalendarMath;
  onChange: (pattern: MonthlyPattern) => void;
  disabled: boolean | undefined;
}) {
  const { pattern, start, math, onChange, disabled } = props;
  // Begins the new pattern from the start date, not from the old pattern. March 31 gives day 31,
  // or its weekday with the occurrence -1.
  const chooseKind = (kind: string | undefined) =>
    onChange(
      kind === "weekday_of_month"
        ? {
            kind,
            weekday: math.weekdayOf(start),
            occurrence: occurrenceInMonth(start.day, math.calendar.weekdays.length),
          }
        : { kind: "day_of_month", day: start.day },
    );
  return (
    <>
      <SelectField
        label="On"
        value={pattern.kind}
        onChange={chooseKind}
        options={[
          { value: "day_of_month", label: "A day of the month" },
          { value: "weekday_of_month", label: "A weekday of the month" },
        ]}
        allowEmpty={false}
        disabled={disabled}
      />
      {pattern.kind === "day_of_month" ? (
        <CountField
          label="Day"
          value={pattern.day}
          onChange={(day) => onChange({ kind: "day_of_month", day })}
          disabled={disabled}
        />
      ) : (
        <>
          <SelectField
            label="Which one"
            value={String(pattern.occurrence)}
            onChange={(text) => onChange({ ...pattern, occurrence: Number(text) })}
            options={OCCURRENCE_OPTIONS}
            allowEmpty={false}
            disabled={disabled}
          />
          <SelectField
            label="Weekday"
            value={pattern.weekday in math.calendar.weekdays ? String(pattern.weekday) : undefined}
            onChange={(text) => onChange({ ...pattern, weekday: Number(text) })}
            options={math.calendar.weekdays.map((name, index) => ({ value: String(index), label: name }))}
            allowEmpty={false}
            disabled={disabled}
          />
        </>
      )}
    </>
  );
}

/** The fifth of its kind is offered as the last, which every month has. */
function occurrenceInMonth(day: number, weekLength: number): number {
  // In a week of seven days, days 1 to 7 give 1, day 10 gives 2 and day 31 gives 5, which turns
  // into -1. The lower bound of 1 avoids a division by zero in a calendar without weekdays.
  const occurrence = Math.ceil(day / Math.max(1, weekLength));
  return occurrence > 4 ? -1 : occurrence;
}

/** An emptied count is 0, which the rule's own check then names. */
function CountField(props: {
  label: string;
  /**
   * Undefined and 0 look the same: an empty box with the warning under it.
   */
  value: number | undefined;
  onChange: (count: number) => void;
  disabled: boolean | undefined;
}) {
  // Typed text is stripped to its digits and cut to six before it becomes a number: "12a" gives
  // 12, "1234567" gives 123456, and a text without digits gives 0.
  const { label, value, onChange, disabled } = props;
  return (
    <TextField
      label={label}
      inputMode="numeric"
      voice={false}
      value={value ? String(value) : ""}
      warning={value ? undefined : "Type a whole number, 1 or more."}
      onChange={(text) => onChange(Number(text.replace(/\D/g, "").slice(0, 6)))}
      disabled={disabled}
    />
  );
}

/** While a date is being typed, the rule keeps the last. A month or a year ends with its last day. */
function EndDateField(props: {
  /**
   * Comes from the stored rule, so it is tested for being a mapping before it is written as text;
   * otherwise the box starts empty.
   */
  date: CalendarDate;
  math: CalendarMath;
  onChange: (date: CalendarDate) => void;
  disabled: boolean | undefined;
}) {
  const { date, math, onChange, disabled } = props;
  // Null until the first edit. From then on the typed text goes before the rule's date, so that
  // "1206 AD, Ma" stays in the box while the rule still holds an earlier day.
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <DateField
      label="Last day"
      value={typed ?? (isMapping(date) ? dateText(date, math.calendar) : "")}
      onChange={(text) => {
        // An emptied field is kept as "", since null would bring the rule's date back into the
        // box.
        setTyped(text ?? "");
        // A bare year may be the beginning of another one.
        const read = math.parse(text) && math.resolve(text);
        // `maxDays` is the last day the text covers: "1206 AD, May" ends on May 31, "1206 AD, May
        // 1" on that very day. Text that does not resolve leaves the rule alone.
        if (read?.state === "resolved") onChange(math.dateOfDay(read.maxDays));
      }}
      disabled={disabled}
    />
  );
}

/**
 * Looks at the frequency alone. Despite the type, interval, pattern and end may still be missing
 * or malformed, so the value goes through `normaliseRecurrence` before the fields use it.
 */
function isRule(value: unknown): value is RecurrenceRule {
  return isMapping(value) && RECURRENCE_FREQUENCIES.some((name) => name === value["frequency"]);
}
