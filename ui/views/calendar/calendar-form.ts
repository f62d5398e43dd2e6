/** The calendar editor's working copy: from a calendar to what its form holds, and back to the calendar to save. */

import type { CalendarDefinition, CalendarMonth, CalendarMoon, LeapRule } from "../../../common/calendars.ts";
import { canonicalLeapRule } from "../../../common/calendars.ts";
import { firstFreeFile, slugify } from "../../../common/new-ids.ts";
import { readNumber } from "../../widgets/typed-number.ts";

export interface CalendarEditorHeader {
  name: string;
  description: string;
  positive_era: string;
  negative_era: string;
  year_zero: boolean;
}

/** Numbers are texts here, so that a half-typed one is kept as it is. */
export interface MonthRow {
  name: string;
  days: string;
  season: string;
  /** As it was loaded: by that its dates find it under another name, in another place. A new month has none. */
  was?: CalendarMonth;
}

export interface MoonRow {
  name: string;
  cycle_days: string;
  phase_symbols?: CalendarMoon["phase_symbols"];
}

export interface CalendarForm {
  header: CalendarEditorHeader;
  months: readonly MonthRow[];
  weekdays: readonly string[];
  leapRule: LeapRule;
  moons: readonly MoonRow[];
}

export function newCalendarForm(): CalendarForm {
  return {
    header: { name: "", description: "", positive_era: "", negative_era: "", year_zero: false },
    months: [{ name: "", days: "30", season: "" }],
    weekdays: [""],
    leapRule: { kind: "none" },
    moons: [],
  };
}

export function formOfCalendar(calendar: CalendarDefinition): CalendarForm {
  const { name, description = "", era_markers, year_zero, months, weekdays, leap_rule, moons } = calendar;
  return {
    header: {
      name,
      description,
      positive_era: era_markers.positive,
      negative_era: era_markers.negative,
      year_zero,
    },
    months: months.map((was) => ({ name: was.name, days: String(was.days), season: was.season, was })),
    weekdays: [...weekdays],
    leapRule: canonicalLeapRule(leap_rule),
    moons: moons.map((moon) => ({
      name: moon.name,
      cycle_days: String(moon.cycle_days),
      ...(moon.phase_symbols && { phase_symbols: moon.phase_symbols }),
    })),
  };
}

/** Sets the months. The leap days stay with their month; when it is gone they go to another one, which `notice` tells. */
export function withMonths(
  form: CalendarForm,
  months: readonly MonthRow[],
): { form: CalendarForm; notice: string | null } {
  const { leapRule } = form;
  if (leapRule.kind !== "every_n_years") return { form: { ...form, months }, notice: null };
  const { leap_month_index: before } = leapRule;
  const leapMonth = form.months[before];
  const place = leapMonth ? months.indexOf(leapMonth) : -1;
  const index = place < 0 ? Math.min(before, Math.max(0, months.length - 1)) : place;
  const next = { ...form, months, leapRule: { ...leapRule, leap_month_index: index } };
  const name = months[index]?.name.trim() || `position ${index + 1}`;
  if (index !== before && place < 0) {
    const notice = `Leap month was at position ${before + 1}; clamped to position ${index + 1} (${name}) because the months list shrank.`;
    return { form: next, notice };
  }
  // A month that was only written in is a new row in its old place.
  const isGone = place < 0 && months.length < form.months.length;
  const notice = isGone ? `The leap month was removed; its leap days are now in ${name}.` : null;
  return { form: next, notice };
}

/** 0 for what is no number, as no month and no moon has that many days. */
export const numberIn = (text: string): number => readNumber(text) ?? 0;

/** What keeps the form from being saved, by field; list rows as `months.0.name`. */
export type CalendarProblems = Readonly<Record<string, string>>;

