// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { parseCalendarDate } from "../../store/rules/calendar.ts";
import { HARVEST } from "../../store/rules/testing/calendars.ts";
import { DateField } from "./date-field.tsx";
import { dateText, dateWords } from "./date-text.ts";
import { dateForField, tidyTypedDate } from "./typed-date.ts";

const calendars = [GREGORIAN_DEFINITION, HARVEST];
// Every test starts with both calendars and the Gregorian one active; some then replace that.
beforeEach(() => useCalendarsStore.setState({ status: "ready", calendars, activeCalendarId: "gregorian" }));
// Unmounts first, so that no field is still drawn when the store is emptied. Restoring the mocks
// gives `console.warn` back its real function.
afterEach(() => {
  cleanup();
  useCalendarsStore.getState().resetForWorld();
  vi.restoreAllMocks();
});

const changes = vi.fn<(text: string | undefined) => void>();
/**
 * Plays the parent: it records each change and hands the value back, so the field behaves as it
 * does in a form. `start` is unknown because a file may hold a bare number for a year.
 */
function Born({ start }: { start: unknown }) {
  const [value, setValue] = useState(start);
  const change = (text: string | undefined) => {
    changes(text);
    setValue(text);
  };
  return <DateField label="Born" value={value} onChange={change} />;
}
const input = () => screen.getByRole<HTMLInputElement>("textbox");

test("a date that is only looked at stays as the file has it", () => {
  // The mock is shared by all tests, so earlier calls are wiped before none are expected.
  changes.mockClear();
  render(<Born start={612} />);
  expect(input().value).toBe("612");
  fireEvent.focus(input());
  fireEvent.blur(input());
  // Leaving the field must not turn the number 612 into a text with an era, or merely tabbing
  // through a form would change the file.
  expect(changes).not.toHaveBeenCalled();
});

test("a typed year gets its era, and what is no date is kept and said so once it is finished", () => {
  render(<Born start={undefined} />);
  fireEvent.change(input(), { target: { value: "-44" } });
  fireEvent.blur(input());
  expect(changes).toHaveBeenLastCalledWith("44 BC");
  // While one is typing, nearly every text is no date yet, so the complaint has to wait for the
  // blur. The text itself is kept as typed.
  fireEvent.change(input(), { target: { value: "long ago" } });
  expect(screen.queryByText(/This is no date/)).toBeNull();
  fireEvent.blur(input());
  expect(input().value).toBe("long ago");
  expect(screen.getByText(/This is no date in the calendar “Gregorian”/)).toBeTruthy();
  // Emptying is reported at once, without a blur, and as undefined and not as an empty text.
  fireEvent.change(input(), { target: { value: "" } });
  expect(changes).toHaveBeenLastCalledWith(undefined);
});

test("a date is taken in the order in which people type it, unless it could be two", () => {
  // Pairs of what is typed and what the field then holds. A text that could be read in two ways
  // stays untouched: 3/4/1204 may be April or March, while 3/3/1204 is the same day both ways and
  // in 15.3.1204 the 15 cannot be a month. "Ma" may be March or May, "12 March 15" does not tell
  // day from year, and April has no 31st.
  const typed: [string, string][] = [
    ["15 March 1204", "1204 AD, March 15"],
    ["Mar. 15th, 1204", "1204 AD, March 15"],
    ["15th of March 44 BC", "44 BC, March 15"],
    ["12 AD March 3", "12 AD, March 3"],
    ["March AD 12", "12 AD, March"],
    ["march 1204", "1204 AD, March"],
    ["1204ad", "1204 AD"],
    ["1,204", "1204 AD"],
    ["15.3.1204", "1204 AD, March 15"],
    ["1204/3/15", "1204 AD, March 15"],
    ["3/3/1204", "1204 AD, March 3"],
    ["3/4/1204", "3/4/1204"],
    ["12 March 15", "12 March 15"],
    ["March 15", "March 15"],
    ["March 15,450", "March 15,450"],
    ["Ma 1204", "Ma 1204"],
    ["15 March 1204?", "15 March 1204?"],
    ["31 April 1204", "31 April 1204"],
    ["-44, March 15", "-44, March 15"],
    ["about 1204", "about 1204"],
  ];
  render(<Born start={undefined} />);
  for (const [text, stored] of typed) {
    fireEvent.change(input(), { target: { value: text } });
    fireEvent.blur(input());
    // The typed text is compared along with the result, so a failure names the line of the table
    // that caused it.
    expect([text, input().value]).toEqual([text, stored]);
  }
  // A month of two words is found as well. The date is then written in numbers, High Sun being the
  // second month.
  const highSun = "3 High Sun 1204";
  expect(tidyTypedDate(highSun, HARVEST)).toBe("1204-2-3");
  // Accents may be left out when typing; the stored text has the calendar's own spelling.
  const french = { ...GREGORIAN_DEFINITION, months: [{ name: "Février", days: 28, season: "" }] };
  expect(tidyTypedDate("3 fevrier 1204", french)).toBe("1204 AD, Février 3");
});

