/**
 * A faction's offices and who held them, over time. What cannot be placed in time is never an error: it becomes a record
 * that the screens show, beside the rest.
 */

import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import {
  isFilledText,
  isMapping,
  listOrNone,
  recordsIn,
  textOrEmpty,
} from "../../../common/unknown-values.ts";
import { resolveDateValue, unreadableDateMessage } from "./calendar.ts";
import type { DateResolution, ResolvedDate } from "./calendar.ts";
import type { EntryWarning } from "./entry-warning.ts";
import { wikiLink, wikiLinkTarget } from "./wiki-links.ts";

/** One office of a faction. */
export interface FactionRole {
  id: string;
  title: string;
  /** Sorts the role among its siblings; only a finite number counts. */
  order?: number;
  /** The role this one reports to. */
  parent_role_id?: string;
  description?: unknown;
  active_from?: unknown;
  active_to?: unknown;
  image_asset?: unknown;
}

/** That a character held an office. */
export interface FactionTenure {
  id: string;
  role_id: string;
  /** A wiki link. */
  character: string;
  start?: unknown;
  end?: unknown;
  notes?: string;
}

/** Both days are included; null where the stretch is open. */
export interface DayWindow {
  startDay: number | null;
  endDay: number | null;
}

export interface RoleWindow extends DayWindow {
  role: FactionRole;
  from: DateResolution;
  to: DateResolution;
}

export interface TenureWindow extends DayWindow {
  tenure: FactionTenure;
  start: DateResolution;
  end: DateResolution;
}

/** A date of a role or tenure that the calendar cannot read. */
export type UnresolvedOrganisationDate =
  | { kind: "role"; id: string; field: "active_from" | "active_to"; raw: string }
  | { kind: "tenure"; id: string; field: "start" | "end"; raw: string; character: string };

export interface OrganisationTimeline {
  factionId: string;
  calendar: CalendarDefinition;
  /** The first role of each id, in list order. */
  rolesById: ReadonlyMap<string, FactionRole>;
  /** Once for every later role whose id was taken. */
  duplicateRoleIds: string[];
  roleWindows: RoleWindow[];
  tenureWindowsByRole: ReadonlyMap<string, TenureWindow[]>;
  unresolved: UnresolvedOrganisationDate[];
  /** Tenures of a role that does not exist. */
  orphanTenures: FactionTenure[];
  /** Every day on which the organisation can change, in order. */
  changeBoundaryDays: number[];
}

export function buildOrganisationTimeline(
  faction: FrontMatter,
  calendar: CalendarDefinition,
): OrganisationTimeline {
  const rolesById = new Map<string, FactionRole>();
  const duplicateRoleIds: string[] = [];
  for (const role of readFactionRoles(faction)) {
    if (rolesById.has(role.id)) duplicateRoleIds.push(role.id);
    else rolesById.set(role.id, role);
  }

  const unresolved: UnresolvedOrganisationDate[] = [];
  const boundaries = new Set<number>();
  const noteBoundaries = ({ startDay, endDay }: DayWindow) => {
    if (startDay !== null) boundaries.add(startDay);
    if (endDay !== null) boundaries.add(endDay + 1);
  };

  const roleWindows: RoleWindow[] = [];
  for (const role of rolesById.values()) {
    const window = organisationWindow(role.active_from, role.active_to, calendar);
    for (const { side, raw } of window.unreadable) {
      unresolved.push({
        kind: "role",
        id: role.id,
        field: side === "from" ? "active_from" : "active_to",
        raw,
      });
    }
    if (window.unreadable.length > 0) continue;
    const { startDay, endDay, from, to } = window;
    roleWindows.push({ role, startDay, endDay, from, to });
    noteBoundaries(window);
  }

  const tenureWindowsByRole = new Map<string, TenureWindow[]>();
  const orphanTenures: FactionTenure[] = [];
  for (const tenure of readFactionTenures(faction)) {
    if (!rolesById.has(tenure.role_id)) {
      orphanTenures.push(tenure);
      continue;
    }
    const window = organisationWindow(tenure.start, tenure.end, calendar);
    const { id, character } = tenure;
    for (const { side, raw } of window.unreadable) {
      unresolved.push({ kind: "tenure", id, field: side === "from" ? "start" : "end", raw, character });
    }
    if (window.unreadable.length > 0) continue;
    const { startDay, endDay, from: start, to: end } = window;
    const placed = tenureWindowsByRole.get(tenure.role_id) ?? [];
    placed.push({ tenure, startDay, endDay, start, end });
    tenureWindowsByRole.set(tenure.role_id, placed);
    noteBoundaries(window);
  }

  return {
    factionId: textOrEmpty(faction["id"]),
    calendar,
    rolesById,
    duplicateRoleIds,
    roleWindows,
    tenureWindowsByRole,
    unresolved,
    orphanTenures,
    changeBoundaryDays: [...boundaries].toSorted((a, b) => a - b),
  };
}

