/** Which fields of an entry type the data table handles, and what it calls them. */
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { ValueField } from "../../entries/field-kinds.ts";
import { isValueField } from "../../entries/field-values.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

export type TableField = ValueField;

export function tableFieldsOf({ fields }: Schema): TableField[] {
  return fields.filter(isValueField);
}

/** Many a field is called by its key, such as `hit_points`. That is read as words; any other name stays as it is. */
export function fieldColumnLabel({ id, name }: Pick<SchemaFieldDef, "id" | "name">): string {
  const given = name.trim();
  return looksLikeFieldId(given) ? humaniseFieldId(given || id) : given;
}

/** In a key such as `level3Spells` a word also begins after a digit. */
const humaniseFieldId = (id: string): string => humanizeLabel(id.replace(/(\p{Nd})(\p{Lu})/gu, "$1 $2"));

const looksLikeFieldId = (name: string): boolean =>
  name === "" || /^\S*(?:_|\p{Ll}\p{Lu})\S*$|^\p{Ll}[\p{Ll}\p{Nd}-]*$/u.test(name);

export const pluralNameOf = ({ name, plural_name }: Schema): string => plural_name?.trim() || `${name}s`;

const FIRST_COLUMNS = 6;

/** The columns of a table that nobody has arranged yet. Long texts tell little in one line. */
export function firstColumns(fields: readonly TableField[]): string[] {
  return fields
    .filter(({ type }) => type !== "long_text")
    .slice(0, FIRST_COLUMNS)
    .map(({ id }) => id);
}
