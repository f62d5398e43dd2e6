/** The simulator's own copy of the game's state: how it is read and changed. Every change gives a new state. */
import type { SimPreset, SimPresetValues, Variable } from "../../../common/world-settings.ts";
import {
  isConsequence,
  type ConditionExpression,
  type ConsequenceOf,
  type ValueExpression,
} from "../../store/rules/graphs/expressions.ts";
import type { MembershipOperator } from "../../store/rules/graphs/graph-words.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { itemsOfType } from "../expressions/list-items.ts";

/**
 * Treated as immutable: the functions below copy what they change and share the rest, so an
 * earlier state, such as the baseline of a run, stays as it was.
 */
export interface SimState extends Pick<SimPreset, "values" | "relationships"> {
  currentNodeId: string | null;
  visited: ReadonlySet<string>;
  path: readonly string[];
  /** Where to go on when a referenced graph ends, the innermost last. */
  frameStack: readonly { graphId: string; returnNodeId: string }[];
}

/**
 * Ties each scope of a variable to the subject that must be chosen for it and to the part of the
 * values where it is kept. Reading, writing and canHoldValue all go by this table, so they agree
 * on the place.
 */
export const SUBJECT_SCOPES = {
  "per-character": { subject: "character", values: "perCharacter" },
  "per-faction": { subject: "faction", values: "perFaction" },
  "per-place": { subject: "place", values: "perPlace" },
} as const;

export interface EvalContext {
  variables: ReadonlyMap<string, Variable>;
  /**
   * The one character, faction and place that the run is about. Any of them may be missing.
   */
  subjects: Partial<Record<"character" | "faction" | "place", string | undefined>>;
}

export function initialSimState(
  preset: Pick<SimPreset, "values" | "relationships"> | undefined,
  startNodeId: string | null = null,
): SimState {
  // A preset may lack some of the four groups; these empty ones fill the gaps, as reading and
  // writing expect all four.
  const empty: SimPresetValues = { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} };
  return {
    values: { ...empty, ...preset?.values },
    relationships: { ...preset?.relationships },
    currentNodeId: startNodeId,
    visited: new Set(),
    path: [],
    frameStack: [],
  };
}

/**
 * Looks for a held value first, then the variable's default, and gives null if there is neither or
 * the variable is not declared.
 */
export function readVariable(
  name: string,
  { values }: SimState,
  { variables, subjects }: EvalContext,
): unknown {
  const variable = variables.get(name);
  if (!variable) {
    console.warn(`[devadidov expressions] undeclared variable "${name}" — returning null`);
    return null;
  }
  const scope = variable.scope === "global" ? null : SUBJECT_SCOPES[variable.scope];
  const held = scope ? ownValue(values[scope.values], subjects[scope.subject] ?? "") : values.global;
  // Only null and undefined give way to the default. A held false, 0 or empty text counts as a
  // value.
  return ownValue(held, name) ?? variable.default ?? null;
}

function evaluateOperand(operand: ValueExpression, state: SimState, context: EvalContext): unknown {
  if ("literal" in operand) return operand.literal;
  if ("var" in operand) return readVariable(operand.var, state, context);
  const { from, to, field } = operand.relationship;
  // The key has a direction: "ann::tom" and "tom::ann" are two relationships. A pair that the
  // state does not know has a score of 0, and null for its other fields.
  return ownValue(state.relationships, `${from}::${to}`)?.[field] ?? (field === "score" ? 0 : null);
}

/**
 * Compares by content, through JSON. Lists are equal only in the same order, so ["a","b"] differs
 * from ["b","a"]; the number 1 differs from the text "1"; undefined equals null.
 */
export function isEqualValue(one: unknown, other: unknown): boolean {
  return JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
}

/**
 * "in" is "contains" with the sides swapped: "a" in ["a","b"] asks whether the list contains "a".
 * Between two texts it looks for a part, so "concat" contains "cat". Sides that do not fit
 * together give false, not an error.
 */
export function evaluateMembership(op: MembershipOperator, left: unknown, right: unknown): boolean {
  if (op === "in") return evaluateMembership("contains", right, left);
  if (op === "intersection-not-empty") {
    return Array.isArray(left) && Array.isArray(right) && left.some((item) => right.includes(item));
  }
  if (Array.isArray(left)) return left.includes(right);
  return typeof left === "string" && typeof right === "string" && left.includes(right);
}

/**
 * Works down the tree by calling itself. The shape tells the kind: "arg" is a negation, "args" a
 * group, and anything else compares two operands. An empty "&&" group holds and an empty "||"
 * group does not.
 */
export function evaluateCondition(
  condition: ConditionExpression,
  state: SimState,
  context: EvalContext,
): boolean {
  const holds = (part: ConditionExpression) => evaluateCondition(part, state, context);
  if ("arg" in condition) return !holds(condition.arg);
  if ("args" in condition)
    return condition.op === "&&" ? condition.args.every(holds) : condition.args.some(holds);
  const left = evaluateOperand(condition.left, state, context);
  const right = evaluateOperand(condition.right, state, context);
  const { op } = condition;
  // Equality comes before the check for numbers because it takes values of every type.
  if (op === "==" || op === "!=") return isEqualValue(left, right) === (op === "==");
  if (op === "contains" || op === "in" || op === "intersection-not-empty")
    return evaluateMembership(op, left, right);
  // An ordering with a side that is not a number is false, so a variable without a value is
  // neither below nor above 5. A negation around it is therefore true.
  if (typeof left !== "number" || typeof right !== "number") return false;
  return { "<": left < right, "<=": left <= right, ">": left > right, ">=": left >= right }[op];
}

