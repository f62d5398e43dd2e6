/** Sorts an entry's fields into the places of its page. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { DataTableField, Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import { fieldSpoilerLevel, isHiddenLevel, type SpoilerLevel } from "../../store/rules/spoilers.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { layOutFields, STAT_BLOCK_GROUP } from "../form/field-layout.ts";

/** One short field, shown beside the text. */
export interface InfoboxRow {
  field: SchemaFieldDef;
  value: unknown;
  /** The field's own level; null when the entry gives it none. */
  level: SpoilerLevel | "unreadable" | null;
  /** The reader chose not to see it. */
  hidden: boolean;
}

export interface LongTextRow {
  field: SchemaFieldDef;
  text: string;
  /** The reader chose not to see it. */
  hidden: boolean;
  /** Players do not get to see it. */
  flagged: boolean;
}

export interface TableOfEntry {
  field: DataTableField;
  value: readonly unknown[];
  hidden: boolean;
}

export interface FactGroup {
  /** Null for the facts that come first and need no heading. */
  title: string | null;
  rows: InfoboxRow[];
}

export interface ReadFields {
  facts: FactGroup[];
  longTexts: LongTextRow[];
  tables: TableOfEntry[];
}

export function readFields(
  { entry, withheld = [] }: Pick<ShownEntry, "entry" | "withheld">,
  schema: Pick<Schema, "fields" | "stat_grids"> | undefined,
): ReadFields {
  const isHidden = ({ id }: SchemaFieldDef) => withheld.includes(id);
  const filled = (schema?.fields ?? []).filter(
    (field) => isHidden(field) || !isEmpty(ownValue(entry, field.id)),
  );
  const rowsOf = (fields: readonly SchemaFieldDef[]): InfoboxRow[] =>
    fields.filter(isFact).map((field) => ({
      field,
      value: ownValue(entry, field.id),
      level: fieldSpoilerLevel(entry, field.id),
      hidden: isHidden(field),
    }));

  const { grids, statBlock, rest } = layOutFields(filled, schema?.stat_grids);
  const isStatistic = (field: SchemaFieldDef) => field.group === STAT_BLOCK_GROUP;
  const statistics = [
    ...(statBlock?.abilities ?? []),
    ...(statBlock?.trio ?? []),
    ...rest.filter(isStatistic),
  ];
  const facts = [
    { title: null, rows: rowsOf(rest.filter((field) => !isStatistic(field))) },
    ...grids.map(({ title, fields }) => ({ title, rows: rowsOf(fields) })),
    { title: "Statistics", rows: rowsOf(statistics) },
  ];
  return {
    facts: facts.filter(({ rows }) => rows.length > 0),
    longTexts: filled.flatMap((field) => longTextOf(entry, field, isHidden(field)) ?? []),
    tables: filled.flatMap((field) => tableOf(entry, field, isHidden(field)) ?? []),
  };
}

/** The other kinds of field have a place of their own on the page. */
function isFact({ type }: SchemaFieldDef): boolean {
  return !["long_text", "image_asset", "relationship_list", "classes", "data_table"].includes(type);
}

function longTextOf(entry: FrontMatter, field: SchemaFieldDef, hidden: boolean): LongTextRow | null {
  const text = hidden ? "" : ownValue(entry, field.id);
  if (field.type !== "long_text" || !(hidden || isFilledText(text))) return null;
  return {
    field,
    text: textOrEmpty(text),
    hidden,
    flagged: isHiddenLevel(fieldSpoilerLevel(entry, field.id)),
  };
}

function tableOf(entry: FrontMatter, field: SchemaFieldDef, hidden: boolean): TableOfEntry | null {
  const value: unknown = hidden ? [] : ownValue(entry, field.id);
  return field.type === "data_table" && Array.isArray(value) ? { field, value, hidden } : null;
}

function isEmpty(value: unknown): boolean {
  if (Array.isArray(value)) return value.every(isEmpty);
  return value === undefined || value === null || (typeof value === "string" && value.trim() === "");
}
