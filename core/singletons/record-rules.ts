// The rules for records that a file keeps in a list. Screens get a record with nothing but its own fields, in the order
// in which they are written, or none at all.

import { isFilledText, isMapping, ownValue } from "../../common/unknown-values.ts";

type Rule = (value: unknown) => boolean;

export interface OptionalRule {
  optional: Rule;
}

/** One rule for each field, in the order in which the fields are written. */
export type RecordRules<Item> = {
  readonly [Field in keyof Item]-?: object extends Pick<Item, Field> ? OptionalRule : Rule;
};

/** Null unless every field that must be there is, and every one that is there keeps its rule. */
export function readRecord<Item>(value: unknown, rules: RecordRules<Item>): Item | null {
  if (!isMapping(value)) return null;
  const record: Record<string, unknown> = {};
  for (const [field, rule] of Object.entries<Rule | OptionalRule>(rules)) {
    const held = ownValue(value, field);
    const isOptional = typeof rule === "object";
    if (isOptional && held === undefined) continue;
    if (!(isOptional ? rule.optional : rule)(held)) return null;
    record[field] = held;
  }
  return record as Item;
}

/** A date that YAML has read as a date is none: it could not be written back as it stood. */
export const isDateTimeText = (value: unknown): value is string =>
  isFilledText(value) && !Number.isNaN(Date.parse(value));

export const oneOf =
  (...words: readonly string[]): Rule =>
  (value) =>
    words.some((word) => word === value);