export function calendarProblems({
  header,
  months,
  weekdays,
  leapRule,
  moons,
}: CalendarForm): CalendarProblems {
  const problems: Record<string, string> = {};
  const needText = (field: string, text: string, message: string) => {
    if (text.trim() === "") problems[field] = message;
  };
  const needNumber = (field: string, text: string, message: string) => {
    if (!(numberIn(text) > 0)) problems[field] = message;
  };
  needText("name", header.name, "A calendar needs a name.");
  needText("positive_era", header.positive_era, "Name the years of the era, as in “AD”.");
  needText("negative_era", header.negative_era, "Name the years before it, as in “BC”.");
  if (months.length === 0) problems["months"] = "A calendar needs at least one month.";
  for (const [index, month] of months.entries()) {
    needText(`months.${index}.name`, month.name, "Every month needs a name.");
    needNumber(`months.${index}.days`, month.days, "Days are a number above 0.");
  }
  if (weekdays.length === 0) problems["weekdays"] = "A week needs at least one day.";
  for (const [index, name] of weekdays.entries()) {
    needText(`weekdays.${index}`, name, "Every weekday needs a name.");
  }
  if (leapRule.kind === "every_n_years") {
    if (!(leapRule.n > 0)) problems["leap.n"] = "Years are a number above 0.";
    if (!(leapRule.leap_days > 0)) problems["leap.leap_days"] = "Days are a number above 0.";
  }
  for (const [index, moon] of moons.entries()) {
    needText(`moons.${index}.name`, moon.name, "Every moon needs a name.");
    needNumber(`moons.${index}.cycle_days`, moon.cycle_days, "Days are a number above 0.");
  }
  return problems;
}

type FormFields = Pick<
  CalendarDefinition,
  "name" | "era_markers" | "year_zero" | "months" | "weekdays" | "leap_rule" | "moons"
>;

function fieldsOfForm({ header, months, weekdays, leapRule, moons }: CalendarForm): FormFields {
  return {
    name: header.name.trim(),
    era_markers: { positive: header.positive_era.trim(), negative: header.negative_era.trim() },
    year_zero: header.year_zero,
    months: months.map(({ name, days, season }) => ({
      name: name.trim(),
      days: numberIn(days),
      season: season.trim(),
    })),
    weekdays: weekdays.map((name) => name.trim()),
    leap_rule: canonicalLeapRule(leapRule),
    moons: moons.map(({ name, cycle_days, phase_symbols }) => ({
      name: name.trim(),
      cycle_days: numberIn(cycle_days),
      ...(phase_symbols && { phase_symbols }),
    })),
  };
}

export function newCalendarFrom(
  form: CalendarForm,
  takenIds: readonly string[],
  now: string,
): CalendarDefinition {
  const { name, ...fields } = fieldsOfForm(form);
  const description = form.header.description.trim();
  return {
    id: freeCalendarId(name, takenIds),
    name,
    ...(description !== "" && { description }),
    ...fields,
    created_at: now,
    updated_at: now,
  };
}

/** The calendar as it was loaded, with the form's fields; what the form does not show stays. */
export function editedCalendar(loaded: CalendarDefinition, form: CalendarForm): CalendarDefinition {
  const { description: _before, ...rest } = loaded;
  const description = form.header.description.trim();
  const edited = { ...loaded, ...fieldsOfForm(form), description };
  return description === "" ? { ...rest, ...fieldsOfForm(form) } : edited;
}

/** The built-in calendar under this one's id and age. */
export function resetCalendar(
  current: Pick<CalendarDefinition, "id" | "created_at">,
  builtIn: CalendarDefinition,
  now: string,
): CalendarDefinition {
  const copy = structuredClone(builtIn);
  return {
    ...copy,
    id: current.id,
    leap_rule: canonicalLeapRule(copy.leap_rule),
    created_at: current.created_at,
    updated_at: now,
  };
}

function freeCalendarId(name: string, taken: readonly string[]): string {
  return firstFreeFile(slugify(name) || "calendar", (id) => taken.includes(id));
}
