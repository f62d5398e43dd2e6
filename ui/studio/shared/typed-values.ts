/** Between a field's value and the text in its box. */
import { decodeJson } from "../../../common/ai/proposals/model-json.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping, isText, shown } from "../../../common/unknown-values.ts";
import { isValueField, valueFromText, valueKindOf } from "../../entries/field-values.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";
import { numberIn } from "../../widgets/typed-number.ts";
import type { EntryFieldRow } from "./field-groups.ts";
import { isStorable } from "./studio-entries.ts";

export type TypedValue = { value: unknown } | { problem: string };

export function valueAsText(stored: unknown): string {
  const value = withDateAsText(stored);
  if (value === undefined || value === null) return "";
  return isText(value) ? value : JSON.stringify(value, null, 1);
}

/** A box that showed a list or a mapping as JSON must give one back, or a slip would flatten it into text. */
export function readFieldText({ key, name, kind }: EntryFieldRow, text: string, stored: unknown): TypedValue {
  if (text.trim() === "")
    return key === "name" ? { problem: "An entry needs a name." } : { value: undefined };
  if (Array.isArray(stored) || isMapping(stored)) {
    const read = decodeJson(text);
    return read.ok && isStorable(read.value)
      ? { value: read.value }
      : { problem: `${name} must stay readable JSON.` };
  }
  if (kind === "number") {
    const value = numberIn(text);
    return value === undefined ? { problem: `${name} must be a number.` } : { value };
  }
  return { value: kind === "long" ? text : text.trim() };
}

export function cellTextOf(value: unknown): string {
  if (typeof value === "boolean") return value ? "Yes" : "No";
  return Array.isArray(value) ? value.map(shown).join(", ") : valueAsText(value);
}

/** One statistic, typed into a table. An empty one is removed. */
export function readCellText(field: SchemaFieldDef, text: string): TypedValue {
  const word = text.trim();
  if (word === "") return { value: undefined };
  if (field.type === "long_text") return { value: text };
  const value = valueFromText(field, word);
  const wanted = isValueField(field) && valueKindOf(field).typed;
  return value === undefined && wanted ? { problem: `${field.name} must be ${wanted}.` } : { value };
}
