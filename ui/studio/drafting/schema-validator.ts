/** Whether what the model wrote fits an entry type. */
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import {
  isFilledText,
  isFiniteNumber,
  isText,
  isTextList,
  ownValue,
} from "../../../common/unknown-values.ts";
import { isStorable } from "../shared/studio-entries.ts";

export interface ValidationIssue {
  path: string;
  message: string;
}

/** What the value should have been, or null when it fits. */
export function fieldValueRule(field: SchemaFieldDef, value: unknown): string | null {
  const expect = (fits: boolean, what: string) => (fits ? null : what);
  switch (field.type) {
    case "text":
    case "long_text":
    case "link":
    case "date":
    case "enum":
      return expect(isText(value), "text");
    case "number":
      return expect(isFiniteNumber(value), "a number");
    case "boolean":
      return expect(typeof value === "boolean", "true or false");
    case "tags":
    case "enum_list":
      return expect(isTextList(value), "a list of texts");
    case "classes":
    case "link_list":
    case "relationship_list":
      return expect(Array.isArray(value), "a list");
    case "choice": {
      const isOption = (one: unknown) =>
        isText(one) && (field.options.length === 0 || field.options.includes(one));
      const options = field.options.length === 0 ? "text" : `one of ${field.options.join(", ")}`;
      return field.multiple
        ? expect(Array.isArray(value) && value.every(isOption), `a list, each item ${options}`)
        : expect(isOption(value), options);
    }
    case "image_asset":
    case "data_table":
      return null;
    default:
      return field satisfies never;
  }
}

/** Keys that no rule names are allowed. */
export function validateAgainstSchema(
  schema: Schema,
  entry: Readonly<Record<string, unknown>>,
): ValidationIssue[] {
  const issues = ["id", "name"]
    .filter((key) => !schema.fields.some(({ id }) => id === key) && !isFilledText(entry[key]))
    .map((path) => ({ path, message: `${path} must be a non-empty string` }));
  for (const field of schema.fields) {
    const value = ownValue(entry, field.id);
    if (value === undefined) {
      if (field.required) issues.push({ path: field.id, message: `${field.id} is required` });
      continue;
    }
    const wanted = isStorable(value) ? fieldValueRule(field, value) : "a plain value";
    if (wanted !== null) issues.push({ path: field.id, message: `${field.id} must be ${wanted}` });
  }
  return issues;
}
