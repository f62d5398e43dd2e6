/** What can be asked of any field and its value. The answers stand in `field-kinds.ts`, a row for each kind. */
import type { AnyLinkField, SchemaFieldDef } from "../../common/schemas.ts";
import { isBlank, textOf, textsOf } from "../store/rules/stored-shapes.ts";
import { asText } from "../store/rules/stored-values.ts";
import {
  FIELD_KINDS,
  type IdOfEntryNamed,
  type ValueKind,
  type Reading,
  type ValueField,
} from "./field-kinds.ts";

/** Whether a line of text can say what the field holds. */
export const isValueField = (field: SchemaFieldDef): field is ValueField => "read" in FIELD_KINDS[field.type];

export const valueKindOf = (field: ValueField): ValueKind<ValueField> => FIELD_KINDS[field.type];

export function holdsList(field: SchemaFieldDef): boolean {
  if (field.type === "choice") return field.multiple === true;
  return isValueField(field) && valueKindOf(field).isList === true;
}

/** Whether the field is meant for entries of the type. */
export function isForEntriesOf(type: string, field: AnyLinkField): boolean {
  if (field.source_mode === "any") return true;
  return field.target_types?.includes(type) ?? (field.target_type || type) === type;
}

/** What the field stores for a text; undefined when it cannot take it. Commas set the values of a list apart. */
export function valueFromText(field: SchemaFieldDef, text: string, idOfEntryNamed?: IdOfEntryNamed): unknown {
  if (!holdsList(field)) return itemFromText(field, text, idOfEntryNamed);
  const items = partsBetweenCommas(text).flatMap((part) => itemFromText(field, part, idOfEntryNamed) ?? []);
  return items.length > 0 ? items : undefined;
}

/** The same for one value, also of a field that holds several. */
export function itemFromText(field: SchemaFieldDef, text: string, idOfEntryNamed?: IdOfEntryNamed): unknown {
  const words = text.trim();
  if (words === "" || !isValueField(field)) return undefined;
  return valueKindOf(field).read(words, field, idOfEntryNamed);
}

export const partsBetweenCommas = (text: string): string[] =>
  text
    .split(",")
    .map((part) => part.trim())
    .filter((part) => part !== "");

/** Whether the field's control can show the value. What it cannot show, it must not replace. */
export function canShowValue(field: SchemaFieldDef, value: unknown): boolean {
  const { canShow } = FIELD_KINDS[field.type];
  return canShow ? canShow(value) : (holdsList(field) ? textsOf(value) : textOf(value)) !== null;
}

/** One value as a reader sees it. */
export function itemWords(field: SchemaFieldDef, value: unknown): string {
  return (isValueField(field) && valueKindOf(field).words?.(value, field)) || asText(value);
}

/** What a list is sorted by: numbers come before texts. Undefined for no value. */
export function placeInOrder(
  field: ValueField,
  value: unknown,
  reading: Reading,
): string | number | undefined {
  const placeOf = (one: unknown) => valueKindOf(field).place?.(one, field, reading) ?? asText(one);
  if (holdsList(field) || Array.isArray(value)) return textsOf(value)?.map(placeOf).join(" ") || undefined;
  return isBlank(value) ? undefined : placeOf(value);
}
