/** Which fields of an entry type the data table handles, and what it calls them. */
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { ValueField } from "../../entries/field-kinds.ts";
import { isValueField } from "../../entries/field-values.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

export type TableField = ValueField;

export function tableFieldsOf({ fields }: Schema): TableField[] {
  return fields.filter(isValueField);
}

export const fieldLabel = ({ id, name }: Pick<SchemaFieldDef, "id" | "name">): string =>
  name.trim() || humanizeLabel(id);

export const pluralNameOf = ({ name, plural_name }: Schema): string => plural_name?.trim() || `${name}s`;

const FIRST_COLUMNS = 6;

/** The columns of a table that nobody has arranged yet. Long texts tell little in one line. */
export function firstColumns(fields: readonly TableField[]): string[] {
  return fields
    .filter(({ type }) => type !== "long_text")
    .slice(0, FIRST_COLUMNS)
    .map(({ id }) => id);
}