test("what a spreadsheet makes of a day in 2019 is no day of the year 21", () => {
  // With 20 days to a month, 21 cannot be a day, which would leave year 21, May 19 as the one
  // reading. That must be refused, while "3 May 1204" shows that the same calendar still takes a
  // proper date.
  const months = GREGORIAN_DEFINITION.months.map((month) => ({ ...month, days: 20 }));
  const born = { id: "born", name: "Born", type: "date" } as const;
  const dateIn = (text: string) => dateForField(text, born, { ...HARVEST, months });
  expect(["21-May-19", "3 May 1204"].map(dateIn)).toEqual([undefined, expect.stringContaining("May 3")]);
});

test("the example is a day that the calendar has, also where festivals are months of one day", () => {
  // The two middle months have one day each, so an example with a fixed day such as 15 would not
  // exist in them. The placeholder is read back without its "e.g. " to prove that it is a date.
  const months = [30, 1, 1, 30].map((days, place) => ({ name: `Month ${place}`, days, season: "" }));
  const festive = { ...HARVEST, months };
  useCalendarsStore.setState({ calendars: [festive], activeCalendarId: HARVEST.id });
  render(<Born start={undefined} />);
  expect(parseCalendarDate(input().placeholder.replace("e.g. ", ""), festive)).not.toBeNull();
});

test("a day is picked in the month of the date that is there, and one types on in the field", async () => {
  render(<Born start="1204 AD, March 15" />);
  fireEvent.click(screen.getByRole("button", { name: "Pick a date" }));
  // The picker opens at March 1204, the month of the value, so one step leads to April, and the
  // year is kept.
  fireEvent.click(screen.getByRole("button", { name: "Next month" }));
  fireEvent.click(screen.getByRole("button", { name: "30" }));
  expect(changes).toHaveBeenLastCalledWith("1204 AD, April 30");
  // Lets pending updates finish before the focus is looked at.
  await act(async () => {});
  expect(document.activeElement).toBe(input());
});

test("every date is written so that it is read back, also in a month called “High Sun”", () => {
  for (const calendar of calendars) {
    for (let monthIndex = 0; monthIndex < calendar.months.length; monthIndex += 1) {
      // Years on both sides of the change of era, without a year 0. Every month of both calendars
      // is written and read back, so a name that the reader cannot parse would show up here.
      for (const year of [-1204, -1, 1, 1204]) {
        const date = { year, monthIndex, day: 7 };
        expect(parseCalendarDate(dateText(date, calendar), calendar)).toEqual(date);
      }
    }
  }
  expect(dateWords("1204-2-7", HARVEST)).toBe("1204 AD, High Sun 7");
  // A bare number is shown as it is, without an era.
  expect(dateWords(1204, HARVEST)).toBe("1204");
});

test("without the active calendar the Gregorian one stands in, and that is said once", () => {
  // Keeps the warning out of the test output and records it for the count below.
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  useCalendarsStore.setState({ activeCalendarId: "lost" });
  const { rerender } = render(<Born start="1204 AD" />);
  // The second render must not warn again: the list of calls is compared as a whole, so it has to
  // hold exactly one.
  rerender(<Born start="1204 AD" />);
  expect(screen.queryByText(/This is no date/)).toBeNull();
  expect(warn.mock.calls).toEqual([
    ["[useCalendarMath] active calendar id 'lost' not found in store; falling back to bundled Gregorian"],
  ]);
});