/** The roles of a faction's entry; a row without an id is none, as nothing can refer to it. */
export function readFactionRoles(faction: FrontMatter): FactionRole[] {
  return recordsIn(faction["roles"])
    .filter((row) => textOrEmpty(row["id"]) !== "")
    .map((row) => ({ ...row, id: textOrEmpty(row["id"]), title: textOrEmpty(row["title"]) }));
}

export function readFactionTenures(faction: FrontMatter): FactionTenure[] {
  return recordsIn(faction["tenures"]).map((row) => ({
    ...row,
    id: textOrEmpty(row["id"]),
    role_id: textOrEmpty(row["role_id"]),
    character: textOrEmpty(row["character"]),
  }));
}

export interface OrganisationWindow extends DayWindow {
  from: DateResolution;
  to: DateResolution;
  unreadable: { side: "from" | "to"; raw: string }[];
}

/** The days two stored dates span, from the first day the one can mean to the last day of the other. */
export function organisationWindow(
  fromValue: unknown,
  toValue: unknown,
  calendar: CalendarDefinition,
): OrganisationWindow {
  const from = resolveDateValue(fromValue, calendar);
  const to = resolveDateValue(toValue, calendar);
  const unreadable: OrganisationWindow["unreadable"] = [];
  if (from.state === "unresolved") unreadable.push({ side: "from", raw: from.raw });
  if (to.state === "unresolved") unreadable.push({ side: "to", raw: to.raw });
  return {
    startDay: from.state === "resolved" ? from.minDays : null,
    endDay: to.state === "resolved" ? to.maxDays : null,
    from,
    to,
    unreadable,
  };
}

export function windowContainsDay(startDay: number | null, endDay: number | null, day: number): boolean {
  return (startDay === null || day >= startDay) && (endDay === null || day <= endDay);
}

export interface RoleOnDay {
  role: FactionRole;
  /** The tenures that cover the day. */
  occupants: FactionTenure[];
  state: "occupied" | "vacant";
}

export interface OrganisationOnDay {
  factionId: string;
  day: number;
  roles: RoleOnDay[];
  unresolved: UnresolvedOrganisationDate[];
  orphanTenures: FactionTenure[];
}

/** Which offices existed on a day, and who held them. */
export function organisationOnDay(timeline: OrganisationTimeline, day: number): OrganisationOnDay {
  const covers = ({ startDay, endDay }: DayWindow) => windowContainsDay(startDay, endDay, day);
  const roles = timeline.roleWindows.filter(covers).map(({ role }): RoleOnDay => {
    const occupants = (timeline.tenureWindowsByRole.get(role.id) ?? [])
      .filter(covers)
      .toSorted(
        (a, b) =>
          compareNumbers(a.startDay ?? -Infinity, b.startDay ?? -Infinity) ||
          a.tenure.id.localeCompare(b.tenure.id),
      )
      .map(({ tenure }) => tenure);
    return { role, occupants, state: occupants.length > 0 ? "occupied" : "vacant" };
  });
  return {
    factionId: timeline.factionId,
    day,
    roles: roles.toSorted((a, b) => compareRoles(a.role, b.role)),
    unresolved: timeline.unresolved,
    orphanTenures: timeline.orphanTenures,
  };
}

