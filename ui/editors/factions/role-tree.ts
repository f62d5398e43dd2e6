/** A faction's offices and holders as its editor lists them: all of them, also those that the chart cannot draw. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { isFiniteNumber, isMapping, listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { resolveDateValue } from "../../store/rules/calendar.ts";
import { compareRoles, type FactionRole, type FactionTenure } from "../../store/rules/faction-timeline.ts";
import { brokenReportingLines } from "../../views/trees/faction-organisation.ts";

export type AttentionReason = "missing-parent" | "cycle" | "duplicate-id";

export interface RoleTreeRow {
  role: FactionRole;
  /** In the faction's `roles`; it tells apart what the id cannot. */
  position: number;
  depth: number;
  attentionReason: AttentionReason | null;
}

export function buildRoleTreeRows(stored: unknown): RoleTreeRow[] {
  const rows = listOrNone(stored).map((row, position): RoleTreeRow => {
    const fields = isMapping(row) ? row : { title: row };
    const role = { ...fields, id: textOrEmpty(fields["id"]), title: textOf(fields["title"]) ?? "" };
    return { role, position, depth: 0, attentionReason: null };
  });
  const byId = new Map(
    rows
      .filter(({ role }) => role.id !== "")
      .toReversed()
      .map((row) => [row.role.id, row]),
  );
  const indexed = [...byId.values()].toSorted((one, other) => compareRoles(one.role, other.role));
  const broken = brokenReportingLines({ rolesById: new Map(indexed.map(({ role }) => [role.id, role])) }, [
    ...byId.keys(),
  ]);
  const below = (parentId: string, depth: number): RoleTreeRow[] =>
    indexed
      .filter(({ role }) => textOrEmpty(role.parent_role_id) === parentId)
      .flatMap((row) => [{ ...row, depth }, ...below(row.role.id, depth + 1)]);
  return [
    ...below("", 0),
    ...indexed.flatMap((row) => {
      const attentionReason = broken.get(row.role.id);
      return attentionReason ? [{ ...row, attentionReason }] : [];
    }),
    ...rows
      .filter((row) => byId.get(row.role.id) !== row)
      .map((row): RoleTreeRow => ({ ...row, attentionReason: "duplicate-id" })),
  ];
}

/** Null for a tenure without a first day; nothing, or no finite number, for one whose day cannot be read. */
export type TenureDay = (tenure: FactionTenure) => number | null | undefined;

/** Those that always were first, then by their first day, then those that cannot be placed. */
export function orderTenures(tenures: readonly FactionTenure[], dayOf: TenureDay): FactionTenure[] {
  const keyed = tenures.map((tenure) => {
    const day = dayOf(tenure);
    return { tenure, day: day === null ? -Infinity : isFiniteNumber(day) ? day : Infinity };
  });
  return keyed.toSorted((a, b) => (a.day === b.day ? 0 : a.day - b.day)).map(({ tenure }) => tenure);
}

export function firstDayIn(calendar: CalendarDefinition): TenureDay {
  return ({ start }) => {
    const date = resolveDateValue(start, calendar);
    return date.state === "resolved" ? date.minDays : date.state === "unresolved" ? undefined : null;
  };
}
