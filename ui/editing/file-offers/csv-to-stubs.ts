/** Turns the rows of a spreadsheet into entries that wait to be written. */
import type { ChoiceField, LinkField, LinkListField, SchemaFieldDef } from "../../../common/schemas.ts";
import { freeStubId, STUB_BODY } from "../../store/entry-index.ts";
import { slugify } from "../../store/entry-paths.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { optionLabel } from "../../widgets/labels.ts";
import { readNumber } from "../../widgets/typed-number.ts";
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
  /** The id of the entry that a cell calls by its name: it need not be the slug of the name. */
  idOfEntryNamed?: (name: string, field: LinkField | LinkListField) => string | undefined;
}

export interface StubEntry {
  type: string;
  base: { id: string; name: string; needs_followup: true; [field: string]: unknown };
  body: string;
}

export function csvRowsToStubs(rows: ParsedTable["rows"], mapping: ColumnMapping): StubEntry[] {
  const given = new Set<string>();
  const isTaken = (id: string) => given.has(id) || mapping.isExistingId(id);
  return rows.flatMap((row) => {
    const name = cellOf(row, mapping.nameColumn).trim();
    if (name === "") {
      console.warn("csv-to-stubs: skipping a row with no name");
      return [];
    }
    const id = freeStubId(slugify(name), isTaken);
    given.add(id);
    const fields = mapping.fields.flatMap((field) => {
      const column = mapping.fieldColumns.get(field.id);
      const value =
        column === undefined ? undefined : coerceCsvCell(field, cellOf(row, column), mapping.idOfEntryNamed);
      return value === undefined ? [] : [[field.id, value] as const];
    });
    const base = { ...Object.fromEntries(fields), id, name, needs_followup: true as const };
    return { type: mapping.type, base, body: STUB_BODY };
  });
}

const cellOf = (row: ParsedTable["rows"][number], column: string): string =>
  (Object.hasOwn(row, column) && row[column]) || "";

/** Fields of the other types are never filled from a spreadsheet. */
export function canFillField({ type }: SchemaFieldDef): boolean {
  return !["image_asset", "relationship_list", "classes", "data_table"].includes(type);
}

/** Whether the field is meant for entries of the type. */
export function isForEntriesOf(type: string, field: LinkField | LinkListField): boolean {
  const types = field.target_types ?? (field.target_type ? [field.target_type] : undefined);
  return field.source_mode === "any" || !types || types.includes(type);
}

/** What a field stores for the text of a cell; undefined leaves the field empty. */
export function coerceCsvCell(
  field: SchemaFieldDef,
  cell: string,
  idOfEntryNamed?: ColumnMapping["idOfEntryNamed"],
): unknown {
  const text = cell.trim();
  if (text === "") return undefined;
  switch (field.type) {
    case "text":
    case "long_text":
    case "date":
    case "enum":
      return text;
    case "choice":
      return field.multiple
        ? filled(partsBetweenCommas(text).map((part) => optionOf(field, part)))
        : optionOf(field, text);
    case "number": {
      const number = Number(text);
      // Spreadsheets also write "12,000" and "1,50".
      return Number.isFinite(number) ? number : (readNumber(text) ?? undefined);
    }
    case "boolean": {
      const word = text.toLowerCase();
      if (["yes", "true", "1", "y"].includes(word)) return true;
      return ["no", "false", "0", "n"].includes(word) ? false : undefined;
    }
    case "tags":
    case "enum_list":
      return filled(partsBetweenCommas(text));
    case "link":
      return linkTo(text, idOfEntryNamed?.(text, field));
    case "link_list":
      return filled(
        partsBetweenCommas(text).flatMap((part) => linkTo(part, idOfEntryNamed?.(part, field)) ?? []),
      );
    case "image_asset":
    case "relationship_list":
    case "classes":
    case "data_table":
      return undefined;
    default:
      return field satisfies never;
  }
}

/** People write "Noble house" where the field has `noble-house`. */
function optionOf({ options }: ChoiceField, text: string): string {
  const wanted = text.toLowerCase();
  return (
    options.find((option) => [option, optionLabel(option)].some((word) => word.toLowerCase() === wanted)) ??
    text
  );
}

export const partsBetweenCommas = (text: string): string[] =>
  text
    .split(",")
    .map((part) => part.trim())
    .filter((part) => part !== "");

const filled = (list: string[]): string[] | undefined => (list.length > 0 ? list : undefined);

function linkTo(name: string, id = slugify(name)): string | undefined {
  return id === "" ? undefined : wikiLink(id);
}
