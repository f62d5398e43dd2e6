/** A variable while it is being edited: what may be saved, and what then goes into the file. */
import { counted } from "../../../common/display-words.ts";
import {
  defaultMatchesType,
  type Variable,
  type VariableElementType,
} from "../../../common/world-settings.ts";

/**
 * These three are present in every draft; the other fields of a variable may be missing or
 * undefined while it is edited.
 */
type Settled = "name" | "type" | "scope";

export type VariableDraft = Pick<Variable, Settled> & {
  /** What was taken out again stands there as undefined. */
  [Key in Exclude<keyof Variable, Settled>]?: Variable[Key] | undefined;
} & {
  /** It was never saved, so its name can still be chosen. */
  isNew: boolean;
};

/**
 * The name is empty on purpose: the address made from it ends in an empty variable name, which the
 * list takes to mean a new variable.
 */
export const NEW_VARIABLE: VariableDraft = {
  name: "",
  type: "boolean",
  scope: "global",
  isNew: true,
};

/**
 * Each problem is filed under the field whose control shows it.
 */
export type ProblemField =
  | "name"
  | "values"
  | "target_type"
  | "element_type"
  | "element_target_type"
  | "default";
export type VariableProblems = Partial<Record<ProblemField, string>>;

/**
 * Accepts "gold_2" but not "Gold", "2gold", "_gold" or " gold". The name is tested untrimmed, so a
 * stray space is reported and not silently removed.
 */
const NAME = /^[a-z][a-z0-9_]*$/;

/**
 * False, 0, "" and [] all count as set, so a plain truthiness test could not take its place.
 */
const isSet = (value: unknown): boolean => value !== undefined && value !== null;

/**
 * Returns one message at most for each field, and an empty object when the draft may be saved.
 * Callers count the keys, so a field without a problem must stay absent and not be set to
 * undefined.
 */
export function validateVariableDraft(
  draft: VariableDraft,
  namesInUse: ReadonlySet<string>,
): VariableProblems {
  const { name, type, values, isNew } = draft;
  const problems: VariableProblems = {};
  if (name.trim() === "") problems.name = "Name is required";
  else if (!NAME.test(name)) problems.name = "Lowercase letters, digits, underscores; start with a letter";
  else if (isNew && namesInUse.has(name)) problems.name = `A variable named "${name}" already exists`;

  // No choices at all must fail as well, and every() is true for an empty list, hence the length
  // test in front.
  const areChoices = values?.length && values.every((one) => typeof one === "string" && one.trim() !== "");
  if (type === "enum" && !areChoices) problems.values = "Add at least one choice (none can be blank)";
  if (type === "entry-reference" && !draft.target_type) {
    problems.target_type = "Pick an entry type for this reference";
  }
  if (type === "list" || type === "set") {
    if (!draft.element_type) problems.element_type = "Pick an element type";
    if (draft.element_type === "entry-reference" && !draft.element_target_type) {
      problems.element_target_type = "Pick an entry type for the element references";
    }
  }
  // The whole draft goes along because the fit depends on more than the type: "wild" is a string,
  // yet fails for an enum whose only choice is "calm".
  if (isSet(draft.default) && !defaultMatchesType(draft.default, draft)) {
    problems.default = "Default value does not match the declared type";
  }
  return problems;
}

/** Only what the type uses, in the order of the file. */
export function variableRecordFromDraft(draft: VariableDraft): Variable {
  const { name, type, scope, category = "", values, target_type, element_type, element_target_type } = draft;
  // Optional fields are added below one at a time, so what is unused is missing from the record
  // instead of standing in it as undefined.
  const record: Variable = { name, type, scope };
  if (isSet(draft.default)) record.default = draft.default;
  if (category.trim() !== "") record.category = category.trim();
  // Copied, so that the record does not share its array with the draft.
  if (type === "enum") record.values = [...(values ?? [])];
  if (type === "entry-reference" && target_type) record.target_type = target_type;
  if ((type === "list" || type === "set") && element_type) {
    record.element_type = element_type;
    if (element_type === "entry-reference" && element_target_type) {
      record.element_target_type = element_target_type;
    }
  }
  return record;
}

/** What the list of variables says of a default. */
export function defaultText(value: unknown): string {
  if (!isSet(value)) return "(no default)";
  if (Array.isArray(value)) return `[${counted(value.length, "item")}]`;
  // Strings appear without quotes; other values are written as JSON, so false gives "false" and -5
  // gives "-5".
  return typeof value === "string" ? value : JSON.stringify(value);
}

/**
 * What a newly added row holds, already of the right kind for its element type.
 */
export const FIRST_ELEMENT: Readonly<Record<VariableElementType, unknown>> = {
  boolean: false,
  integer: 0,
  float: 0,
  string: "",
  "entry-reference": "",
};

/** The first of each; elements that are written alike are the same. */
export function withoutRepeats(items: readonly unknown[]): unknown[] {
  const seen = new Set<string>();
  return items.filter((item) => {
    // Comparing the JSON text keeps 1 and "1" apart, as the string is written with its quotes.
    const text = JSON.stringify(item);
    // add() returns the set itself, which is truthy, so a first sighting is recorded and kept in
    // one step. For "sea", "seagulls", "sea" the third is dropped and the order stays.
    return !seen.has(text) && seen.add(text);
  });
}
