/** Turns the rows of a spreadsheet into entries that wait to be written. */
import { slugify } from "../../../common/new-ids.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import type { IdOfEntryNamed } from "../../entries/field-kinds.ts";
import { isForEntriesOf, valueFromText } from "../../entries/field-values.ts";
import { freeStubId, STUB_BODY } from "../../store/entry-index.ts";
import { normaliseName } from "../../store/rules/naming/naming-issues.ts";
import type { ParsedTable } from "./parsed-table.ts";

export interface ColumnMapping {
  /** The entry type of all rows. */
  type: string;
  /** The column that holds each entry's name. */
  nameColumn: string;
  /** The column that fills a field, by field id. */
  fieldColumns: ReadonlyMap<string, string>;
  fields: readonly SchemaFieldDef[];
  /** Whether an entry has the id already. */
  isExistingId: (id: string) => boolean;
  idOfEntryNamed?: IdOfEntryNamed;
  /** What the field keeps of a text that means something in this world, such as a year, which has its era there. */
  termOfWorld?: (text: string, field: SchemaFieldDef) => string | undefined;
}

export interface StubEntry {
  type: string;
  base: { id: string; name: string; needs_followup: true; [field: string]: unknown };
  body: string;
}

export function csvRowsToStubs(rows: ParsedTable["rows"], mapping: ColumnMapping): StubEntry[] {
  const given = new Set<string>();
  const isTaken = (id: string) => given.has(id) || mapping.isExistingId(id);
  const named = rows.flatMap((row) => {
    const name = cellOf(row, mapping.nameColumn).trim();
    if (name === "") {
      console.warn("csv-to-stubs: skipping a row with no name");
      return [];
    }
    const id = freeStubId(slugify(name), isTaken);
    given.add(id);
    return { row, name, id };
  });
  // A parent or a neighbour is often a row of the same table. Of two rows with one name, the first is meant.
  const idInTable = new Map(named.toReversed().map(({ name, id }) => [normaliseName(name), id]));
  return named.map(({ row, name, id }) => {
    const idOfEntryNamed: IdOfEntryNamed = (wanted, field) => {
      const inTable = isForEntriesOf(mapping.type, field) ? idInTable.get(normaliseName(wanted)) : undefined;
      // A town may lie in a land of the same name.
      return inTable === undefined || inTable === id ? mapping.idOfEntryNamed?.(wanted, field) : inTable;
    };
    const fields = mapping.fields.flatMap((field) => {
      const column = mapping.fieldColumns.get(field.id);
      if (column === undefined) return [];
      const cell = cellOf(row, column);
      const value = mapping.termOfWorld?.(cell, field) ?? valueFromText(field, cell, idOfEntryNamed);
      return value === undefined ? [] : [[field.id, value] as const];
    });
    const base = { ...Object.fromEntries(fields), id, name, needs_followup: true as const };
    return { type: mapping.type, base, body: STUB_BODY };
  });
}

const cellOf = (row: ParsedTable["rows"][number], column: string): string =>
  (Object.hasOwn(row, column) && row[column]) || "";
