// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { RecurrencePicker } from "./recurrence-picker.tsx";

/**
 * The rule last handed to `onChange`, or undefined once the event no longer repeats.
 */
let stored: unknown;
/**
 * The picker keeps no rule of its own, so this parent feeds each change back as the next value.
 */
function Repeats({ start }: { start: unknown }) {
  const [rule, setRule] = useState(start);
  const change = (next: unknown) => {
    stored = next;
    setRule(next);
  };
  return <RecurrencePicker value={rule} onChange={change} startDate="1204 AD, March 31" />;
}
const choose = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

beforeEach(() =>
  useCalendarsStore.setState({
    status: "ready",
    calendars: [GREGORIAN_DEFINITION],
    activeCalendarId: "gregorian",
  }),
);
// Unmounts first, so that no mounted picker reacts to the reset of the shared store.
afterEach(() => {
  cleanup();
  useCalendarsStore.getState().resetForWorld();
});

test("a rule begins with what the start date says", () => {
  render(<Repeats start={undefined} />);
  choose("Repeats", "every_n_months");
  expect(stored).toEqual({
    frequency: "every_n_months",
    interval: 1,
    monthly_pattern: { kind: "day_of_month", day: 31 },
    end: { kind: "never" },
  });
  // The fifth Wednesday is the last one; not every month has a fifth.
  choose("On", "weekday_of_month");
  choose("Ends", "on_date");
  // March 31 lies in the fifth week of seven days (31 / 7, rounded up), which is stored as -1. The
  // end begins one year after the start; month indexes count from 0, so 2 is March.
  expect(stored).toMatchObject({
    monthly_pattern: { weekday: 3, occurrence: -1 },
    end: { kind: "on_date", date: { year: 1205, monthIndex: 2, day: 31 } },
  });
  // A month without a day ends with its last one, hence May 31.
  choose("Last day", "1206 AD, May");
  expect(stored).toMatchObject({ end: { date: { year: 1206, monthIndex: 4, day: 31 } } });
  choose("Last day", "1206 AD, May 1");
  // "1206 AD, Ma" cannot be read, so the rule keeps May 1.
  choose("Last day", "1206 AD, Ma");
  expect(stored).toMatchObject({ end: { date: { year: 1206, monthIndex: 4, day: 1 } } });
  // Another frequency drops the interval and the monthly pattern but keeps the end.
  choose("Repeats", "annually");
  expect(stored).toEqual({
    frequency: "annually",
    end: { kind: "on_date", date: { year: 1206, monthIndex: 4, day: 1 } },
  });
  choose("Repeats", "");
  expect(stored).toBeUndefined();
});

// An emptied interval still leaves a rule with fields to fill in; an unknown frequency leaves
// none, so the notice asks for that choice instead.
test("says why a rule does not repeat", () => {
  render(<Repeats start={{ frequency: "every_n_weeks", interval: 2 }} />);
  choose("How many weeks", "");
  expect(screen.getByText(/fill in what is missing above/)).toBeTruthy();
  cleanup();
  render(<Repeats start={{ frequency: "sometimes" }} />);
  expect(screen.getByText(/choose how often it repeats/)).toBeTruthy();
});
