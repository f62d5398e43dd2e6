/** The open world as the World Builder reads it. */
import type { FrontMatter } from "../../common/entries.ts";
import type { RelationshipEdge, RelationshipType } from "../../common/relationships.ts";
import type { Schema, SchemaFieldDef } from "../../common/schemas.ts";
import { showsNoMore } from "../../common/spoiler-levels.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import {
  hiddenFiles,
  isEntryHidden,
  shownEntry,
  shownEntryName,
  visibleEntries,
  type Reader,
  type ShownEntry,
} from "../store/rules/visible-entries.ts";
import type { EntryAddress, NamedEntry } from "./session/session.ts";

export interface SnapshotEntry extends NamedEntry {
  /** Hidden fields too, for a field that is hidden is not empty. Never to be shown or sent. */
  fields: FrontMatter;
  /** The entry as far as the reader chose to see it. */
  shown: () => ShownEntry;
}

export interface SnapshotSources {
  rows: readonly LoadedEntry[];
  schemas: readonly Schema[];
  relationshipTypes: readonly RelationshipType[];
  edges: readonly RelationshipEdge[];
  threshold: Reader["threshold"];
}

export type WorldBuilderSnapshot = ReturnType<typeof worldBuilderSnapshot>;

export const byName = (one: NamedEntry, other: NamedEntry): number =>
  one.name.localeCompare(other.name) || one.id.localeCompare(other.id);

export function worldBuilderSnapshot({
  rows,
  schemas,
  relationshipTypes,
  edges,
  threshold,
}: SnapshotSources) {
  const entries = visibleEntries(rows, threshold)
    .filter(({ parseErrors }) => parseErrors.length === 0)
    .map((row): SnapshotEntry => ({
      type: row.type,
      id: row.entry.id,
      name: row.entry.name || row.entry.id,
      fields: row.entry,
      shown: () => shownEntry(row, { entries: rows, threshold }),
    }));
  let hidesSomething: boolean | undefined;
  const byAddress = new Map(entries.map((entry) => [`${entry.type}/${entry.id}`, entry]));
  const types = new Map(schemas.map((schema) => [schema.id, schema]));
  return {
    /** Those that may be shown. */
    entries,
    /** All of them, to keep clear of. */
    rows,
    schemas,
    edges,
    threshold,
    hiddenFiles: hiddenFiles(rows, threshold),
    /** Whether a model that read under this filter may tell what the reader does not see. */
    mayHaveReadMore(filter: Reader["threshold"] | undefined): boolean {
      if (showsNoMore(filter, threshold)) return false;
      hidesSomething ??= rows.some((row) => !Object.is(shownEntry(row, { entries: rows, threshold }), row));
      return hidesSomething;
    },
    find: ({ type, id }: EntryAddress) => byAddress.get(`${type}/${id}`),
    nameOf: (id: string, type?: string) => shownEntryName(rows, id, threshold, type),
    /** Of an entry that has left the world, nobody can tell any more how secret it was. */
    isHidden({ type, id }: EntryAddress): boolean {
      const row = findEntryById(rows, id, type);
      return row ? isEntryHidden(row, threshold) : threshold !== "all";
    },
    fieldsOf: (type: string): readonly SchemaFieldDef[] => types.get(type)?.fields ?? [],
    typeLabel: (type: string) => types.get(type)?.name,
    relationshipType: (id: string) => relationshipTypes.find((type) => type.id === id),
    /** The entries that a relationship joins to this one, either way round, once for each type of relationship. */
    relatedTo(id: string): { entry: SnapshotEntry; type: string }[] {
      const found = new Map<string, { entry: SnapshotEntry; type: string }>();
      for (const { from_entry_id: from, to_entry_id: to, type } of edges) {
        const other = from === to ? undefined : from === id ? to : to === id ? from : undefined;
        const row = other === undefined ? undefined : findEntryById(rows, other);
        const entry = row && byAddress.get(`${row.type}/${row.entry.id}`);
        if (entry) found.set(`${other} ${type}`, { entry, type });
      }
      return [...found.values()].toSorted((one, other) => byName(one.entry, other.entry));
    },
  };
}
