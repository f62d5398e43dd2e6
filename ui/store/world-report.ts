/**
 * What the window knows of a world beside its rows: the findings of the rules, the links back, the count of files
 * that could not be parsed. All of it follows from the rows, and is made anew, when first asked for, after every save.
 */
import { dequal } from "dequal";

import type { CalendarDefinition } from "../../common/calendars.ts";
import { groupBy } from "../../common/groups.ts";
import type { EnumList } from "../../common/one-file.ts";
import type { RelationshipEdge } from "../../common/relationships.ts";
import type { Schema } from "../../common/schemas.ts";
import { listOrNone } from "../../common/unknown-values.ts";
import { computeBacklinks, outgoingLinksOf } from "./backlinks.ts";
import { useCalendarsStore } from "./calendars-store.ts";
import { entryIndexOf } from "./entry-index.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { duplicateObjectUids, useIdentityReportStore } from "./identity-report.ts";
import { lazyMap } from "./lazy-map.ts";
import { fileIdOf, type LoadedEntry } from "./loaded-entry.ts";
import { useMissingFilesStore } from "./missing-files.ts";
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
  saysTheSame,
  warn,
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
  missingFiles?: ReadonlyMap<string, string>;
}

/** The state that every landed save puts back. */
export function deriveWorldState(rows: readonly LoadedEntry[]): DerivedWorldState {
  // Sorting takes long, and most saves leave every file in its place.
  const before = latestSurroundings?.rows;
  const isSorted =
    before?.length === rows.length &&
    rows.every(({ relativePath }, index) => relativePath === before[index]!.relativePath);
  return worldStateOf(isSorted ? rows : rows.toSorted(byPath), currentReferenceData());
}

/** For rows that are sorted by their paths already, as the core sends them. */
export function worldStateOf(
  entries: readonly LoadedEntry[],
  references: ReferenceData = {},
): DerivedWorldState {
  let parseErrorCount = 0;
  for (const row of entries) parseErrorCount += row.parseErrors.length;
  // No card waits for the findings or the links back.
  const report = buildWorldReport(entries, references);
  referencesOf.set(report, references);
  return { entries, report, parseErrorCount, backlinks: computeBacklinks(entries) };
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

/** Reads the links of all rows and checks them. What follows from the rows is then put together at once. */
export function* prepareRows(rows: readonly LoadedEntry[], references: ReferenceData): Generator<void, void> {
  const surroundings = surroundingsOf(rows, references);
  for (const row of rows) {
    outgoingLinksOf(row);
    checkRow(row, surroundings);
    yield;
  }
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
    missingFiles: useMissingFilesStore.getState().missing,
  };
}

// ---- The findings --------------------------------------------------------------------------------------------

/** Those of one entry are there at once, also in a large world that has just been saved. */
function buildWorldReport(rows: readonly LoadedEntry[], references: ReferenceData): WorldReport {
  // Only what entries say together has to be worked out for all of them.
  const together = lazyMap(() => {
    // What nobody can read in such a file may stand there all the same.
    const unreadable = new Set(rows.flatMap((row) => (row.parseErrors.length > 0 ? row.entry.id : [])));
    const findings = [
      ...crossEntryFindings(rows).filter(({ entryId }) => !unreadable.has(entryId)),
      ...relationshipFindings(surroundingsOf(rows, references)),
    ];
    return groupBy(findings, ({ entryId }) => entryId);
  });
  const findingsOf = (id: string): readonly EntryWarning[] => {
    const surroundings = surroundingsOf(rows, references);
    const own = entryIndexOf(rows).byId.get(id) ?? [];
    return [...own.flatMap((row) => checkRow(row, surroundings)), ...(together.get(id) ?? [])];
  };
  const known = new Map<string, readonly EntryWarning[]>();
  const get = (id: string) => {
    const findings = known.get(id) ?? findingsOf(id);
    known.set(id, findings);
    return findings.length > 0 ? findings : undefined;
  };
  const all = lazyMap(() => {
    const ids = [...entryIndexOf(rows).byId.keys()];
    return new Map(
      ids.flatMap((id) => {
        const findings = get(id);
        return findings ? [[id, findings]] : [];
      }),
    );
  });
  return { warningsByEntryId: Object.assign(all, { get }) };
}

let latestCrossFindings: { rows: readonly LoadedEntry[]; findings: readonly EntryWarning[] } | undefined;

