/** Which column of a spreadsheet fills which field. */
import type { Schema } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { isValueField } from "../../entries/field-values.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import type { ParsedTable } from "./parsed-table.ts";

export interface ColumnMatches {
  type: string;
  nameColumn: string;
  fieldColumns: ReadonlyMap<string, string>;
}

const SAMPLE_ROWS = 5;

/** Columns that are called as a field is go to that field. */
export function matchColumnsByName(schema: Schema, columns: readonly string[]): ColumnMatches {
  // With no column called name or title, the first one holds the names. This needs at least one
  // column, which `parseCsvText` ensures by refusing a table without any.
  const nameColumn =
    columns.find((column) => ["name", "title"].includes(foldForSearch(column))) ?? columns[0]!;
  const fieldColumns = new Map<string, string>();
  for (const field of schema.fields.filter(isValueField)) {
    // A field answers to its name and to its id with spaces: `date_start`, named "Start", takes a
    // column called "Start" or "date start".
    const names = [foldForSearch(field.name), foldForSearch(field.id.replaceAll("_", " "))];
    // The name column is never given to a field as well. Two fields with the same name may share a
    // column, since a column that is taken is not ruled out.
    const column = columns.find((one) => one !== nameColumn && names.includes(foldForSearch(one)));
    if (column !== undefined) fieldColumns.set(field.id, column);
  }
  return { type: schema.id, nameColumn, fieldColumns };
}

/** What the AI helper is asked. */
export function matchingRequest({ columns, rows }: ParsedTable, schemas: readonly Schema[]) {
  return {
    columns,
    sampleRows: rows.slice(0, SAMPLE_ROWS),
    candidateTypes: schemas.map((schema) => ({
      id: schema.id,
      name: schema.name,
      fields: schema.fields.filter(isValueField).map(({ id, name, type }) => ({ id, name, type })),
    })),
  };
}

export type MatchingAnswer =
  | {
      ok: true;
      matches: Partial<ColumnMatches>;
      /** In the helper's own words, or empty. */
      reasoning: string;
    }
  | { ok: false; errorKind: string };

/** Reads the helper's answer; what it names that is not there is left out. */
export function readMatchingAnswer(
  answer: unknown,
  { columns }: ParsedTable,
  schemas: readonly Schema[],
): MatchingAnswer {
  // An answer that is no mapping leaves all three undefined, so it ends as `broker-failed` below.
  const { ok, proposal, error } = isMapping(answer) ? answer : {};
  if (ok !== true || !isMapping(proposal)) {
    const kind = isMapping(error) ? error["kind"] : undefined;
    return { ok: false, errorKind: typeof kind === "string" ? kind : "broker-failed" };
  }
  // A type that is null or unknown finds no schema. Then no pair counts as a field either, and the
  // result has neither `type` nor `fieldColumns`.
  const schema = schemas.find(({ id }) => id === proposal["type"]);
  // The column must be spelled exactly as in the table. It may be the empty string, as a column
  // without a header is, so the checks below compare with undefined and not for truth.
  const nameColumn = columns.find((column) => column === proposal["nameColumn"]);
  const proposed = isMapping(proposal["fieldColumns"]) ? Object.entries(proposal["fieldColumns"]) : [];
  const fieldColumns = proposed.flatMap(([id, value]) => {
    const column = columns.find((one) => one === value);
    const isField = schema?.fields.some((field) => field.id === id && isValueField(field));
    return isField && column !== undefined ? [[id, column] as const] : [];
  });
  const { reasoning } = proposal;
  // An answer of which nothing could be used is still `ok`, with empty matches. Keys that were not
  // recognised are absent, not set to undefined.
  return {
    ok: true,
    reasoning: typeof reasoning === "string" ? reasoning.trim() : "",
    matches: {
      ...(schema && { type: schema.id, fieldColumns: new Map(fieldColumns) }),
      ...(nameColumn !== undefined && { nameColumn }),
    },
  };
}
