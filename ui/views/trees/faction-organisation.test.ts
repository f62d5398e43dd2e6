/*
 * Checks how loosely written faction front matter becomes a summary line, a list of offices for
 * one day, attention records, filters, relations and a span of years. Most office tests go through
 * project, which builds a timeline, lets chooseChartDay pick the day and projects the offices of
 * that day, so a failure there may come from any of the three steps. The chart layout is tested on
 * the same projected offices. Dates are resolved against the Gregorian calendar.
 */
import { expect, test } from "vitest";

import { GREGORIAN_DEFINITION as calendar } from "../../../common/built-in-calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { calendarDateOfDay } from "../../store/rules/calendar.ts";
import { buildOrganisationTimeline, organisationOnDay } from "../../store/rules/faction-timeline.ts";
import {
  chooseChartDay,
  factionOrganisationState,
  factionOverview,
  factionRelations,
  factionSpan,
  filterOffices,
  keptOfficeFilter,
  NO_OFFICE_FILTER,
  officeFilterOf,
  type OfficeFilter,
  projectOffices,
} from "./faction-organisation.ts";
import { officeChartLayout } from "./office-chart.ts";

/**
 * The cast covers for the other fields of a loaded entry, so code tested with these rows can count
 * on no more than type and entry.
 */
const row = (type: string, entry: FrontMatter) => ({ type, entry }) as LoadedEntry;
/**
 * Returns the projection together with the source of the chosen day. An unresolved choice carries
 * no day, and day 0 is used then.
 */
function project(faction: FrontMatter) {
  const timeline = buildOrganisationTimeline({ id: "f", ...faction }, calendar);
  const chosen = chooseChartDay(faction, timeline, calendar);
  const day = "day" in chosen ? chosen.day : 0;
  return { source: chosen.source, ...projectOffices(timeline, organisationOnDay(timeline, day)) };
}
/**
 * The parent key is left out altogether when no parent is given, since spreading undefined adds
 * nothing. The id doubles as the title, which the title filter below relies on.
 */
const office = (id: string, parent?: string, more = {}) => ({
  id,
  title: id,
  ...(parent && { parent_role_id: parent }),
  ...more,
});

test.each<[faction: FrontMatter, presentation: string, summary: string | null]>([
  [{}, "empty", null],
  [{ roles: [] }, "new-model-empty", "no offices defined"],
  [{ roles: [office("a")], tenures: [] }, "new-model", "1 role · 0 tenure records"],
  [{ members: [{ character: "[[ann]]" }] }, "legacy-only", "1 member"],
  [{ members: [{ character: "[[bo]]" }] }, "legacy-only", "2 members"],
  [{ members: [{}], roles: [] }, "mixed", "mixed organisation · needs attention"],
])("%j is %s", (faction, presentation, summary) => {
  // Ann records a membership in f and one in another faction, and the second must not count. With
  // Ann also listed by the faction the count is 1; with Bo listed instead, Bo and Ann make 2.
  const memberships = "members" in faction ? [{ faction: "[[f]]" }, { faction: "[[other]]" }] : [];
  const ann = row("character", { id: "ann", name: "Ann", faction_memberships: memberships });
  expect(factionOverview({ id: "f", ...faction }, [ann])).toEqual({ presentation, summary });
});

test("members that only characters record are told from those that the faction lists", () => {
  const characters = ["ann", "bo"].map((id) =>
    row("character", { id, faction_memberships: [{ faction: "[[f]]" }] }),
  );
  const stateOf = (faction: FrontMatter) => factionOrganisationState({ id: "f", ...faction }, characters);
  const recorded = { state: "legacy-only", legacyRowCount: 2, legacyFromCharactersOnly: true };
  expect(stateOf({})).toMatchObject(recorded);
  // The blank row counts although it names nobody: 1 listed and 2 recorded make 3. As soon as the
  // faction lists a row itself, the flag for characters only is off.
  expect(stateOf({ members: [{}] })).toMatchObject({ legacyRowCount: 3, legacyFromCharactersOnly: false });
});

test("offices that lead to no top are left off the chart and said so", () => {
  // Office b reports to an unknown id, and e reports to b, so both lines end at the same gap.
  // Offices c and d report to each other. The second a is a duplicate of the first.
  const { offices, attention } = project({
    roles: [
      office("a"),
      office("b", "gone"),
      office("c", "d"),
      office("d", "c"),
      office("e", "b"),
      office("a"),
    ],
    tenures: [
      { id: "t1", role_id: "a", character: "[[ann]]", start: "when the sea left" },
      { id: "t2", role_id: "nowhere", character: "[[bo]]" },
    ],
  });
  // Tenure t1 names office a, but its start cannot be placed on the timeline, so Ann is not among
  // the occupants and a is vacant.
  expect(offices.map(({ id, vacant }) => [id, vacant])).toEqual([["a", true]]);
  expect(attention.map(({ key }) => key)).toEqual([
    "missing-parent:b",
    "cycle:c",
    "cycle:d",
    "missing-parent:e",
    "duplicate:a",
    "unresolved:tenure:t1:start",
    "orphan:t2",
  ]);
  // The last record but one is the unresolved start, as orphan tenures come last.
  expect(attention.at(-2)).toMatchObject({
    characterId: "ann",
    detail: "Start “when the sea left” could not be placed on the timeline",
  });
});

