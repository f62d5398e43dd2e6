/** Sorts an entry's fields into the places of its page. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { DataTableField, Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, ownValue } from "../../../common/unknown-values.ts";
import {
  fieldSpoilerLevel,
  fieldVisible,
  isHiddenLevel,
  type SpoilerLevel,
  type SpoilerThreshold,
} from "../../store/rules/spoilers.ts";
import { layOutFields, STAT_BLOCK_GROUP } from "../form/field-layout.ts";

/** One short field, shown beside the text. */
export interface InfoboxRow {
  field: SchemaFieldDef;
  value: unknown;
  /** The field's own level; null when the entry gives it none. */
  level: SpoilerLevel | "unreadable" | null;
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
  entry: FrontMatter,
  schema: Pick<Schema, "fields" | "stat_grids"> | undefined,
  threshold: SpoilerThreshold,
): ReadFields {
  const filled = (schema?.fields ?? []).filter((field) => !isEmpty(ownValue(entry, field.id)));
  const rowsOf = (fields: readonly SchemaFieldDef[]): InfoboxRow[] =>
    fields.filter(isFact).map((field) => ({
      field,
      value: ownValue(entry, field.id),
      level: fieldSpoilerLevel(entry, field.id),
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
    longTexts: filled.flatMap((field) => longTextOf(entry, field, threshold) ?? []),
    tables: filled.flatMap((field) => tableOf(entry, field, threshold) ?? []),
  };
}

/** The other kinds of field have a place of their own on the page. */
function isFact({ type }: SchemaFieldDef): boolean {
  return !["long_text", "image_asset", "relationship_list", "classes", "data_table"].includes(type);
}

function longTextOf(
  entry: FrontMatter,
  field: SchemaFieldDef,
  threshold: SpoilerThreshold,
): LongTextRow | null {
  const text = ownValue(entry, field.id);
  if (field.type !== "long_text" || !isFilledText(text)) return null;
  return {
    field,
    text,
    hidden: !fieldVisible(entry, field.id, threshold),
    flagged: isHiddenLevel(fieldSpoilerLevel(entry, field.id)),
  };
}

function tableOf(
  entry: FrontMatter,
  field: SchemaFieldDef,
  threshold: SpoilerThreshold,
): TableOfEntry | null {
  const value = ownValue(entry, field.id);
  if (field.type !== "data_table" || !Array.isArray(value)) return null;
  return { field, value, hidden: !fieldVisible(entry, field.id, threshold) };
}

function isEmpty(value: unknown): boolean {
  if (Array.isArray(value)) return value.every(isEmpty);
  return value === undefined || value === null || (typeof value === "string" && value.trim() === "");
}
