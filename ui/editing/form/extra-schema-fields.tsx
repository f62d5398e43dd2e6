/*
 * Finds the fields in the world's schema that the surrounding editor does not cover, and draws
 * them with the shared field sections. Schemas and species come from stores, so a change in either
 * reaches the form by itself. The hook at the end works out which statistics a character takes
 * from its species, and the component passes the result on to the sections.
 */
import { useMemo } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { SchemaFieldSections } from "./field-sections.tsx";
import type { PatchKey } from "./field-slot.tsx";
import { speciesStatInheritance } from "./inherited-stats.ts";

export interface ExtraSchemaFieldsProps {
  entry: LoadedEntry;
  draft: FrontMatter;
  patchKey: PatchKey;
  /** The fields that the editor around it shows in its own way. */
  covered: ReadonlySet<string>;
  /** One message a field, by field id. */
  warnings: ReadonlyMap<string, string>;
}

/** For an editor made for one entry type: the fields that this world's version of the type has beyond the editor's own. */
export function ExtraSchemaFields({ entry, draft, patchKey, covered, warnings }: ExtraSchemaFieldsProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  const schema = schemaOf(schemas, entry.type);
  // Both dependencies are compared by identity. A caller that builds `covered` anew at each render
  // causes a new array here, and with it a new layout in `SchemaFieldSections`.
  const fields = useMemo(() => schema?.fields.filter(({ id }) => !covered.has(id)) ?? [], [schema, covered]);
  const types = useMemo(() => schemas.map(({ id }) => id), [schemas]);
  // Stands above the early return because hooks must run in the same order at every render.
  const inherited = useInheritedStats(entry.type, draft);
  if (!schema || fields.length === 0) return null;
  return (
    <SchemaFieldSections
      fields={fields}
      statGrids={schema.stat_grids}
      draft={draft}
      patchKey={patchKey}
      entryId={entry.entry.id}
      restTitle="Other fields"
      restDescription={`From this world's ${schema.name} schema`}
      warnings={warnings}
      allEntryTypes={types}
      inherited={inherited}
    />
  );
}

/**
 * Gives null for every type but characters. The draft is a dependency because the species it names
 * decides the result, so a newly chosen species counts before anything is saved.
 */
export function useInheritedStats(type: string, draft: FrontMatter) {
  const schemas = useSchemasStore((state) => state.schemas);
  const species = useShownEntries("species");
  return useMemo(() => {
    if (type !== "character") return null;
    return speciesStatInheritance(schemaOf(schemas, "character"), schemaOf(schemas, "species"), draft, (id) =>
      findEntryById(species, id, "species"),
    );
  }, [type, draft, schemas, species]);
}