/**
 * A global variable always has a place; the others need their subject to be chosen. withValue does
 * not check this itself, so applyToVariable asks here first.
 */
export function canHoldValue({ scope }: Variable, { subjects }: EvalContext): boolean {
  return scope === "global" || Boolean(subjects[SUBJECT_SCOPES[scope].subject]);
}

export function withValue(
  state: SimState,
  variable: Variable,
  value: unknown,
  { subjects }: EvalContext,
): SimState {
  const { name, scope } = variable;
  const { values } = state;
  if (scope === "global")
    return { ...state, values: { ...values, global: { ...values.global, [name]: value } } };
  const { subject, values: key } = SUBJECT_SCOPES[scope];
  const id = subjects[subject] ?? "";
  // Copies each level on the way down to the name. Setting "mood" for "ann" keeps her other values
  // and those of the other characters.
  const bySubject = { ...values[key], [id]: { ...ownValue(values[key], id), [name]: value } };
  return { ...state, values: { ...values, [key]: bySubject } };
}

function applyToVariable(
  state: SimState,
  consequence: ConsequenceOf<"set-variable" | "adjust-variable">,
  context: EvalContext,
): SimState {
  const { kind, variable: name } = consequence;
  // Leaves a warning and hands back the same state, so one bad consequence does not stop a run.
  function skip(why: string): SimState {
    console.warn(`[devadidov sim] ${kind}: ${why} — skipped`);
    return state;
  }
  const variable = context.variables.get(name);
  if (!variable) return skip(`undeclared variable "${name}"`);
  if (!canHoldValue(variable, context)) return skip(`per-X variable "${name}" has no subject for this run`);
  if (consequence.kind === "set-variable") {
    return withValue(state, variable, evaluateOperand(consequence.value, state, context), context);
  }
  const now = readVariable(name, state, context);
  const by = evaluateOperand(consequence.by, state, context);
  // This also catches a variable with neither a value nor a default, which reads as null: it is
  // skipped and not counted as 0.
  if (typeof now !== "number" || typeof by !== "number") return skip(`non-numeric operand on "${name}"`);
  // All four results are worked out and the operator picks one. Dividing by 0 keeps the value, so
  // 6 / 0 stays 6.
  const results = { "+": now + by, "-": now - by, "*": now * by, "/": by === 0 ? now : now / by };
  return withValue(state, variable, results[consequence.op], context);
}

function applyRelationshipMutate(state: SimState, change: ConsequenceOf<"relationship-mutate">): SimState {
  const key = `${change.from}::${change.to}`;
  // A pair that has no relationship yet starts as "unknown" with a score of 0.
  const before = ownValue(state.relationships, key) ?? { type: "unknown", score: 0 };
  // What the change leaves out keeps its earlier value. Setting only a score of 5 on a "friend"
  // with 2 gives a "friend" with 5. Any other operation adds to the score and touches neither type
  // nor notes, so adding 3 to that 2 also gives 5.
  const { type = before.type, score = before.score, notes = before.notes } = change;
  const after =
    change.op === "set"
      ? { type, score, ...(notes !== undefined && { notes }) }
      : { ...before, score: before.score + (change.score ?? 0) };
  return { ...state, relationships: { ...state.relationships, [key]: after } };
}

/** What is not filled in yet changes nothing; nor do quests and tags, which the state does not keep. */
export function applyConsequence(state: SimState, stored: unknown, context: EvalContext): SimState {
  if (!isConsequence(stored) || stored.kind === "quest-state" || stored.kind === "tag-mutate") return state;
  return stored.kind === "relationship-mutate"
    ? applyRelationshipMutate(state, stored)
    : applyToVariable(state, stored, context);
}

export type TypedInput =
  | { kind: "unset" }
  | { kind: "value"; value: unknown }
  | { kind: "invalid"; message: string };

/**
 * Turns what was typed into a value of the variable's type. White space around it does not count,
 * and nothing typed means "unset", which is not the same as invalid.
 */
export function parseTypedInput(
  { type, values, element_type }: Pick<Variable, "type" | "values" | "element_type">,
  typed: string,
): TypedInput {
  const text = typed.trim();
  if (text === "") return { kind: "unset" };
  // The value is worked out before it is known to fit. For "abc" as a number it is NaN, which is
  // dropped in favour of the message.
  const valueIf = (fits: boolean, value: unknown, message: string): TypedInput =>
    fits ? { kind: "value", value } : { kind: "invalid", message };
  switch (type) {
    case "boolean":
      return valueIf(text === "true" || text === "false", text === "true", "Choose yes or no.");
    case "integer":
      // "-3" passes; "1.5" and "+3" do not.
      return valueIf(/^-?\d+$/.test(text), Number(text), "Enter a whole number.");
    case "float":
      // Takes what Number can read, so "1e3" becomes 1000, while "Infinity" is refused.
      return valueIf(Number.isFinite(Number(text)), Number(text), "Enter a number.");
    case "enum":
      // Without a list of values any text is accepted.
      return valueIf(!values?.length || values.includes(text), text, "Pick one of the listed values.");
    case "list":
    case "set": {
      // Empty parts are dropped, so "a, ,b" leaves "a" and "b". An item cannot itself contain a
      // comma.
      const parts = text.split(",").map((part) => part.trim());
      return { kind: "value", value: itemsOfType(parts.filter(Boolean), element_type) };
    }
    case "string":
    case "entry-reference":
      return { kind: "value", value: text };
  }
}
