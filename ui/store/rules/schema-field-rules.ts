/** Whether an entry's values fit the fields that its type declares. */

import { displayWords } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { type AnyLinkField, isLinkField, type Schema, type SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, isMapping, listOrNone, ownValue } from "../../../common/unknown-values.ts";
import { frontmatterLinkIds } from "./wiki-links.ts";
import type { ReportFinding } from "./entry-warning.ts";
import { enumValueKey } from "./pick-lists.ts";
import { textsIn } from "./stored-values.ts";

/** The types that have an entry of an id: ids are unique within a type only, and a link says none. */
export type IdToType = Pick<ReadonlyMap<string, readonly string[]>, "get">;

/**
 * Goes through the declared fields in their order; a value stored under a key that no field
 * declares is not looked at. Without `idToType` the two link checks are skipped, while missing
 * values and counts are still reported. One link can draw two findings, first from the field's
 * selection rules and then from its target type.
 */
export function checkSchemaFields(
  entry: FrontMatter,
  schema: Schema,
  idToType: IdToType | undefined,
  report: ReportFinding,
): void {
  for (const field of schema.fields) {
    const value = ownValue(entry, field.id);
    // A stored `false` or 0 is not empty, so a required yes/no field is content with a no.
    if (field.required && isEmpty(value)) {
      report(field.id, "required-field", `required field "${nameOf(field)}" is missing a value`);
    }
    checkSelection(field, value, field.id, idToType, report);
    if (field.type === "data_table") {
      // Only a mapping has columns to read. A text among the rows is passed over here, although
      // the table's own row count above includes it.
      for (const row of listOrNone(value).filter(isMapping)) {
        for (const column of field.columns) {
          checkSelection(column, ownValue(row, column.id), field.id, idToType, report);
        }
      }
    }
    if (idToType && isLinkField(field)) checkTargetType(field, value, idToType, report);
  }
}

/**
 * A list is empty only when it has no items, so `[""]` satisfies a required field.
 * `checkSelection` asks this of single items instead and does not count that blank.
 */
function isEmpty(value: unknown): boolean {
  if (typeof value === "string") return value.trim() === "";
  return value === undefined || value === null || (Array.isArray(value) && value.length === 0);
}

function nameOf(field: SchemaFieldDef): string {
  return field.name || field.id;
}

/** `reportedOn` is the field itself, or the table that the column is in. */
function checkSelection(
  field: SchemaFieldDef,
  value: unknown,
  reportedOn: string,
  idToType: IdToType | undefined,
  report: ReportFinding,
): void {
  const [lower, upper] = selectionBounds(field);
  if (lower !== undefined || upper !== undefined) {
    // A single value counts as a list of one. `["", "[[ann]]"]` counts 1 and a missing value
    // counts 0, so a lower bound of 1 is broken even where the field is not required.
    const count = (Array.isArray(value) ? value : [value]).filter((item) => !isEmpty(item)).length;
    if (count < (lower ?? 0) || count > (upper ?? Infinity)) {
      const message = `"${nameOf(field)}" needs ${lower ?? 0} to ${upper ?? "any number of"} selections; currently ${count}.`;
      report(reportedOn, "schema-selection-limit", message);
    }
  }
  if (!idToType || !isLinkField(field)) return;
  const isAllowed = referenceRule(field);
  if (!isAllowed) return;
  for (const id of frontmatterLinkIds({ value })) {
    const types = idToType.get(id) ?? [];
    // One id can belong to entries of several types, so a single allowed type is enough. An id
    // that no entry has is passed over, also where `allowed_entries` does not name it.
    if (types.length === 0 || types.some((type) => isAllowed(id, type))) continue;
    const message = `"${nameOf(field)}" references an entry not allowed by the field's selection rules.`;
    report(reportedOn, "schema-reference-not-allowed", message);
  }
}

function selectionBounds(field: SchemaFieldDef): [lower: number | undefined, upper: number | undefined] {
  if (field.type === "data_table") {
    // A fixed table has the same number on both sides: `fixed_rows: 3` gives [3, 3], so two rows
    // fail as well as four.
    return field.row_mode === "fixed"
      ? [field.fixed_rows, field.fixed_rows]
      : [field.min_rows, field.max_rows];
  }
  const { min_items, max_items } = field as { min_items?: number; max_items?: number };
  return [min_items, max_items];
}

/** The test for the entries that a field may name; null when it may name any. */
function referenceRule(field: AnyLinkField): ((id: string, type: string) => boolean) | null {
  const { source_mode, target_type, target_types, allowed_entries = [] } = field;
  if (source_mode === undefined || source_mode === "any") return null;
  if (source_mode === "entries") return (id) => allowed_entries.includes(id);
  // `target_types` wins whenever it is set, so an empty list there allows no type at all, whatever
  // `target_type` says.
  const types = target_types ?? [target_type];
  return (_id, type) => types.includes(type);
}

function checkTargetType(
  field: AnyLinkField,
  value: unknown,
  idToType: IdToType,
  report: ReportFinding,
): void {
  const wanted = field.target_type;
  if (!wanted?.trim()) return;
  for (const id of frontmatterLinkIds({ value })) {
    const types = idToType.get(id) ?? [];
    // The message can name only one kind, so an id shared by a place and a culture is called a
    // place if that type is listed first. The test itself still looks at all of its types.
    const [type] = types;
    if (type === undefined || types.includes(wanted)) continue;
    const message = `field "${nameOf(field)}" links to [[${id}]] (a ${displayWords(type)}), but this field needs a ${displayWords(wanted)}.`;
    report(field.id, "link-target-type-mismatch", message);
  }
}

export function checkPickListFields(
  entry: FrontMatter,
  schema: Schema,
  lists: ReadonlyMap<string, EnumList>,
  report: ReportFinding,
): void {
  for (const field of schema.fields) {
    if (field.type !== "enum" && field.type !== "enum_list") continue;
    const value = ownValue(entry, field.id);
    const values = field.type === "enum" ? [value].filter(isFilledText) : textsIn(value);
    // Nothing chosen means nothing to judge, so an empty field stays silent even when its source
    // list is gone.
    if (values.length === 0) continue;
    const list = field.source ? lists.get(field.source) : undefined;
    // Without the list no value can be judged, so one finding stands for the whole field, however
    // many values it holds. This comes before `allow_other`: a field open to other values is still
    // told that its list is missing.
    if (!list) {
      const problem = field.source
        ? `reads the list “${field.source}”, which does not exist`
        : "has no source list chosen in the entry type";
      const message = `“${field.name}” ${problem}; the saved value is kept`;
      report(field.id, "enum-source-missing", message, "info");
      continue;
    }
    if (field.allow_other) continue;
    // Both sides go through `enumValueKey`, so that a difference in writing alone, such as ` RED `
    // for `Red`, is no finding.
    const known = new Set(list.values.map((item) => enumValueKey(item.value)));
    for (const text of values) {
      if (known.has(enumValueKey(text))) continue;
      const message = `“${text}” is not in ${list.name}, and “${field.name}” does not allow a value outside the list`;
      report(field.id, "enum-value-outside-list", message);
    }
  }
}
