/** Which fields of an entry type the data table handles, and what it calls them. */
import type { Schema, SchemaFieldDef, SchemaFieldType } from "../../../common/schemas.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

/** The short word for each type of field that fits into a cell. What has none has no column either. */
const CELL_TYPES = {
  text: "text",
  long_text: "long text",
  number: "number",
  boolean: "yes or no",
  date: "date",
  choice: "choice",
  enum: "pick list",
  enum_list: "pick list",
  tags: "tags",
  link: "link",
  link_list: "links",
} as const satisfies Partial<Record<SchemaFieldType, string>>;

export type CellType = keyof typeof CELL_TYPES;
export type TableField = Extract<SchemaFieldDef, { type: CellType }>;

const isTableField = (field: SchemaFieldDef): field is TableField => Object.hasOwn(CELL_TYPES, field.type);

export function tableFieldsOf({ fields }: Schema): TableField[] {
  return fields.filter(isTableField);
}

export const fieldLabel = ({ id, name }: Pick<SchemaFieldDef, "id" | "name">): string =>
  name.trim() || humanizeLabel(id);

export const fieldTypeLabel = ({ type }: TableField): string => CELL_TYPES[type];

export const pluralNameOf = ({ name, plural_name }: Schema): string => plural_name?.trim() || `${name}s`;

const FIRST_COLUMNS = 6;

/** The columns of a table that nobody has arranged yet. Long texts tell little in one line. */
export function firstColumns(fields: readonly TableField[]): string[] {
  return fields
    .filter(({ type }) => type !== "long_text")
    .slice(0, FIRST_COLUMNS)
    .map(({ id }) => id);
}

/** The narrowest a column may be, in pixels. Columns share what room is left. */
export function columnWidth({ type }: TableField): number {
  switch (type) {
    case "number":
    case "boolean":
      return 104;
    case "choice":
    case "enum":
      return 144;
    case "date":
    case "text":
    case "link":
      return 168;
    case "tags":
    case "link_list":
    case "enum_list":
      return 232;
    case "long_text":
      return 288;
    default:
      return type satisfies never;
  }
}
