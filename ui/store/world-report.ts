/**
 * What the window knows of a world beside its rows: the findings of the rules, the links back, the count of files
 * that could not be parsed. All of it follows from the rows, and is made anew, when first asked for, after every save.
 */
import { dequal } from "dequal";

import type { CalendarDefinition } from "../../common/calendars.ts";
import { addTo } from "../../common/groups.ts";
import type { EnumList } from "../../common/one-file.ts";
import type { RelationshipEdge } from "../../common/relationships.ts";
import type { Schema } from "../../common/schemas.ts";
import { computeBacklinks, outgoingLinksOf } from "./backlinks.ts";
import { useCalendarsStore } from "./calendars-store.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { duplicateObjectUids, useIdentityReportStore } from "./identity-report.ts";
import { lazyMap } from "./lazy-map.ts";
import { fileIdOf, type LoadedEntry } from "./loaded-entry.ts";
import { useRelationshipEdgesStore } from "./relationship-edges-store.ts";
import { useRelationshipTypesStore } from "./relationship-types-store.ts";
import { classContextOf } from "./rules/classes/class-data.ts";
import {
  findDeceasedCurrentOwners,
  findFactionMembershipMismatches,
  findOneSidedLinks,
  findParentCultureLoops,
  findParentPlaceLoops,
  findParentSpeciesLoops,
  groupEntriesByKind,
} from "./rules/cross-checks.ts";
import type { EntryWarning } from "./rules/entry-warning.ts";
import { validateEntry, type EntryValidationOptions } from "./rules/validate-entry.ts";
import { useSchemasStore } from "./schemas-store.ts";
import { useVariablesStore, type Variable } from "./variables-store.ts";
import type { DerivedWorldState } from "./world-state.ts";

export interface WorldReport {
  /** Only entries with findings are listed. */
  warningsByEntryId: ReadonlyMap<string, readonly EntryWarning[]>;
}

/** What the rules know beside the entries. A part that is absent has not been read yet, and its rules wait for it. */
export interface ReferenceData {
  schemas?: readonly Schema[];
  enumLists?: readonly EnumList[];
  calendar?: CalendarDefinition;
  eventTypes?: readonly { id: string }[];
  variables?: readonly Variable[];
  relationshipTypes?: readonly { id: string }[];
  relationshipEdges?: readonly RelationshipEdge[];
  duplicateObjectUids?: ReadonlySet<string>;
}

/** The state that every landed save puts back. */
export function deriveWorldState(rows: readonly LoadedEntry[]): DerivedWorldState {
  return worldStateOf(rows.toSorted(byPath), currentReferenceData());
}

/** For rows that are sorted by their paths already, as the core sends them. */
export function worldStateOf(
  entries: readonly LoadedEntry[],
  references: ReferenceData = {},
): DerivedWorldState {
  let parseErrorCount = 0;
  for (const row of entries) parseErrorCount += row.parseErrors.length;
  // No card waits for the findings or the links back.
  const report = {
    warningsByEntryId: lazyMap(() => buildWorldReport(entries, references).warningsByEntryId),
  };
  referencesOf.set(report, references);
  return { entries, report, parseErrorCount, backlinks: lazyMap(() => computeBacklinks(entries)) };
}

/** What each report was made with. */
const referencesOf = new WeakMap<WorldReport, ReferenceData>();

/** Whether entries are checked against something else by now than when the report was made. */
export function isReportOutdated(report: WorldReport): boolean {
  const then = referencesOf.get(report);
  const now = currentReferenceData();
  // What was only read again is there as new objects.
  return then !== undefined && !isShallowEqual(then, now) && !dequal(then, now);
}

/** A frame of the screen lasts twice as long. */
const LONGEST_STEP_MS = 8;

/**
 * Reads the links of all rows and checks them, with pauses in which the window can draw and hear its keys. What
 * follows from the rows is then put together at once. Stops when it is no longer wanted.
 */
