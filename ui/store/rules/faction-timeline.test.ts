/*
 * Checks the timeline of a faction's offices and holders against one small guild in the Gregorian
 * calendar, then the span check and the ids separately. The first two tests build the same
 * timeline from the raw entry: one reads its records and boundary days, the other asks for single
 * days around those boundaries. The span test passes one problem list through both the date reader
 * and the check.
 */
import { expect, test } from "vitest";
import {
  isWellFormedRoleId,
  isWellFormedTenureId,
  mintRoleId,
  mintTenureId,
} from "../../../common/organisation-ids.ts";
import { calendarDayNumber } from "./calendar.ts";
import type { ResolvedDate } from "./calendar.ts";
import {
  buildOrganisationTimeline,
  checkOrganisationSpan,
  organisationOnDay,
  resolveOrganisationDate,
} from "./faction-timeline.ts";
import type { OrganisationProblem } from "./faction-timeline.ts";
import { GREGORIAN } from "./testing/calendars.ts";

const firstDayOf = (year: number) => calendarDayNumber({ year, monthIndex: 0, day: 1 }, GREGORIAN);

/**
 * Tenures stand out of order, so that the sorting shows; “t5” has both an unknown role and an
 * unreadable start.
 */
const GUILD = {
  id: "guild",
  roles: [
    { id: "scribe", title: "Scribe" },
    { id: "master", title: "Master", order: 1, active_from: "1200 AD", active_to: 1210 },
    { id: "scribe", title: "Copy" },
    { id: "scribe", title: "Copy" },
    { id: "clerk", title: "Clerk", active_to: "soon" },
    { title: "no id" },
    "not a role",
  ],
  tenures: [
    { id: "t2", role_id: "master", character: "[[bo]]", start: "1205 AD" },
    { id: "t1", role_id: "master", character: "[[ann]]", start: "1205 AD", end: 1206 },
    { id: "t0", role_id: "master", character: "[[old]]", end: 1205 },
    { id: "t3", role_id: "clerk", character: "[[cy]]" },
    { id: "t4", role_id: "scribe", character: "[[di]]", start: "once" },
    { id: "t5", role_id: "ghost", character: "[[ed]]", start: "once" },
  ],
};

test("places what can be read and records the rest", () => {
  const timeline = buildOrganisationTimeline(GUILD, GREGORIAN);
  expect(timeline.duplicateRoleIds).toEqual(["scribe", "scribe"]);
  expect(timeline.rolesById.get("scribe")?.title).toBe("Scribe");
  // “t5” is missing here because a tenure without a role is set aside before its dates are read.
  expect(timeline.unresolved).toEqual([
    { kind: "role", id: "clerk", field: "active_to", raw: "soon" },
    { kind: "tenure", id: "t4", field: "start", raw: "once", character: "[[di]]" },
  ]);
  expect(timeline.orphanTenures.map(({ id }) => id)).toEqual(["t5"]);
  // The clerk's tenure is placed although the role itself has no window, so no day lists that
  // office.
  expect(timeline.tenureWindowsByRole.get("clerk")).toHaveLength(1);
  // An end counts from the day after it: `active_to` 1210 gives the first day of 1211.
  expect(timeline.changeBoundaryDays).toEqual([1200, 1205, 1206, 1207, 1211].map(firstDayOf));
});

test("tells which offices existed on a day and who held them", () => {
  const timeline = buildOrganisationTimeline(GUILD, GREGORIAN);
  const onDay = (day: number) =>
    organisationOnDay(timeline, day).roles.map(({ role, state, occupants }) => [
      role.id,
      state,
      ...occupants.map(({ id }) => id),
    ]);
  // An open start sorts first, and the tie between “t1” and “t2” falls to the id. A role without
  // `order` comes last.
  expect(onDay(firstDayOf(1205))).toEqual([
    ["master", "occupied", "t0", "t1", "t2"],
    ["scribe", "vacant"],
  ]);
  expect(onDay(firstDayOf(1211) - 1)).toEqual([
    ["master", "occupied", "t2"],
    ["scribe", "vacant"],
  ]);
  // “t2” has no end, but holders are only looked up for roles that cover the day.
  expect(onDay(firstDayOf(1211))).toEqual([["scribe", "vacant"]]);
});

test("reports a record only when no reading of its dates lies within the faction's life", () => {
  const problems: OrganisationProblem[] = [];
  const date = (value: unknown): ResolvedDate | null =>
    resolveOrganisationDate("f", value, GREGORIAN, problems);
  const limits = {
    founded: date("1100 AD"),
    dissolved: date("1200 AD"),
    closing: "Check the dates.",
    problems,
  };
  // The fourth phrase needs an end after the founding: with 1099 the check for the end wins,
  // though the start is early too.
  const cases: [unknown, unknown, string | null][] = [
    ["1250 AD", undefined, "begins after the faction's recorded dissolution."],
    ["1150 AD", "1250 AD", "continues after the faction's recorded dissolution."],
    ["1050 AD", "1099 AD", "ends before the faction's recorded founding."],
    ["1050 AD", "1150 AD", "begins before the faction's recorded founding."],
    ["1100 AD, March", "1200 AD, May", null],
    [undefined, undefined, null],
  ];
  for (const [from, to, phrase] of cases) {
    // Emptied in place, since `date` and `limits` hold this same array.
    problems.length = 0;
    checkOrganisationSpan("roles[0]", "The role “Master”", date(from), date(to), limits);
    expect(problems.map(({ message }) => message)).toEqual(
      phrase === null ? [] : [`The role “Master” ${phrase} Check the dates.`],
    );
  }
  // The last case left the list empty, so the one problem below comes from this call.
  expect(date("soon")).toBeNull();
  expect(problems).toMatchObject([{ field: "f", severity: "warning", rule: "date-format" }]);
});

test("new ids are well formed and of their own kind", () => {
  expect(isWellFormedRoleId(mintRoleId([]))).toBe(true);
  expect(isWellFormedTenureId(mintTenureId([]))).toBe(true);
  expect(isWellFormedTenureId(mintRoleId([]))).toBe(false);
  expect(isWellFormedRoleId("role_ABCDEF")).toBe(false);
});
