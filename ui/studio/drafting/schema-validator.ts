/** Whether what the model wrote fits an entry type. */
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, isText, ownValue } from "../../../common/unknown-values.ts";
import { FIELD_KINDS } from "../../entries/field-kinds.ts";
import { isStorable } from "../shared/studio-entries.ts";

/**
 * The path is the id of a schema field, or "id" or "name" when the schema does not define those
 * itself.
 */
export interface ValidationIssue {
  path: string;
  message: string;
}

/** What the value should have been, or null when it fits. */
export function fieldValueRule(field: SchemaFieldDef, value: unknown): string | null {
  const expect = (fits: boolean, what: string) => (fits ? null : what);
  if (field.type === "choice") {
    // A choice without options takes any text. With multiple, an empty list fits, because every()
    // holds for a list of nothing.
    const { options, multiple } = field;
    const isOption = (one: unknown) => isText(one) && (options.length === 0 || options.includes(one));
    const words = options.length === 0 ? "text" : `one of ${options.join(", ")}`;
    return multiple
      ? expect(Array.isArray(value) && value.every(isOption), `a list, each item ${words}`)
      : expect(isOption(value), words);
  }
  // The stored pair holds a test and the words for what passes it. A kind without the pair accepts
  // any value.
  const { stored } = FIELD_KINDS[field.type];
  return stored ? expect(stored[0](value), stored[1]) : null;
}

/** Keys that no rule names are allowed. */
export function validateAgainstSchema(
  schema: Schema,
  entry: Readonly<Record<string, unknown>>,
): ValidationIssue[] {
  // A schema that defines id or name itself has them judged in the loop below, so neither is
  // reported twice.
  const issues = ["id", "name"]
    .filter((key) => !schema.fields.some(({ id }) => id === key) && !isFilledText(entry[key]))
    .map((path) => ({ path, message: `${path} must be a non-empty string` }));
  for (const field of schema.fields) {
    const value = ownValue(entry, field.id);
    // A missing value is an issue only for a required field. Null is not missing here and goes on
    // to the rule.
    if (value === undefined) {
      if (field.required) issues.push({ path: field.id, message: `${field.id} is required` });
      continue;
    }
    // Storability comes first, so a value that cannot be stored is reported as such and its
    // field's own rule is not asked.
    const wanted = isStorable(value) ? fieldValueRule(field, value) : "a plain value";
    if (wanted !== null) issues.push({ path: field.id, message: `${field.id} must be ${wanted}` });
  }
  return issues;
}