/** The order of roles wherever an organisation is listed: by `order`, those without one last, then by title. */
export function compareRoles(a: FactionRole, b: FactionRole): number {
  const orderOf = ({ order }: FactionRole) =>
    typeof order === "number" && Number.isFinite(order) ? order : Infinity;
  return compareNumbers(orderOf(a), orderOf(b)) || a.title.localeCompare(b.title) || a.id.localeCompare(b.id);
}

/** Infinities cannot be subtracted from each other. */
function compareNumbers(a: number, b: number): number {
  return a === b ? 0 : a < b ? -1 : 1;
}

/** A finding about a faction's organisation; who collects it adds the entry. */
export type OrganisationProblem = Pick<EntryWarning, "field" | "message" | "severity" | "rule">;

/** The date a value means, or null; a value that cannot be read adds a problem. Bare years are dates here. */
export function resolveOrganisationDate(
  field: string,
  value: unknown,
  calendar: CalendarDefinition,
  problems: OrganisationProblem[],
): ResolvedDate | null {
  const resolution = resolveDateValue(value, calendar);
  if (resolution.state === "unresolved") {
    const message = unreadableDateMessage(resolution.raw, calendar);
    problems.push({ field, message, severity: "warning", rule: "date-format" });
  }
  return resolution.state === "resolved" ? resolution : null;
}

export interface OrganisationSpanLimits {
  founded: ResolvedDate | null;
  dissolved: ResolvedDate | null;
  /** Ends every message. */
  closing: string;
  problems: OrganisationProblem[];
}

/**
 * Adds a problem when a role or tenure lies outside its faction's life. An imprecise date is only reported when no
 * reading of it could fall inside.
 */
export function checkOrganisationSpan(
  field: string,
  label: string,
  from: ResolvedDate | null,
  to: ResolvedDate | null,
  { founded, dissolved, closing, problems }: OrganisationSpanLimits,
): void {
  const isBefore = (a: ResolvedDate | null, b: ResolvedDate | null) =>
    a !== null && b !== null && a.maxDays < b.minDays;
  let phrase: string;
  if (isBefore(to, founded)) phrase = "ends before the faction's recorded founding.";
  else if (isBefore(dissolved, from)) phrase = "begins after the faction's recorded dissolution.";
  else if (isBefore(from, founded)) phrase = "begins before the faction's recorded founding.";
  else if (isBefore(dissolved, to)) phrase = "continues after the faction's recorded dissolution.";
  else return;
  problems.push({
    field,
    message: `${label} ${phrase} ${closing}`.trimEnd(),
    severity: "info",
    rule: "faction-organisation-outside-faction-span",
  });
}

/** The dates of a faction's offices and holders that cannot be read, or that lie outside its life. */
export function organisationProblems(
  faction: FrontMatter,
  calendar: CalendarDefinition,
): OrganisationProblem[] {
  const problems: OrganisationProblem[] = [];
  // The faction's own dates have their own rule.
  const [founded = null, dissolved = null] = ["founded", "dissolved"].map((key) =>
    resolveOrganisationDate(key, faction[key], calendar, []),
  );
  const limits = { founded, dissolved, closing: "Check the dates, unless this is meant.", problems };
  const check = (
    path: string,
    label: string,
    record: Readonly<Record<string, unknown>>,
    keys: readonly string[],
  ) => {
    const [from = null, to = null] = keys.map((key) =>
      resolveOrganisationDate(`${path}.${key}`, record[key], calendar, problems),
    );
    checkOrganisationSpan(path, label, from, to, limits);
  };
  const titleOf = (title: unknown) => (isFilledText(title) ? `the office “${title}”` : "an untitled office");
  const titles = new Map<unknown, unknown>();
  listOrNone(faction["roles"]).forEach((role, index) => {
    if (!isMapping(role)) return;
    titles.set(role["id"], role["title"]);
    check(`roles[${index}]`, `The time of ${titleOf(role["title"])}`, role, ["active_from", "active_to"]);
  });
  listOrNone(faction["tenures"]).forEach((tenure, index) => {
    if (!isMapping(tenure)) return;
    const holder = wikiLinkTarget(tenure["character"]);
    const label = `The time of ${holder ? wikiLink(holder) : "a holder"} in ${titleOf(titles.get(tenure["role_id"]))}`;
    check(`tenures[${index}]`, label, tenure, ["start", "end"]);
  });
  return problems;
}