export async function prepareRows(
  rows: readonly LoadedEntry[],
  references: ReferenceData,
  isWanted: () => boolean,
): Promise<void> {
  const surroundings = surroundingsOf(rows, references);
  let stepEnds = performance.now() + LONGEST_STEP_MS;
  for (const row of rows) {
    outgoingLinksOf(row);
    checkRow(row, surroundings);
    if (performance.now() < stepEnds) continue;
    await pause();
    if (!isWanted()) return;
    stepEnds = performance.now() + LONGEST_STEP_MS;
  }
}

/** Quicker than a timer where the page can do it. */
function pause(): Promise<void> {
  const { scheduler } = globalThis as { scheduler?: { yield?(): Promise<void> } };
  return scheduler?.yield?.() ?? new Promise((resolve) => setTimeout(resolve));
}

const { compare: comparePaths } = new Intl.Collator();

function byPath(one: LoadedEntry, other: LoadedEntry): number {
  return comparePaths(one.relativePath, other.relativePath);
}

export function currentReferenceData(): ReferenceData {
  const schemas = useSchemasStore.getState();
  const enumLists = useEnumListsStore.getState();
  const eventTypes = useEventTypesStore.getState();
  const variables = useVariablesStore.getState();
  const relationshipTypes = useRelationshipTypesStore.getState();
  const relationshipEdges = useRelationshipEdgesStore.getState();
  const calendar = useCalendarsStore.getState().activeCalendar();
  return {
    ...(schemas.status === "ready" && { schemas: schemas.schemas }),
    ...(enumLists.status === "ready" && { enumLists: enumLists.lists }),
    ...(eventTypes.status === "ready" && { eventTypes: eventTypes.types }),
    ...(variables.status === "ready" && { variables: variables.variables }),
    ...(relationshipTypes.status === "ready" && { relationshipTypes: relationshipTypes.types }),
    ...(relationshipEdges.status === "ready" && { relationshipEdges: relationshipEdges.edges }),
    ...(calendar && { calendar }),
    duplicateObjectUids: duplicateObjectUids(useIdentityReportStore.getState().report),
  };
}

// ---- The findings --------------------------------------------------------------------------------------------

export function buildWorldReport(rows: readonly LoadedEntry[], references: ReferenceData): WorldReport {
  const warningsByEntryId = new Map<string, EntryWarning[]>();
  const file = (finding: EntryWarning): void => addTo(warningsByEntryId, finding.entryId, finding);
  const surroundings = surroundingsOf(rows, references);
  for (const row of rows) checkRow(row, surroundings).forEach(file);
  for (const finding of crossEntryFindings(rows)) file(finding);
  for (const finding of relationshipFindings(surroundings)) file(finding);
  return { warningsByEntryId };
}

function crossEntryFindings(rows: readonly LoadedEntry[]): EntryWarning[] {
  const groups = groupEntriesByKind(rows.map((row) => row.entry));
  return [
    findParentPlaceLoops,
    findParentSpeciesLoops,
    findParentCultureLoops,
    findFactionMembershipMismatches,
    findDeceasedCurrentOwners,
    findOneSidedLinks,
  ].flatMap((find) => find(groups));
}

function relationshipFindings({ references, idToType }: Surroundings): EntryWarning[] {
  const { relationshipEdges = [], relationshipTypes } = references;
  if (!relationshipTypes) return [];
  const known = new Set(relationshipTypes.map((type) => type.id));
  return relationshipEdges.flatMap((edge): EntryWarning[] => {
    const entryType = idToType.get(edge.from_entry_id);
    if (entryType === undefined || known.has(edge.type)) return [];
    return [
      {
        entryId: edge.from_entry_id,
        entryType,
        field: "relationships",
        message: `The relationship with [[${edge.to_entry_id}]] is of the kind "${edge.type}", which this world does not have.`,
        severity: "warning",
        rule: "relationship-type-unknown",
      },
    ];
  });
}

// ---- One entry, checked once ---------------------------------------------------------------------------------

/** All that the findings of one entry can depend on outside it. The same object as long as none of it changed. */
interface Surroundings {
  references: ReferenceData;
  options: EntryValidationOptions;
  schemas: ReadonlyMap<string, Schema>;
  idToType: ReadonlyMap<string, string>;
  /** The rows that these surroundings were made from. */
  rows: readonly LoadedEntry[];
}

