/** Between a field's value and the text in its box. */
import { decodeJson } from "../../../common/ai/proposals/model-json.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping, isText, shown } from "../../../common/unknown-values.ts";
import { partsBetweenCommas } from "../../editing/file-offers/csv-to-stubs.ts";
import { withDateAsText } from "../../store/rules/stored-values.ts";
import { readNumber } from "../../widgets/typed-number.ts";
import type { EntryFieldRow } from "./field-groups.ts";
import { isStorable } from "./studio-entries.ts";

export type TypedValue = { value: unknown } | { problem: string };

export function valueAsText(stored: unknown): string {
  const value = withDateAsText(stored);
  if (value === undefined || value === null) return "";
  return isText(value) ? value : JSON.stringify(value, null, 1);
}

function typedNumber(name: string, text: string): TypedValue {
  const value = readNumber(text);
  return value === null ? { problem: `${name} must be a number.` } : { value };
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
  if (kind === "number") return typedNumber(name, text);
  return { value: kind === "long" ? text : text.trim() };
}

export const holdsList = (field: SchemaFieldDef): boolean =>
  ["tags", "enum_list", "link_list"].includes(field.type) ||
  (field.type === "choice" && field.multiple === true);

export function cellTextOf(value: unknown): string {
  if (typeof value === "boolean") return value ? "Yes" : "No";
  return Array.isArray(value) ? value.map(shown).join(", ") : valueAsText(value);
}

/** One statistic, typed into a table. An empty one is removed. */
export function readCellText(field: SchemaFieldDef, text: string): TypedValue {
  const word = text.trim();
  if (word === "") return { value: undefined };
  if (field.type === "number") return typedNumber(field.name, word);
  if (holdsList(field)) {
    const parts = partsBetweenCommas(word);
    return { value: parts.length > 0 ? parts : undefined };
  }
  if (field.type !== "boolean") return { value: field.type === "long_text" ? text : word };
  if (/^(yes|true)$/i.test(word)) return { value: true };
  return /^(no|false)$/i.test(word) ? { value: false } : { problem: `${field.name} must be yes or no.` };
}
