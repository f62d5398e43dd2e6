/*
 * Checks the calendar form's pure functions, with no rendering and no store. Most cases begin with
 * the Gregorian definition turned into a form, or with the thirteen-month form built from it, and
 * change one thing at a time. They cover where leap days go when months change, what survives the
 * way from calendar to form and back, and which fields stop a save. The time is passed in as
 * `NOW`, so the stamps can be compared exactly.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import {
  calendarProblems,
  editedCalendar,
  formOfCalendar,
  newCalendarForm,
  newCalendarFrom,
  resetCalendar,
  withMonths,
} from "./calendar-form.ts";

const NOW = "2026-01-02T03:04:05.000Z";
/**
 * The leap month is the last one, index 12 of 13, so dropping a single month from the end already
 * puts the index out of range.
 */
const thirteen = {
  ...formOfCalendar(GREGORIAN_DEFINITION),
  months: Array.from({ length: 13 }, (_, index) => ({ name: `M${index + 1}`, days: "28", season: "" })),
  leapRule: { kind: "every_n_years", n: 4, leap_month_index: 12, leap_days: 2 } as const,
};

test("the leap month moves along when its month goes", () => {
  const shrunk = withMonths(thirteen, thirteen.months.slice(0, 12));
  expect(shrunk.form.leapRule).toEqual({ ...thirteen.leapRule, leap_month_index: 11 });
  expect(shrunk.notice).toBe(
    "Leap month was at position 13; clamped to position 12 (M12) because the months list shrank.",
  );
  // With no months left the index stops at 0 instead of -1, and as there is no name to give, the
  // notice falls back to the position.
  expect(withMonths(thirteen, []).notice).toContain("clamped to position 1 (position 1) because");
  expect(withMonths(thirteen, thirteen.months).notice).toBeNull();
  // A rule without a month index passes through unchanged, even when the months are emptied.
  const gregorian = formOfCalendar(GREGORIAN_DEFINITION);
  expect(withMonths(gregorian, []).form.leapRule).toEqual({ kind: "gregorian" });
});

test("leap days stay with their month while others move, and say where they went when it is removed", () => {
  const [first, second, third, ...rest] = thirteen.months;
  const february = { ...thirteen, leapRule: { ...thirteen.leapRule, leap_month_index: 1 } };
  // Gives the name of the month that the leap rule points to afterwards, together with the notice.
  const leapMonthIn = (months: typeof thirteen.months) => {
    const { form, notice } = withMonths(february, months);
    const { leapRule } = form;
    return [leapRule.kind === "every_n_years" && form.months[leapRule.leap_month_index]?.name, notice];
  };
  // Months are found by object identity: without M1, M2 is found at index 0, and after the swap at
  // index 2. The renamed row is a new object and is not found, but the list is as long as before,
  // so index 1 stands and nothing is reported.
  expect(leapMonthIn([second!, third!, ...rest])).toEqual(["M2", null]);
  expect(leapMonthIn([first!, third!, second!, ...rest])).toEqual(["M2", null]);
  expect(leapMonthIn([first!, { ...second!, name: "Thaw" }, third!, ...rest])).toEqual(["Thaw", null]);
  // Here index 1 is still in range but now holds M3; the shorter list is what tells a removal from
  // a rename.
  expect(leapMonthIn([first!, third!, ...rest])).toEqual([
    "M3",
    "The leap month was removed; its leap days are now in M3.",
  ]);
});

test("an edited calendar keeps what the form does not show, and loses an emptied description", () => {
  const loaded = { ...GREGORIAN_DEFINITION, object_uid: "u", from_the_future: 1 } as CalendarDefinition;
  const form = formOfCalendar(loaded);
  // An untouched form must give back an equal calendar, with the fields that the form knows
  // nothing about.
  expect(editedCalendar(loaded, form)).toEqual(loaded);
  const { description: _gone, ...rest } = loaded;
  const header = { ...form.header, description: "  ", name: " Anno " };
  const edited = editedCalendar(loaded, { ...form, header });
  expect(edited).toEqual({ ...rest, name: "Anno" });
  // `toEqual` treats a key set to `undefined` like a missing one, so the absence of the key is
  // checked by itself.
  expect(Object.keys(edited)).not.toContain("description");
});

test("a new calendar takes a free id, and a reset one keeps its own", () => {
  const form = formOfCalendar({ ...GREGORIAN_DEFINITION, description: "" });
  const made = newCalendarFrom(form, ["gregorian"], NOW);
  expect(made).toMatchObject({ id: "gregorian-2", created_at: NOW, updated_at: NOW });
  expect(made).not.toHaveProperty("description");
  // A name with no letters or digits may leave nothing for an id, and "calendar" then stands in.
  expect(newCalendarFrom({ ...form, header: { ...form.header, name: "☾" } }, [], NOW).id).not.toBe("");

  // `made` has no description, so the comparison also shows that a reset brings the built-in one
  // back; only the id and `created_at` come from the current calendar.
  const current = { ...made, id: "gregorian", created_at: "2020" };
  expect(resetCalendar(current, GREGORIAN_DEFINITION, NOW)).toEqual({
    ...GREGORIAN_DEFINITION,
    created_at: "2020",
    updated_at: NOW,
  });
});

test("the days of a moon may be typed with a comma", () => {
  const form = { ...thirteen, moons: [{ name: "Luna", cycle_days: "29,5" }] };
  expect(calendarProblems(form)).toEqual({});
  expect(newCalendarFrom(form, [], NOW).moons[0]?.cycle_days).toBe(29.5);
});

test("names every field that a calendar cannot be saved with", () => {
  expect(calendarProblems(thirteen)).toEqual({});
  // The order counts too, as the editor's footer shows the first problem. "months.0.days" is
  // absent because a new month starts with "30".
  expect(Object.keys(calendarProblems(newCalendarForm()))).toEqual([
    "name",
    "positive_era",
    "negative_era",
    "months.0.name",
    "weekdays.0",
  ]);
  // An empty week is reported once under "weekdays", as it has no rows; "0" and "x" fail alike,
  // since what is no number is read as 0.
  const broken = {
    ...thirteen,
    months: [{ name: "M", days: "0", season: "" }],
    weekdays: [],
    leapRule: { ...thirteen.leapRule, n: 0 },
    moons: [{ name: "Luna", cycle_days: "x" }],
  };
  expect(Object.keys(calendarProblems(broken))).toEqual([
    "months.0.days",
    "weekdays",
    "leap.n",
    "moons.0.cycle_days",
  ]);
});