interface CheckedRow {
  surroundings: Surroundings;
  findings: readonly EntryWarning[];
}

const checkedRows = new WeakMap<LoadedEntry, CheckedRow>();
let latestSurroundings: Surroundings | undefined;

/**
 * A save changes a few rows of thousands. The others keep their findings unless something they depend on is another
 * one now, so that saving in a large world does not hold the window up.
 */
function checkRow(row: LoadedEntry, surroundings: Surroundings): readonly EntryWarning[] {
  const known = checkedRows.get(row);
  if (known && isStillValid(row, known, surroundings)) {
    known.surroundings = surroundings;
    return known.findings;
  }
  const { options, schemas, references } = surroundings;
  const schema = schemas.get(row.type);
  const findings = validateEntry(row.entry, {
    ...options,
    filenameId: fileIdOf(row),
    body: row.body,
    ...(schema && { schema }),
  });
  const uid = row.entry["object_uid"];
  if (typeof uid === "string" && references.duplicateObjectUids?.has(uid))
    findings.push(duplicateFinding(row));
  checkedRows.set(row, { surroundings, findings });
  return findings;
}

function isStillValid(row: LoadedEntry, known: CheckedRow, now: Surroundings): boolean {
  if (known.surroundings === now) return true;
  if (known.surroundings.references !== now.references) return false;
  // What a class gives comes from the texts of other entries, not only from their being there.
  if (Array.isArray(row.entry["classes"]) && row.entry["classes"].length > 0) return false;
  const before = known.surroundings.idToType;
  const { inFrontmatter, inBody } = outgoingLinksOf(row);
  return [inFrontmatter, inBody].every((ids) => ids.every((id) => now.idToType.get(id) === before.get(id)));
}

function duplicateFinding(row: LoadedEntry): EntryWarning {
  return {
    entryId: row.entry.id,
    entryType: row.type,
    field: "object_uid",
    message: "Another file of this world has the same identity as this entry.",
    severity: "warning",
    rule: "object-uid-duplicate",
  };
}

function surroundingsOf(rows: readonly LoadedEntry[], given: ReferenceData): Surroundings {
  const before = latestSurroundings;
  const references = before && isShallowEqual(before.references, given) ? before.references : given;
  if (before?.references === references && hasSameOutline(before.rows, rows)) return before;

  const idToType = new Map<string, string>();
  for (const { entry, type } of rows) if (!idToType.has(entry.id)) idToType.set(entry.id, type);
  const { calendar, eventTypes, variables, enumLists, schemas = [] } = references;
  latestSurroundings = {
    references,
    rows,
    idToType,
    schemas: new Map(schemas.map((schema) => [schema.id, schema])),
    options: {
      knownIds: new Set(idToType.keys()),
      idToType,
      ...(calendar && { calendar }),
      ...(eventTypes && { eventTypeIds: new Set(eventTypes.map((type) => type.id)) }),
      ...(variables && { variables: new Map(variables.map((variable) => [variable.name, variable])) }),
      ...(enumLists && { classContext: classContextOf(rows, enumLists) }),
    },
  };
  return latestSurroundings;
}

/** Whether the rows still have the same ids, types and names, and the classes among them the same contents. */
function hasSameOutline(before: readonly LoadedEntry[], after: readonly LoadedEntry[]): boolean {
  if (before === after) return true;
  if (before.length !== after.length) return false;
  return before.every((row, index) => {
    const other = after[index]!;
    if (row === other) return true;
    const isSameEntry = row.entry.id === other.entry.id && row.type === other.type;
    return isSameEntry && row.entry.name === other.entry.name && row.type !== "class";
  });
}

function isShallowEqual(one: ReferenceData, other: ReferenceData): boolean {
  const keys = new Set([...Object.keys(one), ...Object.keys(other)]) as Set<keyof ReferenceData>;
  return [...keys].every((key) => one[key] === other[key]);
}
