/** What the entries say about a faction's organisation, and the offices as they stand on one day. */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { addTo } from "../../../common/groups.ts";
import type { TreeFilters } from "../../../common/tree-layouts.ts";
import { isMapping, listOrNone, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { findLinkedEntry } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { resolveDateValue } from "../../store/rules/calendar.ts";
import {
  compareRoles,
  organisationOnDay,
  organisationWindow,
  type DayWindow,
  type FactionRole,
  type FactionTenure,
  type OrganisationOnDay,
  type OrganisationTimeline,
  type UnresolvedOrganisationDate,
} from "../../store/rules/faction-timeline.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { parseWikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";

// ---- How the faction is authored -------------------------------------------------------------------------------

export type FactionPresentation = "mixed" | "legacy-only" | "new-model" | "new-model-empty" | "empty";

export interface FactionOverview {
  presentation: FactionPresentation;
  /** One line under the name; null when there is nothing to say. */
  summary: string | null;
}

/**
 * One character's place in the older model, already reduced to values that can be sorted and
 * shown.
 */
export interface FactionMember {
  characterId: string;
  role: string;
  /**
   * Null unless the row holds a finite number, so a rank written as text counts as missing.
   */
  rank: number | null;
}

/** The older model: members on the faction, memberships on the characters; one row for each character. */
export function factionMembers(faction: FrontMatter, characters: readonly AnyEntry[]): FactionMember[] {
  // Keyed by character, so that somebody named by both the faction and their own entry gives one
  // row.
  const members = new Map<string, FactionMember>();
  const add = (characterId: string | null, row: Record<string, unknown>) => {
    // The first row for a character stays and later ones are ignored, which makes the order of the
    // two loops below matter. Rows that name no character are dropped.
    if (characterId === null || members.has(characterId)) return;
    const rank = typeof row["rank"] === "number" && Number.isFinite(row["rank"]) ? row["rank"] : null;
    members.set(characterId, { characterId, role: textOrEmpty(row["role"]), rank });
  };
  // The faction's own rows go in first and so win over what the characters record. Swapping these
  // loops would change which role and rank are shown.
  for (const row of recordsIn(faction["members"])) add(wikiLinkTarget(row["character"]), row);
  for (const { characterId, row } of membershipsRecorded(faction, characters)) add(characterId, row);
  // Names serve only to order members of equal rank; a character that is not among the entries is
  // ordered by its id.
  const names = new Map(characters.map(({ entry }) => [entry.id, entry.name]));
  const nameOf = ({ characterId }: FactionMember) => names.get(characterId) ?? characterId;
  return [...members.values()].toSorted(
    (a, b) => ascending(a.rank, b.rank) || nameOf(a).localeCompare(nameOf(b)),
  );
}

/** A missing number stands last. */
function ascending(one: number | null, other: number | null): number {
  // Needed before the subtraction: with both missing, Infinity - Infinity would be NaN, which is
  // no use for sorting. For 2 and null the result is -Infinity, so 2 comes first.
  if (one === other) return 0;
  return (one ?? Infinity) - (other ?? Infinity);
}

/**
 * A character may record memberships in several factions, or several in the same one; this returns
 * the rows for this faction in their written order.
 */
export function membershipsIn(faction: FrontMatter, character: FrontMatter): Record<string, unknown>[] {
  return recordsIn(character["faction_memberships"]).filter(
    (row) => wikiLinkTarget(row["faction"]) === faction["id"],
  );
}

interface RecordedMembership {
  characterId: string;
  row: Record<string, unknown>;
}

/**
 * Keyed by the identity of the character list. A new list gets a new index and the old one can be
 * collected with its list, but a list changed in place would keep its outdated index. Callers
 * should therefore pass on the same list for as long as it holds.
 */
const recordedMemberships = new WeakMap<readonly AnyEntry[], Map<string, RecordedMembership[]>>();

/** The memberships in a faction that characters record. All characters are read once, not for each faction. */
function membershipsRecorded(
  faction: FrontMatter,
  characters: readonly AnyEntry[],
): readonly RecordedMembership[] {
  let byFaction = recordedMemberships.get(characters);
  if (!byFaction) {
    byFaction = new Map();
    for (const { entry } of characters) {
      for (const row of recordsIn(entry["faction_memberships"])) {
        const factionId = wikiLinkTarget(row["faction"]);
        // Rows are grouped under the linked faction whether or not such a faction exists; a row
        // without a link is left out.
        if (factionId !== null) addTo(byFaction, factionId, { characterId: entry.id, row });
      }
    }
    recordedMemberships.set(characters, byFaction);
  }
  return byFaction.get(textOrEmpty(faction["id"])) ?? [];
}

/** All that the faction and the character say about one membership; the faction's word holds. */
export function membershipOf(
  faction: FrontMatter,
  characters: readonly AnyEntry[],
  characterId: string | null,
): Record<string, unknown> | null {
  if (characterId === null) return null;
  const character = characters.find(({ entry }) => entry.id === characterId);
  // Only the first membership in this faction is used when a character records several. An unknown
  // character gives none, though the faction may still list it.
  const [own] = character ? membershipsIn(faction, character.entry) : [];
  const listed = recordsIn(faction["members"]).find(
    (row) => wikiLinkTarget(row["character"]) === characterId,
  );
  // The later spread wins, field by field. If the character says role guard, rank 3 and the
  // faction says role captain, the result is captain with rank 3. Null means that neither side
  // knows the membership.
  return own || listed ? { ...own, ...listed } : null;
}

export interface FactionOrganisationState {
  state: "mixed" | "legacy-only" | "new-model-only" | "empty";
  /** Whether its offices can be changed. */
  editable: boolean;
  /** The faction's members, and the memberships in it that characters record. */
  legacyRowCount: number;
  /** The faction itself lists none of them. */
  legacyFromCharactersOnly: boolean;
}

/**
 * Decides which of the two models a faction uses. Rows are counted here and not people: someone
 * listed by the faction who also records the membership adds 2. factionOverview turns to
 * memberCount for the number of people.
 */
export function factionOrganisationState(
  faction: FrontMatter,
  characters: readonly AnyEntry[],
): FactionOrganisationState {
  const listed = listOrNone(faction["members"]).length;
  const legacyRowCount = listed + membershipsRecorded(faction, characters).length;
  const legacy = { legacyRowCount, legacyFromCharactersOnly: listed === 0 && legacyRowCount > 0 };
  // Having the key is enough, even with an empty list, so a faction with roles: [] already counts
  // as using offices.
  const hasOffices = Object.hasOwn(faction, "roles") || Object.hasOwn(faction, "tenures");
  // A single row of the older model, even one found only on a character, stops the offices from
  // being edited.
  if (legacyRowCount > 0) return { state: hasOffices ? "mixed" : "legacy-only", editable: false, ...legacy };
  return { state: hasOffices ? "new-model-only" : "empty", editable: true, ...legacy };
}

/** A membership is usually written down twice, by the faction and by the character, and is still one member. */
function memberCount(faction: FrontMatter, characters: readonly AnyEntry[]): number {
  // A row that names nobody is counted by its position. Positions are numbers and ids are text, so
  // the two never coincide in the Set below. With Ann listed, one blank row and Ann's own record,
  // the Set holds "ann" and 1, which makes 2 members.
  const listed = listOrNone(faction["members"]).map(
    (row, position) => (isMapping(row) ? wikiLinkTarget(row["character"]) : null) ?? position,
  );
  const recorded = membershipsRecorded(faction, characters).map(({ characterId }) => characterId);
  return new Set([...listed, ...recorded]).size;
}

/**
 * Turns the state into one line of text. The new model is divided further, since a faction with
 * the keys but no offices needs a line of its own.
 */
export function factionOverview(faction: FrontMatter, characters: readonly AnyEntry[]): FactionOverview {
  const { state } = factionOrganisationState(faction, characters);
  if (state === "mixed") return { presentation: state, summary: "mixed organisation · needs attention" };
  if (state === "legacy-only")
    return { presentation: state, summary: counted(memberCount(faction, characters), "member") };
  if (state === "empty") return { presentation: state, summary: null };
  // Tenure records are not mentioned while there are no offices, even if some exist.
  const roles = listOrNone(faction["roles"]).length;
  if (roles === 0) return { presentation: "new-model-empty", summary: "no offices defined" };
  const tenures = listOrNone(faction["tenures"]).length;
  return {
    presentation: "new-model",
    summary: `${counted(roles, "role")} · ${counted(tenures, "tenure record")}`,
  };
}

export interface FactionRelation {
  /**
   * The linked id, or the trimmed text when the item is no link. It is unique within one list of
   * relations.
   */
  key: string;
  name: string;
  /** Null when it is no faction of this world. */
  factionId: string | null;
}

/** Its allies, or its rivals. */
export function factionRelations(
  faction: FrontMatter,
  field: "allies" | "rivals",
  entries: readonly AnyEntry[],
): FactionRelation[] {
  // Keeps the order in which relations are first mentioned and drops later repeats, even if those
  // have another display text.
  const found = new Map<string, FactionRelation>();
  for (const item of wordsIn(faction[field])) {
    const link = parseWikiLink(item);
    const key = link?.id ?? item.trim();
    // Skips blank items, repeats and links of the faction to itself.
    if (key === "" || found.has(key) || link?.id === faction["id"]) continue;
    const linked = link ? findLinkedEntry(entries, link.id, ["faction"]) : undefined;
    // An empty name falls through to the display text of the link, and from there to the key, so
    // that something readable is shown.
    const name = linked?.entry.name || link?.display || key;
    // The id is given for an entry of type faction alone, because the tree can show no other kind.
    found.set(key, { key, name, factionId: linked?.type === "faction" ? linked.entry.id : null });
  }
  return [...found.values()];
}

// ---- The day ---------------------------------------------------------------------------------------------------

export type ChartDay =
  | { source: "dissolved" | "organisation-boundary" | "founded"; day: number }
  /** The same on every day. */
  | { source: "date-invariant"; day: number }
  | { source: "unresolved" };

/** Any day serves where none is told from another. */
const SOME_DAY = 0;

/**
 * Picks the day for the chart when the user has chosen none. A dissolution that can be resolved
 * goes first, then the last change that still leaves an office, then the founding. Dates that
 * cannot be resolved are passed over and not reported here.
 */
export function chooseChartDay(
  faction: FrontMatter,
  timeline: OrganisationTimeline,
  calendar: CalendarDefinition,
): ChartDay {
  const dissolved = resolveDateValue(faction["dissolved"], calendar);
  if (dissolved.state === "resolved") return { source: "dissolved", day: dissolved.maxDays };
  // A boundary may be the day on which the last office is gone. Such a day would give an empty
  // chart, so the search from the end goes on to one where an office stands.
  const hasOffices = (day: number) => organisationOnDay(timeline, day).roles.length > 0;
  const lastBoundary = timeline.changeBoundaryDays.findLast(hasOffices);
  if (lastBoundary !== undefined) return { source: "organisation-boundary", day: lastBoundary };
  const founded = resolveDateValue(faction["founded"], calendar);
  if (founded.state === "resolved") return { source: "founded", day: founded.maxDays };
  // Reached when neither a date nor a boundary decided. If offices stand on an arbitrary day, that
  // day will do; if not, the caller gets no day and has to show the structure without one.
  return hasOffices(SOME_DAY) ? { source: "date-invariant", day: SOME_DAY } : { source: "unresolved" };
}

/**
 * From the faction's founding to its dissolution; where one is not given, the first or last day that an office or a
 * tenure names. Dates that contradict each other give way to those days altogether.
 */
export function factionSpan(faction: FrontMatter, timeline: OrganisationTimeline): DayWindow {
  // Tenure windows count too, so a holder's dates can widen the span beyond those of the offices.
  const windows = [...timeline.roleWindows, ...[...timeline.tenureWindowsByRole.values()].flat()];
  const days = windows.flatMap(({ startDay, endDay }) => [startDay, endDay]).filter((day) => day !== null);
  // The comparison must be numeric: the default sort compares text and would put 1000 before 200.
  days.sort((a, b) => a - b);
  // One office without an end day leaves the end of the span open, whatever later days are known.
  // A tenure without an end does not.
  const isOver = windows.length > 0 && timeline.roleWindows.every(({ endDay }) => endDay !== null);
  const own = { startDay: days[0] ?? null, endDay: isOver ? (days.at(-1) ?? null) : null };
  const given = organisationWindow(faction["founded"], faction["dissolved"], timeline.calendar);
  // Each side falls back separately: founded in 500 with an open office from 600 gives 500 and no
  // end.
  const [startDay, endDay] = [given.startDay ?? own.startDay, given.endDay ?? own.endDay];
  // Mixing the two sources can turn the span round. Founded in 700, with no dissolution and an
  // office from 600 to 610, would give 700 to 610; the office days 600 to 610 are then used for
  // both ends.
  return startDay !== null && endDay !== null && startDay > endDay ? own : { startDay, endDay };
}

// ---- The offices of a day --------------------------------------------------------------------------------------

export interface Occupant {
  tenure: FactionTenure;
  /**
   * Null when the tenure's character text holds no link; the office still counts as held.
   */
  characterId: string | null;
}

/**
 * An office as the chart needs it. When parentId is set, that office is part of the same
 * projection, so an edge can be drawn to it.
 */
export interface ProjectedOffice {
  id: string;
  office: FactionRole;
  occupants: Occupant[];
  vacant: boolean;
  /** The office it is drawn under. */
  parentId: string | null;
  /** The office it reports to exists, but not on this day. */
  parentInactive: boolean;
  /**
   * What the office itself names as its superior, kept even while parentId is null because that
   * superior is not there on the day.
   */
  configuredParentId: string | null;
}

export type AttentionKind =
  | "missing-parent"
  | "cycle"
  | "duplicate-role-id"
  | "unresolved-role-date"
  | "unresolved-tenure-date"
  | "orphan-tenure";

/**
 * One problem for the user to mend, with wording ready to be shown.
 */
export interface AttentionRecord {
  kind: AttentionKind;
  /** Records that were written by hand, without an id, share theirs. */
  key: string;
  /**
   * The id of an office or of a tenure, depending on the kind.
   */
  subjectId: string;
  subject: string;
  detail: string;
  characterId?: string;
}

export interface OfficeProjection {
  offices: ProjectedOffice[];
  /** Offices that cannot be drawn. */
  excludedIds: ReadonlySet<string>;
  attention: AttentionRecord[];
}

/**
 * Takes the offices of one day, leaves out those whose reporting line is broken, and connects the
 * rest. Holders come from the given day, while reporting lines are checked against the offices of
 * the whole timeline.
 */
export function projectOffices(
  timeline: OrganisationTimeline,
  organisation: OrganisationOnDay,
): OfficeProjection {
  const today = new Map(organisation.roles.map((onDay) => [onDay.role.id, onDay]));
  // Checking against the whole timeline tells a superior that is merely inactive today from one
  // that does not exist. The first makes its subordinate a top office; the second excludes it.
  const broken = brokenReportingLines(timeline, [...today.keys()]);
  const offices: ProjectedOffice[] = [];
  for (const [id, { role, occupants }] of today) {
    // If a superior is broken, so are the offices under it, because their lines run through it. An
    // office that is kept therefore never has an excluded one as its parent.
    if (broken.has(id)) continue;
    offices.push({
      ...drawnUnder(role, (parentId) => today.has(parentId)),
      occupants: occupants.map((tenure) => ({ tenure, characterId: wikiLinkTarget(tenure.character) })),
      vacant: occupants.length === 0,
    });
  }
  // Broken lines are reported for this day's offices, but duplicates, unresolved dates and orphan
  // tenures for the whole timeline.
  return { offices, excludedIds: new Set(broken.keys()), attention: attentionOf(timeline, broken) };
}

/** The offices alone, where no day can be told. */
export function projectStructure(timeline: OrganisationTimeline): OfficeProjection {
  const broken = brokenReportingLines(timeline, [...timeline.rolesById.keys()]);
  // Sorted explicitly, as there is no day whose order could be taken over. The superior can be
  // taken as drawn without a check, because offices with a missing one have just been filtered
  // out. All count as vacant, since holders depend on a day.
  const offices = [...timeline.rolesById.values()]
    .filter(({ id }) => !broken.has(id))
    .toSorted(compareRoles)
    .map((role) => ({ ...drawnUnder(role, () => true), occupants: [], vacant: true }));
  return { offices, excludedIds: new Set(broken.keys()), attention: [] };
}

function drawnUnder(office: FactionRole, isDrawn: (parentId: string) => boolean) {
  // An empty parent id means a top office, the same as none at all.
  const configuredParentId = textOrEmpty(office.parent_role_id) || null;
  const parentId = configuredParentId !== null && isDrawn(configuredParentId) ? configuredParentId : null;
  return {
    id: office.id,
    office,
    configuredParentId,
    parentId,
    parentInactive: configuredParentId !== null && parentId === null,
  };
}

/** The offices whose reporting line leads to no top. */
export function brokenReportingLines(
  { rolesById }: Pick<OrganisationTimeline, "rolesById">,
  ids: readonly string[],
): Map<string, "missing-parent" | "cycle"> {
  // Maps each broken office to its reason. Offices that reach a top are absent, so has() is the
  // test for exclusion.
  const broken = new Map<string, "missing-parent" | "cycle">();
  for (const id of ids) {
    const passed = new Set<string>();
    // The walk begins at the office itself. For c under d under c it passes c and d, meets c again
    // and records a cycle. For e under b under gone it reaches gone, which is unknown, and records
    // missing-parent for e although its direct superior exists.
    let above: string = id;
    while (above !== "") {
      // The result goes to the office where the walk began, so one that merely reports into a loop
      // is marked as a cycle too.
      if (passed.has(above)) broken.set(id, "cycle");
      else if (!rolesById.has(above)) broken.set(id, "missing-parent");
      // Without this break a loop would be walked for ever.
      if (broken.has(id)) break;
      passed.add(above);
      // A top office has no superior, which gives an empty text and ends the walk without a
      // record.
      above = textOrEmpty(rolesById.get(above)?.parent_role_id);
    }
  }
  return broken;
}

function attentionOf(
  timeline: OrganisationTimeline,
  broken: ReadonlyMap<string, "missing-parent" | "cycle">,
): AttentionRecord[] {
  // A blank title is treated like a missing one, so the user sees the id or the given wording
  // instead.
  const titleOf = (id: string, otherwise: string) => timeline.rolesById.get(id)?.title.trim() || otherwise;
  const reportingLines = [...broken].map(([id, kind]): AttentionRecord => ({
    kind,
    key: `${kind}:${id}`,
    subjectId: id,
    subject: titleOf(id, id),
    detail:
      kind === "cycle"
        ? "its reporting line loops back on itself, so it is not drawn on the chart"
        : "reports to an office that is not in this faction, so it is not drawn on the chart",
  }));
  // An id that was repeated more than once is still reported a single time.
  const duplicates = [...new Set(timeline.duplicateRoleIds)].map((id): AttentionRecord => ({
    kind: "duplicate-role-id",
    key: `duplicate:${id}`,
    subjectId: id,
    subject: titleOf(id, id),
    detail: "two offices share the same record, so only the first is shown",
  }));
  const unresolved = timeline.unresolved.map((date) => unresolvedDate(date, titleOf));
  const orphans = timeline.orphanTenures.map((tenure): AttentionRecord => ({
    kind: "orphan-tenure",
    key: `orphan:${tenure.id}`,
    subjectId: tenure.id,
    ...holderOf(tenure.character),
    detail: "holds an office that no longer exists in this faction",
  }));
  // This is also the order in which the user sees them: reporting lines, duplicates, dates,
  // orphans.
  return [...reportingLines, ...duplicates, ...unresolved, ...orphans];
}

const DATE_FIELDS = { active_from: "Active from", active_to: "Active to", start: "Start", end: "End" };

/**
 * An unresolved date belongs to an office or to a tenure. An office is named by its title; a
 * tenure is named by its holder, and the field is part of the key because one record can have two
 * bad dates.
 */
function unresolvedDate(
  date: UnresolvedOrganisationDate,
  titleOf: (id: string, otherwise: string) => string,
): AttentionRecord {
  return {
    kind: `unresolved-${date.kind}-date`,
    key: `unresolved:${date.kind}:${date.id}:${date.field}`,
    subjectId: date.id,
    ...(date.kind === "role" ? { subject: titleOf(date.id, "An office") } : holderOf(date.character)),
    detail: `${DATE_FIELDS[date.field]} “${date.raw}” could not be placed on the timeline`,
  };
}

/**
 * With a link the id is given as well, so that the interface can look up a proper name. Without
 * one the general wording is used in place of the raw text.
 */
function holderOf(character: string): { subject: string; characterId?: string } {
  const characterId = wikiLinkTarget(character);
  return characterId === null ? { subject: "A holder" } : { subject: characterId, characterId };
}

// ---- The chart -------------------------------------------------------------------------------------------------

export interface OfficeFilter {
  /** "all", or the id of the office whose branch alone is shown. */
  branch: string;
  /**
   * Matches a part of the title without regard to case or outer spaces; empty matches every title.
   */
  title: string;
  occupancy: "all" | "occupied" | "vacant";
}

/**
 * Serves both as the initial filter and as the measure of what keptOfficeFilter leaves out.
 * Changing a value here changes the meaning of layouts in which that field was not kept.
 */
export const NO_OFFICE_FILTER: OfficeFilter = { branch: "all", title: "", occupancy: "all" };

/** How a tree's layout keeps the filter: only what was chosen. */
export function keptOfficeFilter(filter: OfficeFilter): TreeFilters {
  const chosen = Object.entries({ ...filter }).filter(
    ([key, value]) => value !== NO_OFFICE_FILTER[key as keyof OfficeFilter],
  );
  // Each value goes into a list of one. Branch all, title cl and occupancy vacant become { title:
  // ["cl"], occupancy: ["vacant"] }.
  return Object.fromEntries(chosen.map(([key, value]) => [key, [value]]));
}

/** A branch that is not in the chart any more would leave nothing of it. */
export function officeFilterOf(kept: TreeFilters, offices: readonly ProjectedOffice[]): OfficeFilter {
  // The reverse of keptOfficeFilter: the first value of each list is read, and a missing list
  // leaves undefined.
  const [branch, title, occupancy] = [kept["branch"]?.[0], kept["title"]?.[0], kept["occupancy"]?.[0]];
  // Kept values are checked before use. A branch has to be among the given offices, which also
  // proves that it is not undefined, and an unknown occupancy becomes all.
  return {
    branch: offices.some(({ id }) => id === branch) ? branch! : NO_OFFICE_FILTER.branch,
    title: title ?? NO_OFFICE_FILTER.title,
    occupancy: occupancy === "occupied" || occupancy === "vacant" ? occupancy : NO_OFFICE_FILTER.occupancy,
  };
}

/** The offices that match, and those above them for context. */
export function filterOffices(offices: readonly ProjectedOffice[], filter: OfficeFilter): ProjectedOffice[] {
  const byId = new Map(offices.map((office) => [office.id, office]));
  // Gives the ids from an office up to its top, itself first: clerk, mid, top. The check for
  // repeats makes it end even if the offices given should form a loop.
  const lineUp = ({ id }: ProjectedOffice): string[] => {
    const line: string[] = [];
    for (let at: string | null = id; at !== null && !line.includes(at); at = byId.get(at)?.parentId ?? null) {
      line.push(at);
    }
    return line;
  };
  const title = filter.title.trim().toLowerCase();
  const shown = new Set<string>();
  for (const office of offices) {
    if (!office.office.title.toLowerCase().includes(title)) continue;
    // Skips vacant offices when held ones are wanted, and the reverse; with all, neither side
    // applies.
    if (filter.occupancy === "occupied" ? office.vacant : filter.occupancy === "vacant" && !office.vacant) {
      continue;
    }
    const line = lineUp(office);
    // The line includes the office itself, so the head of the chosen branch passes as well as
    // those below it.
    if (filter.branch !== "all" && !line.includes(filter.branch)) continue;
    // Superiors are added without being tested, so a held office may appear under a vacant one
    // when only held offices were asked for.
    for (const id of line) shown.add(id);
  }
  // Filtering the original list keeps its order, whatever order the ids were found in.
  return offices.filter(({ id }) => shown.has(id));
}