/** They come from the whole world, and few saves change any. */
function crossEntryFindings(rows: readonly LoadedEntry[]): readonly EntryWarning[] {
  const before = latestCrossFindings;
  const isKnown =
    before?.rows.length === rows.length &&
    rows.every(({ entry }, index) => saysTheSame(entry, before.rows[index]!.entry));
  latestCrossFindings = { rows, findings: isKnown ? before.findings : findAcross(rows) };
  return latestCrossFindings.findings;
}

function findAcross(rows: readonly LoadedEntry[]): EntryWarning[] {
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

function relationshipFindings({ references, typesOf }: Surroundings): EntryWarning[] {
  const { relationshipEdges = [], relationshipTypes } = references;
  if (!relationshipTypes) return [];
  const known = new Set(relationshipTypes.map((type) => type.id));
  return relationshipEdges.flatMap((edge): EntryWarning[] => {
    const entryType = typesOf(edge.from_entry_id)?.[0];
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
  typesOf: (id: string) => readonly string[] | undefined;
  /** The rows that these surroundings were made from. */
  rows: readonly LoadedEntry[];
  /** Tells these from others, without keeping a whole world in memory to compare with. */
  version: number;
}

interface CheckedRow {
  version: number;
  references: ReferenceData;
  /** Of the entries that it links to. */
  linkedTypes: readonly (string | undefined)[];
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
  if (known?.version === surroundings.version) return known.findings;
  const { options, schemas, references, typesOf, version } = surroundings;
  const { inFrontmatter, inBody } = outgoingLinksOf(row);
  const linkedTypes = [...inFrontmatter, ...inBody].map((id) => typesOf(id)?.join());
  if (
    known?.references === references &&
    // What a class gives comes from the texts of other entries, not only from their being there.
    listOrNone(row.entry["classes"]).length === 0 &&
    linkedTypes.every((type, place) => type === known.linkedTypes[place])
  ) {
    known.version = version;
    return known.findings;
  }
  const schema = schemas.get(row.type);
  const findings =
    row.parseErrors.length > 0
      ? [unreadableFinding(row)]
      : validateEntry(row.entry, {
          ...options,
          filenameId: fileIdOf(row),
          body: row.body,
          ...(schema && { schema }),
        });
  const uid = row.entry["object_uid"];
  if (typeof uid === "string" && references.duplicateObjectUids?.has(uid))
    findings.push(duplicateFinding(row));
  checkedRows.set(row, { version, references, linkedTypes, findings });
  return findings;
}

/** Of what such a file says, no rule can tell anything. */
const unreadableFinding = ({ entry }: LoadedEntry): EntryWarning =>
  warn(entry, "file", "unreadable-file", "Tavro cannot read this file. Nothing in it is lost.");

const duplicateFinding = ({ entry }: LoadedEntry): EntryWarning =>
  warn(
    entry,
    "object_uid",
    "object-uid-duplicate",
    "Another file of this world has the same identity as this entry.",
  );

function surroundingsOf(rows: readonly LoadedEntry[], given: ReferenceData): Surroundings {
  const before = latestSurroundings;
  const references = before && isShallowEqual(before.references, given) ? before.references : given;
  if (before?.references === references && hasSameOutline(before.rows, rows)) return before;

  const { byId } = entryIndexOf(rows);
  const typesOf = (id: string) => byId.get(id)?.map(({ type }) => type);
  const { calendar, eventTypes, variables, enumLists, missingFiles, schemas = [] } = references;
  latestSurroundings = {
    references,
    rows,
    typesOf,
    version: (before?.version ?? 0) + 1,
    schemas: new Map(schemas.map((schema) => [schema.id, schema])),
    options: {
      knownIds: byId,
      idToType: { get: typesOf },
      ...(calendar && { calendar }),
      ...(eventTypes && { eventTypeIds: new Set(eventTypes.map((type) => type.id)) }),
      ...(variables && { variables: new Map(variables.map((variable) => [variable.name, variable])) }),
      ...(enumLists && { classContext: classContextOf(rows, enumLists) }),
      ...(missingFiles && {
        doverodizRoot: "",
        joinPath: (_folder, path) => path,
        fileExistsSync: (path) => !missingFiles.has(path),
        lostPictures: missingFiles,
      }),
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
