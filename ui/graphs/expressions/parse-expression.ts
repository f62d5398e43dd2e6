/** Reads a condition from a file or from typed text. A tree is accepted whole or not at all. */
import { isMapping } from "../../../common/unknown-values.ts";
import type {
  ConditionExpression,
  ExpressionPath,
  LiteralItem,
  ValueExpression,
} from "../../store/rules/graphs/expressions.ts";
import {
  COMPARISON_OPERATORS,
  MEMBERSHIP_OPERATORS,
  RELATIONSHIP_FIELDS,
} from "../../store/rules/graphs/graph-words.ts";

/**
 * Searching this list for an op gives back a typed operator, so parseExpression needs no cast.
 */
export const BINARY_OPERATORS = [...COMPARISON_OPERATORS, ...MEMBERSHIP_OPERATORS] as const;

/**
 * The path leads from the root of the condition to the refused value, for example ["args", 1,
 * "arg", "left"].
 */
export interface Refusal {
  context: "expression" | "expression value";
  reason: string;
  value: unknown;
  path: ExpressionPath;
}

export interface ParseOptions {
  /** Hears of each refusal, the innermost first. */
  report?: (refusal: Refusal) => void;
  /** A form that is being filled in has names that are still empty. */
  allowBlanks?: boolean;
}

/** A file can nest without end, or hold a tree that contains itself. */
const DEEPEST_PATH = 200;

/**
 * Arrays pass as well; they are turned away later, for want of an op or of an operand key.
 */
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;
const isItem = (value: unknown): value is LiteralItem =>
  ["boolean", "number", "string"].includes(typeof value);

/**
 * Builds a new operand from the known keys, so extra ones are dropped. The first key present
 * decides: a bad literal is refused even when a good var stands beside it. A list is passed on as
 * the same array, not as a copy.
 */
export function parseExpressionValue(
  value: unknown,
  { report, allowBlanks = false }: ParseOptions = {},
  path: ExpressionPath = [],
): ValueExpression | undefined {
  // Returns undefined, so that a caller can report and give up in one return statement.
  const refuse = (reason: string): undefined => {
    report?.({ context: "expression value", reason, value, path });
  };
  const isName = (name: unknown): name is string => typeof name === "string" && (allowBlanks || name !== "");
  if (!isObject(value)) return refuse("not an object");
  if (Object.hasOwn(value, "literal")) {
    const { literal } = value;
    if (isItem(literal)) return { literal };
    if (!Array.isArray(literal)) return refuse("literal must be primitive or flat primitive array");
    // An empty list passes, since every holds for no items.
    return literal.every(isItem) ? { literal } : refuse("literal array contains non-primitive");
  }
  if (Object.hasOwn(value, "var")) {
    return isName(value["var"]) ? { var: value["var"] } : refuse("var must be a non-empty string");
  }
  if (!Object.hasOwn(value, "relationship")) return refuse("must have one of literal / var / relationship");
  const { relationship } = value;
  if (!isMapping(relationship)) return refuse("relationship must be an object");
  const { from, to } = relationship;
  if (!isName(from) || !isName(to)) return refuse("relationship.from / .to must be non-empty strings");
  const field = RELATIONSHIP_FIELDS.find((known) => known === relationship["field"]);
  if (!field) return refuse(`relationship.field must be one of ${RELATIONSHIP_FIELDS.join(" | ")}`);
  return { relationship: { from, to, field } };
}

/**
 * Calls itself for nested conditions and hands the same options down, so one report function hears
 * from all levels.
 */
export function parseExpression(
  value: unknown,
  options: ParseOptions = {},
  path: ExpressionPath = [],
): ConditionExpression | undefined {
  const refuse = (reason: string): undefined => {
    options.report?.({ context: "expression", reason, value, path });
  };
  if (!isObject(value)) return refuse("not an object");
  // A negation adds one step to the path, and "&&" or "||" adds two. Nested negations are thus
  // accepted 200 levels below the root, nested groups 100. Without this check a tree that contains
  // itself would overflow the stack.
  if (path.length > DEEPEST_PATH) return refuse("nested too deeply");
  const { op } = value;
  if (typeof op !== "string") return refuse("op must be a string");
  const binary = BINARY_OPERATORS.find((known) => known === op);
  if (binary) {
    // Both sides are read before either is judged, so faults on both are reported, the left one
    // first.
    const left = parseExpressionValue(value["left"], options, [...path, "left"]);
    const right = parseExpressionValue(value["right"], options, [...path, "right"]);
    return left && right ? { op: binary, left, right } : refuse(`${op} requires valid left + right operands`);
  }
  if (op === "!") {
    const arg = parseExpression(value["arg"], options, [...path, "arg"]);
    return arg ? { op, arg } : refuse(`${op} requires a valid arg`);
  }
  if (op !== "&&" && op !== "||") return refuse(`unknown op "${op}"`);
  const given = value["args"];
  if (!Array.isArray(given)) return refuse(`${op} requires args: Expression[]`);
  if (given.length < 2) return refuse(`${op} requires at least 2 args (got ${given.length})`);
  const args: ConditionExpression[] = [];
  for (const [place, raw] of given.entries()) {
    const arg = parseExpression(raw, options, [...path, "args", place]);
    // The first bad part ends the loop, and the parts after it are not read. Its own refusal has
    // already been reported by then, which is why the innermost comes first.
    if (!arg) return refuse(`${op} arg is malformed`);
    args.push(arg);
  }
  return { op, args };
}

/** Where a condition cannot be read, and why; nothing for one that can. */
export function expressionFault(value: unknown, allowBlanks = false): string | undefined {
  const refusals: Refusal[] = [];
  parseExpression(value, { allowBlanks, report: (refusal) => refusals.push(refusal) });
  // Later refusals mostly repeat that a parent failed because of this one, so the first names the
  // cause.
  const [first] = refusals;
  if (!first) return undefined;
  // The step "args" is left out because the number after it says enough, counted from one:
  // ["args", 1, "left"] becomes "sub-condition 2, left side".
  const steps = first.path.flatMap((step) => {
    if (typeof step === "number") return `sub-condition ${step + 1}`;
    return step === "args" ? [] : step === "arg" ? "the negated condition" : `${step} side`;
  });
  // Eight steps at most are named, which keeps the message short for deep trees. An empty path
  // reads "At the top".
  return `At ${steps.slice(0, 8).join(", ") || "the top"}: ${first.reason}.`;
}