test("the day tells most, and an office whose superior is gone by then becomes a top one", () => {
  const roles = [office("king", undefined, { active_to: "1200 AD" }), office("clerk", "king")];
  // No dissolution is given, so the last boundary with an office decides. By then king has ended,
  // and clerk stands at the top while still being marked as having an inactive superior.
  const after = project({ roles });
  expect(after.source).toBe("organisation-boundary");
  expect(after.offices).toMatchObject([{ id: "clerk", parentId: null, parentInactive: true }]);
  // The dissolution in 1150 goes before the boundaries, and at that time king, active to 1200, is
  // still there: two offices.
  expect(project({ roles, dissolved: "1150 AD" }).offices).toHaveLength(2);
  expect(project({ roles: [office("clerk")] }).source).toBe("date-invariant");
});

test("a filter keeps the offices above a match", () => {
  const { offices } = project({
    roles: [office("top"), office("mid", "top"), office("clerk", "mid"), office("other")],
  });
  const shown = (filter: object) =>
    filterOffices(offices, { ...NO_OFFICE_FILTER, ...filter })
      .map(({ id }) => id)
      .toSorted();
  // Only clerk matches, whatever the case of the letters; mid and top come along as its superiors,
  // and other stays out.
  expect(shown({ title: "CLERK" })).toEqual(["clerk", "mid", "top"]);
  // Here mid and clerk match because mid is on their line, while top is added as context.
  expect(shown({ branch: "mid" })).toEqual(["clerk", "mid", "top"]);
  // No tenures exist, so no office is held, and without a match no superior is added either.
  expect(shown({ occupancy: "occupied" })).toEqual([]);
});

test("a filter is there again with its chart, but for a branch that has gone meanwhile", () => {
  const { offices } = project({ roles: [office("top")] });
  const chosen: OfficeFilter = { branch: "top", title: "cl", occupancy: "vacant" };
  expect(officeFilterOf(keptOfficeFilter(chosen), offices)).toEqual(chosen);
  expect(officeFilterOf(keptOfficeFilter({ ...chosen, branch: "gone" }), offices).branch).toBe("all");
  // Nothing is kept for a filter in its initial state.
  expect(keptOfficeFilter(NO_OFFICE_FILTER)).toEqual({});
});

test("the chart is a tidy tree around what was moved by hand", () => {
  const { offices } = project({ roles: [office("a"), office("b", "a"), office("c", "a"), office("z")] });
  // The children stand at 0 and 276, with their parent halfway between at 138 and one level above.
  // The place given for z is taken as it is.
  const places = officeChartLayout(offices, { z: { x: 1, y: 2 } }, new Set());
  expect(Object.fromEntries(places)).toEqual({
    a: { x: 138, y: 0 },
    b: { x: 0, y: 308 },
    c: { x: 276, y: 308 },
    z: { x: 1, y: 2 },
  });
  // With a collapsed, b and c get no place at all.
  expect([...officeChartLayout(offices, {}, new Set(["a"])).keys()]).toEqual(["a", "z"]);
});

test("each ally once, and never the faction itself", () => {
  const entries = [row("faction", { id: "vey", name: "House Vey" })];
  // The second link to vey repeats the first, f is the faction itself, and the blank text and the
  // number name nobody. Text that is no link stays as a relation without a faction id.
  const allies = ["[[vey]]", "[[vey|Vey]]", "[[f]]", " ", "The Widow Anning", 4];
  expect(factionRelations({ id: "f", allies }, "allies", entries)).toEqual([
    { key: "vey", name: "House Vey", factionId: "vey" },
    { key: "The Widow Anning", name: "The Widow Anning", factionId: null },
  ]);
  // By hand, without a list around the only one.
  expect(factionRelations({ id: "f", rivals: "[[vey]]" }, "rivals", entries)).toMatchObject([{ key: "vey" }]);
});

// Founding and dissolution go before the office dates. Without them the first office day starts
// the span, and an office without an end leaves it open. In the third case 700 to 500 is
// impossible, so the office's 600 to 610 is used; in the fourth there is nothing to fall back on.
test.each<[FrontMatter, (number | null)[]]>([
  [{ founded: 500, dissolved: 700, roles: [office("a", undefined, { active_from: 600 })] }, [500, 700]],
  [{ roles: [office("a", undefined, { active_from: 600 })] }, [600, null]],
  [
    { founded: 700, dissolved: 500, roles: [office("a", undefined, { active_from: 600, active_to: 610 })] },
    [600, 610],
  ],
  [{ founded: 700, dissolved: 500 }, [null, null]],
])("the faction %j spans the years %j", (faction, years) => {
  const { startDay, endDay } = factionSpan(faction, buildOrganisationTimeline(faction, calendar));
  expect(
    [startDay, endDay].map((day) => (day === null ? null : calendarDateOfDay(day, calendar).year)),
  ).toEqual(years);
});
